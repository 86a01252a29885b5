#pragma once
#include "testbed/network/Topology.h"

namespace Testbed {

// The shortest paths between all routers of a topology as it stands, in one algorithm, and without what has failed.
class ShortestPaths {
 public:
  static constexpr uint32_t kUnreachable = 1'000'000;

  explicit ShortestPaths(const Topology& topology, uint8_t algorithm = 0, const Failure& failure = {});

  uint32_t distance(Node from, Node to) const { return distance_[from][to]; }
  // To the nearest of several.
  uint32_t distance(Node from, const std::vector<Node>& to) const;
  // The first hops of all shortest paths to the nearest of `to`. None when `from` is one of them.
  std::vector<Hop> nextHops(Node from, const std::vector<Node>& to) const;
  // Whether any of the shortest paths would run into the failure.
  bool crosses(Node from, Node to, const Failure& failure) const;

 private:
  struct Edge {
    Hop hop;
    uint32_t metric;
  };

  std::vector<Edge> edges_;
  std::vector<std::vector<uint32_t>> distance_;
};

// Where the segment's paths end.
std::vector<Node> originatorsOf(const Topology::PrefixSegment& segment);

}  // namespace Testbed
