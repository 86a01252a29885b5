/*
 * Computes all distances once, in the constructor, and answers every later question from them and
 * the list of edges. An edge lies on a shortest path exactly when the distance before it, its
 * metric and the distance after it add up to the whole. This needs metrics above zero and real
 * paths shorter than kUnreachable.
 */
#include "testbed/network/ShortestPaths.h"

#include <algorithm>

namespace Testbed {

ShortestPaths::ShortestPaths(const Topology& topology, uint8_t algorithm, const Failure& failure)
    : distance_(topology.routers.size(), std::vector<uint32_t>(topology.routers.size(), kUnreachable)) {
  const size_t count = topology.routers.size();
  const auto takesPart = [&](Node node) { return algorithm == 0 || topology.routers[node].inFlexAlgo; };
  for (Node node = 0; node < count; ++node) {
    distance_[node][node] = 0;
    for (const Hop& hop : topology.hopsFrom(node)) {
      if (failure.blocks(hop) || !takesPart(hop.from) || !takesPart(hop.to)) continue;
      const Topology::Link& link = topology.links[hop.link];
      edges_.push_back({hop, algorithm ? link.flexAlgoMetric : link.metric});
      distance_[node][hop.to] = std::min(distance_[node][hop.to], edges_.back().metric);
    }
  }
  // Floyd-Warshall: the router in between must be the outermost loop, or paths over several
  // routers would be missed. Two unreachable parts add up to 2,000,000, which fits into 32 bits,
  // and the minimum keeps kUnreachable.
  for (Node over = 0; over < count; ++over)
    for (auto& from : distance_)
      for (Node to = 0; to < count; ++to) from[to] = std::min(from[to], from[over] + distance_[over][to]);
}

uint32_t ShortestPaths::distance(Node from, const std::vector<Node>& to) const {
  uint32_t nearest = kUnreachable;
  for (const Node node : to) nearest = std::min(nearest, distance(from, node));
  return nearest;
}

std::vector<Hop> ShortestPaths::nextHops(Node from, const std::vector<Node>& to) const {
  const uint32_t length = distance(from, to);
  std::vector<Hop> hops;
  // For a distance of 30, a link of metric 10 to a neighbour at 20 qualifies, and a parallel one
  // of 15 does not. Parallel links of equal metric each yield a hop.
  for (const Edge& edge : edges_)
    if (edge.hop.from == from && edge.metric + distance(edge.hop.to, to) == length) hops.push_back(edge.hop);
  return hops;
}

bool ShortestPaths::crosses(Node from, Node to, const Failure& failure) const {
  return std::any_of(edges_.begin(), edges_.end(), [&](const Edge& edge) {
    return failure.blocks(edge.hop) &&
           distance(from, edge.hop.from) + edge.metric + distance(edge.hop.to, to) == distance(from, to);
  });
}

std::vector<Node> originatorsOf(const Topology::PrefixSegment& segment) {
  std::vector<Node> nodes;
  for (const auto& [node, flags] : segment.originators) nodes.push_back(node);
  return nodes;
}

}  // namespace Testbed
