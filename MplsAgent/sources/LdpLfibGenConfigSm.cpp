#include "MplsAgent/sources/LdpLfibGenConfigSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LdpLfibGenConfigSm");

LdpLfibGenConfigSm::LdpLfibGenConfigSm(Ptr<const Ldp::LdpStatusColl> ldpStatusColl, Ptr<LfibGenConfig> lfibGenConfig)
    : ldpStatusColl_(std::move(ldpStatusColl)), lfibGenConfig_(std::move(lfibGenConfig)) {
  watch<Ldp::LdpStatusColl::grStatusAttr, Ldp::LdpGrStatus::entropyLabelAttr>(
      ldpStatusColl_, [this](const L3::VrfName&) { handleEntropyLabel(); });
}

void LdpLfibGenConfigSm::handleEntropyLabel() {
  TRACE_HANDLER();
  const auto grStatus = ldpStatusColl_->grStatus(L3::DEFAULT_NS);
  if (!grStatus) return;
  TRACE_DECISION("entropyLabel: {}", grStatus->entropyLabel());
  lfibGenConfig_->entropyLabelIs(grStatus->entropyLabel());
}

}  // namespace MplsAgent
