/*
 * Ties each FEC to the shared FecIdInfo of its adjacency and refreshes the vias there. A FEC's own
 * change number moves only when its adjacency id changes or, while it has an adjacency, its
 * metric. Other changes of the adjacency move the shared number alone.
 */
#include "MplsAgent/fec/FibFecIdInfoSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("FibSm");

void FibFecIdInfoSm::doUpdateFecVias(FecConfig& fecConfig, FecId oldFecId, const Routing::MetricPref& oldMetricPref) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const FecId newFecId = fecConfig.adjFecId();
  if (fecIdInfoTable_->routeIs(fec, newFecId)) handleFwdingStatusChange(newFecId);
  if (oldFecId != newFecId) fecChangeNumBump(fecConfig);
  if (newFecId && oldMetricPref != fecConfig.metricPref()) {
    TRACE_AT(1, "metricPref changed for fec {} oldMetricPref {} newMetricPref {}", fec, oldMetricPref,
             fecConfig.metricPref());
    fecChangeNumBump(fecConfig);
  }
}

void FibFecIdInfoSm::handleFwdingStatusChange(FecId fecId) {
  const auto info = fecIdInfoTable_->fecIdInfo(fecId);
  if (!info || !info->routes()) {
    TRACE_AT(Trace::kHandlerLevel, "no fecIdInfo for fecId: {}", fecId);
    return;
  }
  const Fec any = *info->route().begin();  // findForRoute() finds the same adjacency for all these routes
  if (const auto* adjacency = fib_.adjacencies.findForRoute(any.prefix().af(), fecId)) {
    // With no usable via the former vias stay, but the change number moves all the same.
    if (auto vias = primaryFibVias(*adjacency)) info->viaAllIntfIs(std::move(*vias));
    info->viaAllIntfChangeNumInc(1);
  } else {
    TRACE_DECISION("newFecId doesn't exist");
  }
}

}  // namespace MplsAgent
