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
  Memtab::Fib::FecId fecId;      // of the optimised form; none for the plain one
  Mpls::ViaSet viaSet;           // empty: not resolved

  const Mpls::RouteKeyAndMetric& key() const { return rkm; }
};

// The adjacency that a route can point to, or none. It needs one configured via that the FIB leads to several, and that
// pops the label or leaves it as it is: an adjacency knows no labels.
Memtab::Fib::FecId getFecIdForConfigRoute(const Mpls::Route& route, const Mpls::ViaSet& resolved,
                                          const Routing::NexthopVrfStatus& answers);

// Of a resolved route.
Mpls::ConsolidatedLfibRoute computeStaticLfibRoute(const RouteToResolvedViaSet& resolved);

}  // namespace MplsAgent
