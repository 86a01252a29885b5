/*
 * Keeps one entry in ExtraForwardingInfo for each FecConfig of the map. Notices, the first pass
 * over the records and the later walk over the entries share one handler. It asks the map anew
 * each time, so repeated or late calls do no harm.
 */
#include "MplsAgent/fec/FecForwardingInfoSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("FecForwardingInfoSm");

FecForwardingInfoSm::FecForwardingInfoSm(Ptr<const FecConfigMap> fecConfigMap,
                                         Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo,
                                         Ptr<Zok::TaskScheduler> scheduler)
    : fecConfigMap_(std::move(fecConfigMap)),
      extraForwardingInfo_(std::move(extraForwardingInfo)),
      formerEntries_(this, std::move(scheduler), "FecForwardingInfoSm") {
  watch<FecConfigMap::fecConfigAttr>(fecConfigMap_, [this](const Mpls::FwdEqvClass& fec) { handleFecConfig(fec); });
}

void FecForwardingInfoSm::handleInitialized() {
  TRACE_HANDLER();
  for (const FecConfig& fecConfig : fecConfigMap_->fecConfig()) handleFecConfig(fecConfig.fwdEqvClass());
  // Entries may be left from an earlier machine. The walk deletes those whose FEC has no FecConfig
  // by now.
  formerEntries_.add(extraForwardingInfo_->fecForwardingInfo(),
                     [this](const auto& entry) { handleFecConfig(entry.fec()); });
}

void FecForwardingInfoSm::handleFecConfig(const Mpls::FwdEqvClass& fec) {
  TRACE_HANDLER(fec);
  if (fecConfigMap_->fecConfigHas(fec))
    extraForwardingInfo_->fecForwardingInfoIs(fec);
  else
    extraForwardingInfo_->fecForwardingInfoDel(fec);
}

}  // namespace MplsAgent
