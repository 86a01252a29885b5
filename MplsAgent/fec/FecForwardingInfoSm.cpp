#include "MplsAgent/fec/FecForwardingInfoSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("FecForwardingInfoSm");

FecForwardingInfoSm::FecForwardingInfoSm(Ptr<const FecConfigMap> fecConfigMap,
                                         Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo)
    : fecConfigMap_(std::move(fecConfigMap)), extraForwardingInfo_(std::move(extraForwardingInfo)) {
  watch<FecConfigMap::fecConfigAttr>(fecConfigMap_, [this](const Mpls::FwdEqvClass& fec) { handleFecConfig(fec); });
}

void FecForwardingInfoSm::handleInitialized() {
  TRACE_HANDLER();
  for (const auto& entry : extraForwardingInfo_->fecForwardingInfo()) handleFecConfig(entry.fec());
  for (const FecConfig& fecConfig : fecConfigMap_->fecConfig()) handleFecConfig(fecConfig.fwdEqvClass());
}

void FecForwardingInfoSm::handleFecConfig(const Mpls::FwdEqvClass& fec) {
  TRACE_HANDLER(fec);
  if (fecConfigMap_->fecConfigHas(fec))
    extraForwardingInfo_->fecForwardingInfoIs(fec);
  else
    extraForwardingInfo_->fecForwardingInfoDel(fec);
}

}  // namespace MplsAgent
