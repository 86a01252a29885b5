/*
 * Turns notices about configurations, routes and adjacencies into reviews of single FECs, and a
 * review into the adjacency, metric and vias of a FecConfig. Notices from the FIB and the IGP pass
 * through handleGenFibRoute, which drops FECs without a FecConfig. The queue later calls
 * processRoute, which removes the FEC, leaves it waiting, skips it or passes it to handleFec. That
 * reads the route and hands over to doUpdateFecVias, which a subclass can replace. The
 * FecIdInfoTable closes the loop: a review files the FEC there, and a changed adjacency finds it
 * there.
 */
#include "MplsAgent/fec/FibSm.h"

#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

using Memtab::Fib::AdjacencyTable;
using Memtab::Fib::RouteTable;
using Memtab::SegmentRouting::SrRoute;
using SrStatus = Memtab::SegmentRouting::Status;

TRACE_MODULE("FibSm");

static constexpr Kiv::Seconds kInitialScheduleDelay = 0.1;

FibSm::FibSm(const Ptr<Zok::TaskScheduler>& scheduler, Ptr<FecConfigMap> fecConfigMap, FibReader fib,
             Ptr<FecIdInfoTable> fecIdInfoTable)
    : fib_(std::move(fib)),
      fecIdInfoTable_(std::move(fecIdInfoTable)),
      fecConfigMap_(std::move(fecConfigMap)),
      start_(this, scheduler, "RouteSmBase-start"),
      routeReview_(
          this, scheduler, "RouteSmBase-routeReviewTask", [this](const Fec& fec) { processRoute(fec); },
          kInitialScheduleDelay) {
  // Routes come from the segment-routing status or from the route tables, not from both. The
  // checks read fib_, since the parameter fib has been moved from by now. A reader with neither
  // source passes.
  if (fib_.srStatus && fib_.routeStatus) Lumo::fatal("!!srStatus_ != !!routeStatus_");
  if (fib_.srStatus && fib_.route6Status) Lumo::fatal("!!srStatus_ != !!route6Status_");

  // Queued directly, since handleGenFibRoute would drop a FEC whose FecConfig has just gone. Such
  // a FEC has to reach processRoute, which takes it out of the FecIdInfoTable.
  watch<FecConfigMap::fecConfigAttr>(fecConfigMap_, [this](const Fec& fec) { routeReview_.add(fec); });
  const auto handleRoute = [this](const Zonet::IpGenPrefix& prefix) {
    handleGenFibRoute(prefix);
    handleOtherAlgorithms(prefix);  // the FIB has one route for all algorithms
  };
  watch<RouteTable::routeAttr>(fib_.routeStatus, handleRoute);
  watch<RouteTable::routeAttr>(fib_.route6Status, handleRoute);
  // The table already holds the new route when the handler runs, so only before can tell the old
  // popAndLookup. It is null for a route that is new, which counts as false.
  watch<SrStatus::srRouteAttr>(fib_.srStatus, [this](const Zonet::IpGenPrefix& prefix, const SrRoute* before) {
    handleSrRoute(prefix, before && before->popAndLookup);
  });
  watch<SrStatus::srRouteForPfxAlgoAttr>(
      fib_.srStatus, [this](const Mpls::SegmentRouting::PrefixAlgoKey& key) { handleGenFibRoute(buildFec(key)); });
  for (const auto& table : fib_.adjacencies.tables())
    watch<AdjacencyTable::fecAttr>(table, [this, table](const FecId& fecId) { handleFibAdj(*table, fecId); });
}

void FibSm::handleInitialized() {
  TRACE_HANDLER();
  start_.add(fecConfigMap_->fecConfig(),
             [this](const FecConfig& fecConfig) { routeReview_.add(fecConfig.fwdEqvClass()); });
}

void FibSm::handleFibAdj(const AdjacencyTable& table, FecId fecId) {
  TRACE_HANDLER(" fecId: {}", fecId);
  // A removed adjacency queues nothing: its FECs keep their vias until it returns or their routes
  // change.
  if (table.fecHas(fecId))
    handleFwdingStatusChange(fecId);
  else
    TRACE_AT(4, "FEC does not exist");
}

void FibSm::handleFwdingStatusChange(FecId fecId) {
  // FECs are listed under the adjacency that their route names, even if it was missing at their
  // last review. That is how its arrival reaches them.
  if (const auto info = fecIdInfoTable_->fecIdInfo(fecId))
    for (const Fec& fec : info->route()) handleGenFibRoute(fec);
}

void FibSm::handleSrRoute(const Zonet::IpGenPrefix& prefix, bool wasPopAndLookup) {
  TRACE_HANDLER(prefix);
  handleGenFibRoute(prefix);
  // The prefix's FECs of other algorithms take popAndLookup from this route too.
  if (fib_.isPopAndLookup(prefix) != wasPopAndLookup) handleOtherAlgorithms(prefix);
}

void FibSm::handleOtherAlgorithms(const Zonet::IpGenPrefix& prefix) {
  // The set covers all prefixes, so this prefix may have no FEC of some algorithm;
  // handleGenFibRoute drops those.
  for (const uint8_t algorithm : algorithms_) handleGenFibRoute(Fec::prefixAlgoFec(prefix, algorithm));
}

void FibSm::handleGenFibRoute(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  routeReview_.add(fec);
  // Set at the notice and not at the review, so that it covers the whole wait in the queue. A FEC
  // whose route has gone does not get it.
  if (fecConfig->repairTunnel() && fib_.srStatus && fib_.getRoute(fec)) {
    TRACE_DECISION("Deferring FEC processing");
    fecConfig->deferProtectedFecProcessingIs(true);
  }
}

