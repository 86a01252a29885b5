#pragma once
#include "platform/mpls/config/RouteConfig.h"
#include "platform/mpls/writer/ConsolidatedLfibRoute.h"
#include "platform/resolver/NexthopStatus.h"

// The two forms of a static route in the LFIB. The plain one lists its vias. The optimised one points to the adjacency
// of its next hop, so that the hardware shares that with the IP routes.
namespace MplsAgent {

// What the last review of a configured route has found.
struct RouteToResolvedViaSet {
  Mpls::RouteKeyAndMetric rkm;
  Routing::Fib::RouteVersionId versionId = 0;
  bool transientFailed = false;  // it has no via, but may have one as soon as the FIB has caught up with the resolver
  Memtab::Fib::FecId fecId;      // the adjacency that the route points to; none: it lists its vias
  Mpls::ViaSet viaSet;           // empty: not resolved

  const Mpls::RouteKeyAndMetric& key() const { return rkm; }
};

// The adjacency that a route can point to, or none. The route must have a single configured via, which the FIB resolves
// to several. That via must pop the label or keep it as it is, because an adjacency has no labels to push.
Memtab::Fib::FecId getFecIdForConfigRoute(const Mpls::Route& route, const Mpls::ViaSet& resolved,
                                          const Routing::NexthopVrfStatus& answers);

// Makes the LFIB's route from a resolved one.
Mpls::ConsolidatedLfibRoute computeStaticLfibRoute(const RouteToResolvedViaSet& resolved);

}  // namespace MplsAgent
