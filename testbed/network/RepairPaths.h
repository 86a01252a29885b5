#pragma once
#include "platform/cspf/Status.h"
#include "testbed/network/Network.h"
#include "testbed/network/ShortestPaths.h"

// What the CSPF service works out for TI-LFA, on a topology as it stands.
namespace Testbed {

// A shortest path of the network without the failure, and where on it the other routers, which know of no failure, can
// be left to their own routes.
struct RepairPath {
  // From the protecting router to the destination.
  std::vector<Hop> hops;
  // The hops that end at the P node and at the Q node. Q is the first router whose shortest paths to the destination
  // all avoid the failure; P the last one, not beyond Q, to which all those of the neighbour do.
  size_t toP = 0, toQ = 0;

  Node neighbour() const { return hops[0].to; }
  Node pNode() const { return hops[toP].to; }
  Node qNode() const { return hops[toQ].to; }
};

// To the nearest of the destinations that is left. Nothing when the failure cuts them all off.
std::optional<RepairPath> findRepairPath(const Topology& topology, uint8_t algorithm, Node from,
                                         const std::vector<Node>& to, const Failure& failure);

// The result for a request of that router, without its index. For CspfService::answers().
std::optional<Cspf::Lfa::PqInfo> findRepairPath(const Topology& topology, Node from, Zonet::AddressFamily af,
                                                const Cspf::PathConfig& request);

// What the service of a router that sees this topology has to write, in any order.
std::vector<Step> answers(const Network::Member& member, const Topology& topology, Node node);
// What the service and the agent must know of the flexible algorithm.
void defineFlexAlgo(const Network::Member& member, const Topology& topology);

// How the service names a router, and the topology.
Cspf::IgpRouterId vertexOf(const Topology& topology, Node node);
Cspf::TopoId topoIdOf(const Topology& topology);

}  // namespace Testbed