void FibSm::processRoute(const Fec& fec) {
  TRACE_HANDLER(fecConfigMap_->source(), fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  // Comes before the test for a deferred route, so that a FEC which goes while the IGP holds its
  // route back is still removed. The empty FecId takes it out of its adjacency's record.
  if (!fecConfig) {
    TRACE_DECISION("No FecConfig");
    fecIdInfoTable_->routeIs(fec, {});
  } else if (fec.prefix().af() == Zonet::AddressFamily::ipv6 && lfibGenTraits(fecConfigMap_->source()).ipv4Only) {
    TRACE_DECISION("processRoute: LU-SR stitching skip BGP LU v6 prefix");
  } else if (fib_.isDeferred(fec)) {
    TRACE_DECISION("deferred for microloop avoidance");
    // Nothing here queues the FEC again; the next notice of its route does.
    if (!fecConfig->deferProtectedFecProcessing()) return;
    fecConfig->deferredByIgpIs(true);
    fecChangeNumBump(*fecConfig);
  } else {
    // The route is taken over while the flag is still set, so that the flag is not seen cleared
    // beside the old vias. handleFec may have bumped the change number already, but that was
    // before the flags changed, hence the bump at the end.
    handleFec(*fecConfig);
    if (!fecConfig->deferProtectedFecProcessing()) return;
    fecConfig->deferProtectedFecProcessingIs(false);
    fecConfig->deferredByIgpIs(false);
    TRACE_DECISION("no longer deferred");
    fecChangeNumBump(*fecConfig);
  }
}

void FibSm::handleFec(FecConfig& fecConfig) {
  const Fec& fec = fecConfig.fwdEqvClass();
  // Must come before the return for popAndLookup below, since handleOtherAlgorithms queues only
  // the algorithms in this set.
  if (fec.algoId()) algorithms_.insert(fec.algoId());
  const bool popAndLookup = fib_.isPopAndLookup(fec);
  if (popAndLookup != fecConfig.popAndLookupRoute()) {
    TRACE_DECISION("{}", popAndLookup ? "pop and lookup route" : "reset pop and lookup route");
    fecConfig.popAndLookupRouteIs(popAndLookup);
    fecChangeNumBump(fecConfig);
  }
  // Such a FEC keeps the adjacency, metric and vias of its last route. When the flag is reset, the
  // same review goes on and reads the route again.
  if (popAndLookup) return;

  const FecId oldFecId = fecConfig.adjFecId();
  const Routing::MetricPref oldMetricPref = fecConfig.metricPref();
  const Memtab::Fib::Route route = fib_.getRoute(fec);
  TRACE_DECISION("route: {} oldFecId: {}, newFecId: {}", route.prefix, oldFecId, route.fecId);
  fecConfig.adjFecIdIs(route.fecId);
  fecConfig.metricPrefIs(route.metricPref);
  doUpdateFecVias(fecConfig, oldFecId, oldMetricPref);
}

static void updateFecConfigFromFib(FecConfig& fecConfig, const Memtab::Fib::Fec& adjacency) {
  TRACE_HANDLER("route: {}, fecVia: {}", fecConfig.fwdEqvClass(), adjacency.fecId);
  const auto vias = primaryFibVias(adjacency);
  if (!vias) return;
  if (fecConfig.keepsLostRouter()) {  // FecConfigSm looks up the router again for a via that is added again
    fecConfig.keepsLostRouterIs(false);
    fecConfig.viaAllIntfDelAll();
  }
  // Adds before it deletes, so that a FEC with vias does not pass through having none. With vias 1
  // and 2 in the FecConfig and 2 and 3 in the adjacency, 3 is added, then 1 is deleted. An empty
  // set deletes them all.
  for (const Mpls::FibVia& via : *vias) fecConfig.viaAllIntfIs(via);
  for (const Mpls::FibVia& via : fecConfig.viaAllIntf())
    if (!vias->contains(via)) fecConfig.viaAllIntfDel(via);
  TRACE_DECISION("Setting adjFecId: {}", adjacency.fecId);
}

// While the new adjacency is missing or empty, the FEC keeps its vias. It then also keeps their adjacency, oldFecId,
// since an optimised label route names that in place of the vias.
void FibSm::doUpdateFecVias(FecConfig& fecConfig, FecId oldFecId, const Routing::MetricPref&) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const FecId newFecId = fecConfig.adjFecId();
  // Files the FEC under the new adjacency even if that is missing, while the FecConfig goes back
  // to the old one below. If a route moves from 7 to a missing 8, the table says 8 and the
  // FecConfig 7; when 8 arrives, the table leads to the FEC and its vias are replaced.
  fecIdInfoTable_->routeIs(fec, newFecId);
  const Memtab::Fib::Fec* adjacency = fib_.adjacencies.findForRoute(fec.prefix().af(), newFecId);
  if (!newFecId) {
    fecConfig.viaAllIntfDelAll();
    if (oldFecId) fecChangeNumBump(fecConfig);
  } else if (adjacency && !adjacency->via.empty()) {
    updateFecConfigFromFib(fecConfig, *adjacency);
    fecChangeNumBump(fecConfig);  // also for equal vias: the adjacency's ucmpEligible may have changed
  } else {
    TRACE_DECISION("newFecId doesn't exist");
    fecConfig.adjFecIdIs(oldFecId);
  }
}

// Marks a FecConfig as changed even when none of its other fields has a new value.
void FibSm::fecChangeNumBump(FecConfig& fecConfig) {
  fecConfig.changeNumInc(1);
  TRACE_DECISION("Updating changeNum for FEC: {} -> {}", fecConfig.fwdEqvClass(), fecConfig.changeNum());
}

}  // namespace MplsAgent
