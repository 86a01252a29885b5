#include "MplsAgent/sources/FecConfigRouteSelectorSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FibVia;
using Mpls::FwdEqvClass;

TRACE_MODULE("FecConfigRouteSelectorSm");

FecConfigRouteSelectorSm::FecConfigRouteSelectorSm(Ptr<const FecConfigNexthopStatusMap> primary,
                                                   Ptr<const FecConfigNexthopStatusMap> secondary,
                                                   Ptr<FecConfigMap> outFecConfigMap)
    : primary_(std::move(primary)), secondary_(std::move(secondary)), outFecConfigMap_(std::move(outFecConfigMap)) {
  const auto reaction = [this](const FwdEqvClass& fec) { processFec(fec); };
  watch<FecConfigNexthopStatusMap::fecConfigAttr>(primary_, reaction);
  watch<FecConfigNexthopStatusMap::fecConfigAttr>(secondary_, reaction);
  watch<FecConfigMap::fecConfigAttr>(outFecConfigMap_, reaction);
}

void FecConfigRouteSelectorSm::handleInitialized() {
  for (const FecConfig& fecConfig : outFecConfigMap_->fecConfig()) processFec(fecConfig.fwdEqvClass());
}

void FecConfigRouteSelectorSm::processFec(const FwdEqvClass& fec) {
  TRACE_HANDLER(fec);
  const Ptr<FecConfig> fecConfig = outFecConfigMap_->fecConfig(fec);
  if (!fecConfig) {
    TRACE_DECISION("Missing outFecConfig");
    return;
  }
  const FecConfigNexthopStatus* selected = primary_->fecConfigFind(fec);
  if (selected && !selected->viaAllIntf.empty())
    TRACE_DECISION("Primary input selected");
  else if ((selected = secondary_->fecConfigFind(fec)))
    TRACE_DECISION("Secondary input selected");
  else
    TRACE_DECISION("Missing inFecConfigNexthopStatus");
  const FecConfigNexthopStatus input = selected ? *selected : FecConfigNexthopStatus();

  for (const FibVia& via : fecConfig->viaAllIntf()) {
    if (input.viaAllIntf.contains(via)) continue;
    TRACE_DECISION("Removing {}-{}", via.nextHop, via.intf);
    fecConfig->viaAllIntfDel(via);
  }
  for (const FibVia& via : input.viaAllIntf) {
    TRACE_DECISION("Adding {}-{}", via.nextHop, via.intf);
    fecConfig->viaAllIntfIs(via);
  }
  fecConfig->metricPrefIs(input.metricPref);
}

}  // namespace MplsAgent
