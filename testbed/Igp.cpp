/*
 * Publishes what an IGP says about segment routing. Facts about routers and adjacency segments go
 * to status, prefix segments and routes to tables. The calls for a prefix split on the algorithm
 * in the key: zero leads to a table keyed by the prefix alone, any other value to one keyed by
 * both. A deletion therefore needs the same algorithm as the write it undoes.
 */
#include "testbed/Igp.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"

namespace Testbed {

using Routing::Fib::RouteType;

Igp::Igp(const Router& router, Mpls::Protocol igp)
    : protocol(igp),
      status(router.central<Mpls::SegmentRouting::Status>(text("segmentrouting/", igp, "/default"))),
      tables(router.shared<Memtab::SegmentRouting::Status>(text("segmentrouting/", igp, "/default"))),
      protectedSegments(router.shared<Memtab::SegmentRouting::ProtectedSegment>(
          text("segmentrouting/protectedSegments/", igp, "/default"))) {}

void Igp::enable(const Mpls::RouterId& self, Mpls::LabelRange srgb) const {
  status->routerIdIs(self);
  status->srgbIs(srgb);
  // Comes last because this id is the switch that disable() clears: the label range is in place
  // before segment routing goes on.
  status->igpRtrIdIs(self);
}

void Igp::neighbourIs(const Mpls::FibVia& nextHop, const Mpls::RouterId& router) const {
  // A table that is already published is extended, so earlier neighbours stay.
  const auto table = status->nhIpTable() ? status->nhIpTable() : Lumo::make<Mpls::IntfIpToRouterIdMappingTable>();
  table->intfIpToIdIs(nextHop.nextHop, router);
  table->fibViaToIdIs(nextHop, router);
  // A new table is published only after its first neighbour is in it, so it is never seen empty.
  status->nhIpTableIs(table);
}

void Igp::prefixSegmentIs(const PrefixAlgoKey& key, const Memtab::SegmentRouting::PrefixSegmentInfo& info) const {
  if (key.algorithm)
    tables->prefixSegmentWithAlgoIs({key, info});
  else
    tables->prefixSegmentIs({key.prefix, info});
}

void Igp::prefixSegmentDel(const PrefixAlgoKey& key) const {
  if (key.algorithm)
    tables->prefixSegmentWithAlgoDel(key);
  else
    tables->prefixSegmentDel(key.prefix);
}

void Igp::routeIs(const PrefixAlgoKey& key, Memtab::Fib::FecId fecId, uint32_t metric, bool deferred) const {
  const bool isIsis = protocol == Mpls::Protocol::isis;
  // Metric 30 becomes {30, 115} for IS-IS and {30, 110} for any other protocol, which is treated
  // as OSPF.
  const Routing::MetricPref metricPref{metric, static_cast<Routing::RoutePreference>(isIsis ? 115 : 110)};
  const RouteType type = isIsis ? RouteType::isisLevel2 : RouteType::ospfIntraArea;
  if (key.algorithm)
    tables->srRouteForPfxAlgoIs(
        {.prefixAlgo = key, .fecId = fecId, .metricPref = metricPref, .routeType = type, .deferred = deferred});
  else
    tables->srRouteIs(
        {.prefix = key.prefix, .fecId = fecId, .metricPref = metricPref, .routeType = type, .deferred = deferred});
}

void Igp::popAndLookupIs(const Zonet::IpGenPrefix& prefix) const {
  // Goes into the same table as a route with algorithm zero, so routeDel() with such a key removes
  // it.
  tables->srRouteIs({.prefix = prefix, .popAndLookup = true});
}

void Igp::routeDel(const PrefixAlgoKey& key) const {
  if (key.algorithm)
    tables->srRouteForPfxAlgoDel(key);
  else
    tables->srRouteDel(key.prefix);
}

void Igp::adjacencySegmentIs(const AdjacencySegmentKey& key, const Adjacency& adjacency) const {
  const auto segment = status->adjacencySegmentIs(key);
  segment->rtridIs(adjacency.owner);
  // The backup flag follows from the protection mode, so callers cannot set the two at odds.
  segment->flagsIs(
      {.backup = adjacency.protection != Mpls::SegmentRouting::FrrProtectionMode::none, .isLocal = adjacency.isLocal});
  // Only vias that are no longer wanted are removed. Going from {a, b} to {b, c} deletes a and
  // adds c, while b stays throughout.
  for (const Mpls::FibVia& via : segment->nexthop())
    if (!std::count(adjacency.nexthop.begin(), adjacency.nexthop.end(), via)) segment->nexthopDel(via);
  for (const Mpls::FibVia& via : adjacency.nexthop) segment->nexthopIs(via);
  for (const Mpls::RouterId& neighbour : segment->ngbRtrid())
    if (neighbour != adjacency.neighbour) segment->ngbRtridDel(neighbour);
  // With an empty neighbour the loop above has removed all old ones and nothing is added.
  if (adjacency.neighbour) segment->ngbRtridIs(adjacency.neighbour);
  segment->fecIdIs(adjacency.fecId);
  segment->levelIs(protocol == Mpls::Protocol::isis ? Mpls::SegmentRouting::kLevel2 : 0);
  segment->protectionModeIs(adjacency.protection);
  // Keep this as the last write: a field set below it could be missed by a reader that waits for
  // the flag.
  segment->initializedIs(true);
}

}  // namespace Testbed
