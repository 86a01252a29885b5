/*
 * Chooses between the two forms of a static route and builds the chosen one.
 * getFecIdForConfigRoute compares the configured route with its resolved vias and gives an
 * adjacency or none. That result has to stand in the resolved route's fecId when
 * computeStaticLfibRoute gets it, which goes by this field alone and doesn't check the conditions
 * again. Neither function keeps any state.
 */
#include "MplsAgent/staticconfig/StaticRoutes.h"

#include "platform/kiv/value/Text.h"
#include "platform/mpls/lfib/LfibViaSet.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

using Zonet::MplsLabelAction;

TRACE_MODULE("MplsConfigSm");

// Looks only at the first resolved via: all come from one configured via, and so treat the label alike.
bool isResolvedViaSetOptimizable(const Mpls::RouteKey& routeKey, const Mpls::ViaSet& resolved) {
  const Mpls::Via& via = *resolved.via().begin();
  const bool pop = via.labelAction == MplsLabelAction::pop;
  // Under label 100, a swap to 100 leaves the packet's label as it is and so counts as forwarding;
  // a swap to 200 doesn't.
  const bool forward = via.labelAction == MplsLabelAction::swap && via.labelStack.top() == routeKey.topLabel();
  TRACE_DECISION("optimizable: {}  allViasPop: {} allViasForward: {}", pop || forward, pop, forward);
  return pop || forward;
}

// Of each via's label stack, the LFIB gets only the top label.
void createMemtabVias(const Mpls::ViaSet& resolved, Mpls::ConsolidatedLfibRoute& route) {
  for (const Mpls::Via& via : resolved.via()) {
    Mpls::LfibMplsVia added = Mpls::LfibMplsVia::of(via);
    added.labelStack = {};
    // A via whose top label can't go on the wire keeps an empty stack, as a pop does.
    if (via.labelStack.top().isOnWire()) added.labelStack.push_back(via.labelStack.top());
    route.mplsViaIs(std::move(added));
    if (route.mplsVias() == Mpls::LfibViaSet::maxVias) {
      TRACE_AT(1, "Reached max via");
      return;
    }
  }
}

}  // namespace

Memtab::Fib::FecId getFecIdForConfigRoute(const Mpls::Route& route, const Mpls::ViaSet& resolved,
                                          const Routing::NexthopVrfStatus& answers) {
  TRACE_HANDLER();
  // Also ensures that the code below, which looks at the first via of each set, never meets an
  // empty one.
  if (route.vias() != 1 || resolved.vias() < 2) {
    TRACE_DECISION(" Route is not optimizable. Route: {}, Route Vias: {}, resolved vias: {}", route.rkm(), route.vias(),
                   resolved.vias());
    return {};
  }
  const Memtab::Fib::FecId fecId = answers.nexthop((*route.via().begin()).nextHop).fecId;
  if (!fecId.isValid()) {
    TRACE_DECISION("Invalid FEC Id. Marking route unoptimizable");
    return {};
  }
  return isResolvedViaSetOptimizable(route.rkm().routeKey, resolved) ? fecId : Memtab::Fib::FecId();
}

Mpls::ConsolidatedLfibRoute computeStaticLfibRoute(const RouteToResolvedViaSet& resolved) {
  Mpls::ConsolidatedLfibRoute route{.routeKey = resolved.rkm.routeKey,
                                    .source = Mpls::LFib::Source::staticMpls,
                                    .metric = resolved.rkm.metric,
                                    .versionId = resolved.versionId};
  if (resolved.fecId) {
    TRACE_DECISION("Attempting to optimize Mpls Static route");
    TRACE_DECISION("Creating via with fecId {}", resolved.fecId);
    // With an adjacency the vias aren't listed, but viaSet must not be empty: its first via still
    // tells pop from forward.
    const bool pop = resolved.viaSet.via().begin()->labelAction == MplsLabelAction::pop;
    route.extFecViaIs({.fecId = resolved.fecId, .labelAction = pop ? MplsLabelAction::pop : MplsLabelAction::forward});
  } else {
    TRACE_DECISION("Non-optimized Mpls Static route");
    createMemtabVias(resolved.viaSet, route);
  }
  return route;
}

}  // namespace MplsAgent
