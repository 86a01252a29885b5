#pragma once
#include <functional>

#include "platform/cspf/Status.h"
#include "testbed/network/Topology.h"

namespace Testbed {

// What a router has to do with the packets of a segment, by the topology as it stands.
struct SegmentRoute {
  std::string name;
  Zonet::AddressFamily af;
  uint8_t algorithm = 0;
  Mpls::SegmentRouting::FrrProtectionMode protection;
  uint32_t label;
  std::vector<Hop> nextHops;  // none: there is no way, or it ends here
  // What repair paths lead to, and the label by which a router on the way sends a packet there.
  Cspf::Destination destination;
  std::vector<Node> targets;
  std::function<uint32_t(Node)> labelAt;
  // Either the prefix that has the segment, or the adjacency that it crosses.
  std::optional<Mpls::SegmentRouting::PrefixAlgoKey> prefix;
  std::optional<Topology::AdjacencySegment> adjacency;

  // The routers where its packets may arrive.
  std::vector<Node> ends() const { return adjacency ? std::vector{adjacency->hop.to} : targets; }
};

// Of all segments that are advertised and concern the router. The topology must last as long as they.
std::vector<SegmentRoute> segmentRoutes(const Topology& topology, Node node);

}  // namespace Testbed
