/*
 * Finds the way around a failure on the model topology and answers CSPF requests with it. The
 * search compares shortest paths before and after the failure and marks the P and Q nodes on the
 * new path. A second function turns a router's request into such a search and the result into the
 * service's terms, and answers() hands that function to the service for both address families and
 * collects the writes.
 */
#include "testbed/network/RepairPaths.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "testbed/CspfService.h"
#include "testbed/Text.h"

namespace Testbed {

Cspf::TopoId topoIdOf(const Topology& topology) {
  if (topology.igp == Mpls::Protocol::ospf) return {Cspf::IgpSource::ospf, 0, 0};
  return {Cspf::IgpSource::isis, Topology::kInstance, Mpls::SegmentRouting::kLevel2};
}

Cspf::IgpRouterId vertexOf(const Topology& topology, Node node) {
  return Cspf::IgpRouterId::of(topoIdOf(topology).igpSource, topology.routerId(node));
}

std::optional<RepairPath> findRepairPath(const Topology& topology, uint8_t algorithm, Node from,
                                         const std::vector<Node>& to, const Failure& failure) {
  const ShortestPaths before(topology, algorithm), after(topology, algorithm, failure);
  RepairPath path;
  // Where next hops tie, the position on the path chooses: a third hop with two choices takes
  // index 2 % 2 = 0. The same topology thus gives the same path.
  for (auto next = after.nextHops(from, to); !next.empty(); next = after.nextHops(path.hops.back().to, to))
    path.hops.push_back(next[path.hops.size() % next.size()]);
  if (path.hops.empty()) return {};

  // Of several destinations only the nearest ones matter, as the router would send its packets to
  // no other.
  const auto runsIntoFailure = [&](Node router) {
    return std::ranges::any_of(to, [&](Node each) {
      return before.distance(router, each) == before.distance(router, to) && before.crosses(router, each, failure);
    });
  };
  while (runsIntoFailure(path.qNode())) ++path.toQ;
  // Take a ring of R0 to R3 with metric 10, but 100 between R2 and R3, where R0 loses its link to
  // R1. The path to R1 is R3, R2, R1. R3 would go back over R0 for 20, so Q is R2. R3 would also
  // reach R2 over R0, for 30 instead of 100, so P falls back to R3. The search ends there at the
  // latest, as a path from the neighbour to itself crosses nothing.
  path.toP = path.toQ;
  while (before.crosses(path.neighbour(), path.pNode(), failure)) --path.toP;
  return path;
}

// The routers that a vertex stands for.
static std::vector<Node> routersOf(const Topology& topology, const Cspf::Destination& vertex, uint8_t algorithm) {
  for (Node node = 0; node < topology.routers.size(); ++node)
    if (vertex == vertexOf(topology, node)) return {node};
  for (const auto& segment : topology.prefixSegments)
    if (vertex == Cspf::Destination::of(segment.key.prefix) && segment.key.algorithm == algorithm)
      return originatorsOf(segment);
  return {};
}

std::optional<Cspf::Lfa::PqInfo> findRepairPath(const Topology& topology, Node from, Zonet::AddressFamily af,
                                                const Cspf::PathConfig& request) {
  const Cspf::PathConstraint& constraint = request.constraint;
  Failure failure;
  if (const auto hop = topology.hopOver(from, constraint.excludeIntf)) failure.link = hop->link;
  // No match gives an empty list and leaves failure.node unset, so that only the link is avoided.
  for (const Node node : routersOf(topology, constraint.excludeNode.nodeId, 0)) failure.node = node;
  const auto path = findRepairPath(topology, constraint.algo, from,
                                   routersOf(topology, request.pathKey.dst, constraint.algo), failure);
  if (!path) return {};

  const Mpls::FibVia via = path->hops[0].via(af);
  Cspf::Lfa::PqInfo result{.nextHop = via.nextHop, .nextHopIntf = via.intf, .topoId = constraint.topoId};
  // The vertices include both P and Q, the links lie between them: if P is Q, one vertex and no
  // link.
  for (size_t i = path->toP; i <= path->toQ; ++i) {
    result.path.push_back(vertexOf(topology, path->hops[i].to));
    if (i > path->toP) result.link.push_back(linkKeyOf(topology, path->hops[i]));
  }
  return result;
}

std::vector<Step> answers(const Network::Member& member, const Topology& topology, Node node) {
  std::vector<Step> writes;
  for (const Zonet::AddressFamily af : {Zonet::AddressFamily::ipv4, Zonet::AddressFamily::ipv6}) {
    const CspfService service(member.router, af, text("tilfa", topology.igp));
    const auto find = [&](const auto& request) { return findRepairPath(topology, node, af, request); };
    std::ranges::move(service.answers(find), back_inserter(writes));
  }
  return writes;
}

void defineFlexAlgo(const Network::Member& member, const Topology& topology) {
  member.igp.tables->flexAlgoConstraintIs(
      {{Mpls::SegmentRouting::kLevel2, Topology::kFlexAlgo, Topology::kInstance},
       {.topoId = topoIdOf(topology), .requestType = 1, .algo = Topology::kFlexAlgo}});
}

}  // namespace Testbed
