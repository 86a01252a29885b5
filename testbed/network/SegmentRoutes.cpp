/*
 * Derives from the topology what one router should do with each segment that concerns it: the
 * label it receives, the next hops, and what a repair has to aim for. Prefix and adjacency
 * segments are brought into one form, in which labelAt() tells the label that a given router
 * expects. This depends on the router, since each has its own SRGB and the originators may want
 * the label popped.
 */
#include "testbed/network/SegmentRoutes.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "testbed/Text.h"
#include "testbed/network/RepairPaths.h"

namespace Testbed {

using Mpls::SegmentRouting::FrrProtectionMode;
using Zonet::AddressFamily;

static uint32_t labelOf(const Topology& topology, Node router, Mpls::SegmentRouting::SegmentIdentifier sid) {
  return topology.routers[router].srgb.label(sid).value();
}
// The label with which a packet is sent to this router. An originator gets implicit null, so the
// label is popped one hop earlier, unless it sets noPhp and is no proxy. With noPhp it sees its
// own label, or with explicitNull as well the explicit null of the family, 0 for IPv4 and 2 for
// IPv6.
static uint32_t labelOf(const Topology& topology, Node router, const Topology::PrefixSegment& segment) {
  const auto own = segment.originators.find(router);
  if (own == segment.originators.end()) return labelOf(topology, router, segment.sid);
  if (segment.proxy || !own->second.noPhp) return Zonet::MplsLabel::implicitNull;
  if (!own->second.explicitNull) return labelOf(topology, router, segment.sid);
  return segment.key.prefix.af() == AddressFamily::ipv4 ? 0 : 2;
}

// The segment needs at least one originator because of targets[0]; segmentRoutes() sees to that.
// The label function copies the segment but refers to the topology, which must therefore outlive
// the route.
static SegmentRoute routeOf(const Topology& topology, Node node, const Topology::PrefixSegment& segment) {
  const std::vector<Node> targets = originatorsOf(segment);
  return {.name = text(buildFec(segment.key)),
          .af = segment.key.prefix.af(),
          .algorithm = segment.key.algorithm,
          .protection = segment.protection,
          .label = labelOf(topology, node, segment.sid),
          .nextHops = ShortestPaths(topology, segment.key.algorithm).nextHops(node, targets),
          .destination = segment.loopback ? vertexOf(topology, targets[0]) : Cspf::Destination::of(segment.key.prefix),
          .targets = targets,
          .labelAt = [&topology, segment](Node router) { return labelOf(topology, router, segment); },
          .prefix = segment.key};
}

// The repair of an own one leads to the neighbour's node segment, that of another router's to its owner.
static SegmentRoute routeOf(const Topology& topology, Node node, const Topology::AdjacencySegment& segment) {
  const Hop& hop = segment.hop;
  const bool own = hop.from == node;
  const Node target = own ? hop.to : hop.from;
  const Mpls::SegmentRouting::PrefixAlgoKey loopback{Topology::loopback(target, segment.key.af())};
  // Dereferenced without a test, so the neighbour's or owner's loopback must have an entry in
  // algorithm 0, even if nobody originates it at the moment.
  const auto& nodeSegment = *std::ranges::find(topology.prefixSegments, loopback, &Topology::PrefixSegment::key);
  return {.name = text("adjacency of R", hop.from, " on ", hop.intf(), " ", segment.key.af()),
          .af = segment.key.af(),
          .protection = topology.igp == Mpls::Protocol::isis ? segment.protection : FrrProtectionMode::none,
          .label = labelOf(topology, node, segment.key.sid),
          .nextHops = own ? std::vector{hop} : ShortestPaths(topology).nextHops(node, {target}),
          .destination = vertexOf(topology, target),
          .targets = {target},
          .labelAt =
              [&topology, own, nodeSegment, sid = segment.key.sid](Node router) {
                return own ? labelOf(topology, router, nodeSegment) : labelOf(topology, router, sid);
              },
          .adjacency = segment};
}

std::vector<SegmentRoute> segmentRoutes(const Topology& topology, Node node) {
  std::vector<SegmentRoute> routes;
  for (const auto& segment : topology.prefixSegments)
    if (!segment.originators.empty()) routes.push_back(routeOf(topology, node, segment));
  // A local segment means something to its owner only, whereas a global one gives every router a
  // route towards the owner. A link that is down takes its segments along.
  for (const auto& segment : topology.adjacencySegments)
    if (topology.links[segment.hop.link].up && (segment.hop.from == node || !segment.isLocal))
      routes.push_back(routeOf(topology, node, segment));
  return routes;
}

}  // namespace Testbed
