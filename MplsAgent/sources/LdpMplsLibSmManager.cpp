#include "MplsAgent/sources/LdpMplsLibSmManager.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Ldp::LdpGrStatus;
using Ldp::LdpStatusColl;

TRACE_MODULE("LdpMplsLibSm");

LdpMplsLibSmManager::LdpMplsLibSmManager(Ptr<const LdpStatusColl> ldpStatusColl, Ptr<const LfibGenConfig> lfibGenConfig,
                                         Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable,
                                         Ptr<Zok::TaskScheduler> scheduler)
    : ldpStatusColl_(std::move(ldpStatusColl)),
      lfibGenConfig_(std::move(lfibGenConfig)),
      ldpCommonLibLabelBindingTable_(std::move(ldpCommonLibLabelBindingTable)),
      task_(this, std::move(scheduler), "LdpMplsLibSmManager", [this] { handleLdpGrStatus(); }) {
  const auto reaction = [this](const L3::VrfName& vrfName) { handleLdpGrStatus(vrfName); };
  watch<LdpStatusColl::grStatusAttr>(ldpStatusColl_, reaction);
  watch<LdpStatusColl::grStatusAttr, LdpGrStatus::mappingTableAttr>(ldpStatusColl_, reaction);
}

void LdpMplsLibSmManager::handleInitialized() {
  LUMO_ASSERT(mplsLocalLabelBindingTable() && "Internal Error");
  LUMO_ASSERT(mplsPeerLabelBindingTableColl() && "Internal Error");
  LUMO_ASSERT(intfIpToRouterIdMappingTable() && "Internal Error");
  handleLdpGrStatus();
}

void LdpMplsLibSmManager::handleDelete() { stopImport(); }

void LdpMplsLibSmManager::handleLdpGrStatus(const L3::VrfName& vrfName) {
  TRACE_HANDLER(vrfName);
  if (vrfName == L3::DEFAULT_NS) task_.scheduleTask();
}

void LdpMplsLibSmManager::handleLdpGrStatus() {
  const auto grStatus = ldpStatusColl_->grStatus(L3::DEFAULT_NS);
  const Ptr<const Ldp::LdpIdIntfIpMappingTable> mappingTable = grStatus ? grStatus->mappingTable() : nullptr;
  if (mappingTable) {
    ldpCommonLibConsumerSm_.ensure(ldpCommonLibLabelBindingTable_, mplsLocalLabelBindingTable(),
                                   mplsPeerLabelBindingTableColl(), task_.taskScheduler());
    ldpLibSm_.ensure(mappingTable, intfIpToRouterIdMappingTable());
    TRACE_DECISION(" Creating LdpMplsLibSm for VRF {}", L3::DEFAULT_NS);
  } else {
    stopImport();
    TRACE_DECISION(" Deleting LdpMplsLibSm for VRF {}", L3::DEFAULT_NS);
  }
}

void LdpMplsLibSmManager::stopImport() {
  ldpLibSm_.drop();
  intfIpToRouterIdMappingTable()->intfIpToIdDelAll();
  ldpCommonLibConsumerSm_.drop();
}

}  // namespace MplsAgent
