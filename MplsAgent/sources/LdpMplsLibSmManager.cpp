/*
 * Runs the import of LDP's labels and peer addresses for as long as the default VRF has a mapping
 * table. A change of the status or of its table only schedules task_, and the task's
 * handleLdpGrStatus() then reads the current state and either ensures both machines or calls
 * stopImport(). Notices that come before that turn are thus judged by the latest state.
 */
#include "MplsAgent/sources/LdpMplsLibSmManager.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Ldp::LdpGrStatus;
using Ldp::LdpStatusColl;

TRACE_MODULE("LdpMplsLibSm");

LdpMplsLibSmManager::LdpMplsLibSmManager(Ptr<const LdpStatusColl> ldpStatusColl, LabelBindings bindings,
                                         Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable,
                                         Ptr<Zok::TaskScheduler> scheduler)
    : ldpStatusColl_(std::move(ldpStatusColl)),
      bindings_(std::move(bindings)),
      ldpCommonLibLabelBindingTable_(std::move(ldpCommonLibLabelBindingTable)),
      task_(this, std::move(scheduler), "LdpMplsLibSmManager", [this] { handleLdpGrStatus(); }) {
  const auto reaction = [this](const L3::VrfName& vrfName) { handleLdpGrStatus(vrfName); };
  watch<LdpStatusColl::grStatusAttr>(ldpStatusColl_, reaction);
  // This second watch hears a table that is set later in a status that already exists; the first
  // hears the status itself come and go.
  watch<LdpStatusColl::grStatusAttr, LdpGrStatus::mappingTableAttr>(ldpStatusColl_, reaction);
}

void LdpMplsLibSmManager::handleInitialized() {
  LUMO_ASSERT(bindings_.local && "Internal Error");
  LUMO_ASSERT(bindings_.peers && "Internal Error");
  LUMO_ASSERT(bindings_.intfIpToId && "Internal Error");
  handleLdpGrStatus();
  // LDP publishes its status before the mapping table in it, so the import may begin a moment later. Until then, the
  // task keeps the Backlog busy, and a graceful restart doesn't take the import for finished.
  if (!ldpCommonLibConsumerSm_) task_.scheduleTask();
}

void LdpMplsLibSmManager::handleDelete() { stopImport(); }

void LdpMplsLibSmManager::handleLdpGrStatus(const L3::VrfName& vrfName) {
  TRACE_HANDLER(vrfName);
  if (vrfName == L3::DEFAULT_NS) task_.scheduleTask();
}

void LdpMplsLibSmManager::handleLdpGrStatus() {
  const auto grStatus = ldpStatusColl_->grStatus(L3::DEFAULT_NS);
  // No status at all and a status without a table are the same case: the import stops.
  const Ptr<const Ldp::LdpIdIntfIpMappingTable> mappingTable = grStatus ? grStatus->mappingTable() : nullptr;
  if (mappingTable) {
    ldpCommonLibConsumerSm_.ensure(ldpCommonLibLabelBindingTable_, bindings_.local, bindings_.peers,
                                   task_.taskScheduler());
    ldpLibSm_.ensure(mappingTable, bindings_.intfIpToId);
    TRACE_DECISION(" Creating LdpMplsLibSm for VRF {}", L3::DEFAULT_NS);
  } else {
    stopImport();
    TRACE_DECISION(" Deleting LdpMplsLibSm for VRF {}", L3::DEFAULT_NS);
  }
}

void LdpMplsLibSmManager::stopImport() {
  // The machine goes before the addresses are cleared, or it could write some of them back. The
  // local and peer labels aren't cleared here.
  ldpLibSm_.drop();
  bindings_.intfIpToId->intfIpToIdDelAll();
  ldpCommonLibConsumerSm_.drop();
}

}  // namespace MplsAgent
