/*
 * Works out what the IGP and the FIB of one router would hold for a given topology. The
 * constructor takes neighbours and label blocks straight from the topology, then lets a
 * Computation add the prefix and adjacency segments. Next hops on the shortest paths become FIB
 * adjacencies, stored in the view under ids from FecIds. FecIds lives outside the view, so ids can
 * stay the same from one view of a router to the next.
 */
#include "testbed/network/IgpView.h"

#include "platform/kiv/value/Text.h"
#include "testbed/network/ShortestPaths.h"

namespace Testbed {

using Memtab::Fib::FecId;
using Memtab::SegmentRouting::PrefixSegmentInfo;
using Mpls::SegmentRouting::FrrProtectionMode;
using Zonet::AddressFamily;

// A known name keeps its number, as emplace changes nothing then. A new one gets first plus the
// count of names so far: with first at 1, the third name gets 3. Lowering first after that could
// give a number twice.
FecId FecIds::of(AddressFamily af, const std::string& name) {
  const uint64_t number = numbers_.emplace(name, first + numbers_.size()).first->second;
  return af == AddressFamily::ipv4 ? FecId{number} : Fib::ipv6Id(number);
}

// Both directions of a link share the linkId and differ in source and router; parallel links
// differ in linkId alone. Link 0 becomes id 1.
Cspf::LinkKey linkKeyOf(const Topology& topology, const Hop& hop) {
  const auto igp = topology.igp == Mpls::Protocol::isis ? Cspf::IgpSource::isis : Cspf::IgpSource::ospf;
  return {.source = Cspf::IgpRouterId::of(igp, topology.routerId(hop.from)),
          .linkType = Cspf::LinkKey::kPointToPoint,
          .routerId = Cspf::IgpRouterId::of(igp, topology.routerId(hop.to)),
          .linkId = static_cast<uint32_t>(hop.link + 1)};
}

namespace {

// What one router works out from the link-state database.
struct Computation {
  // Without a name, the links make one, such as "link 0 link 2 ", so other next hops mean another
  // id.
  FecId fecOver(AddressFamily af, const std::vector<Hop>& hops, std::string name = "") const {
    if (name.empty())
      for (const Hop& hop : hops) name += text("link ", hop.link, " ");
    Memtab::Fib::Fec fec{fecIds.of(af, name)};
    for (const Hop& hop : hops) fec.via.push_back({hop.via(af).nextHop, hop.intf()});
    view.fecs[fec.fecId] = fec;
    return fec.fecId;
  }

  // No id when there is no way.
  IgpView::Route routeTo(AddressFamily af, uint8_t algorithm, const std::vector<Node>& targets) const {
    const ShortestPaths& paths = algorithm ? flexAlgoPaths : shortestPaths;
    const std::vector<Hop> hops = paths.nextHops(node, targets);
    if (hops.empty()) return {};
    std::string name;
    // Named by its targets, the adjacency keeps its id when the next hops change.
    if (fecIds.changeInPlace)
      for (const Node target : targets) name += text("router ", target, " in ", +algorithm, " ");
    return {fecOver(af, hops, name), paths.distance(node, targets)};
  }

  // Reads the first originator, so the caller must rule out a segment that has none.
  PrefixSegmentInfo infoOf(const Topology::PrefixSegment& segment) const {
    const bool isNode = segment.loopback && segment.originators.size() == 1;
    return {.sid = segment.sid,
            .flags = static_cast<uint8_t>((isNode ? PrefixSegmentInfo::kNode : 0) |
                                          (segment.proxy ? PrefixSegmentInfo::kProxy : 0)),
            .routerId = topology.routerId(segment.originators.begin()->first),
            .level = level,
            .needProtection = segment.protection != FrrProtectionMode::none,
            .protectionMode = segment.protection};
  }

  void add(const Topology::PrefixSegment& segment) const {
    if (segment.originators.empty()) return;
    view.prefixSegments[segment.key] = infoOf(segment);
    for (const auto& [originator, flags] : segment.originators) {
      const IgpView::Origin origin{topology.routerId(originator), segment.key};
      view.origins.insert(origin);
      if (!segment.proxy) view.flags[origin] = flags;
      if (originator != node) continue;
      view.ownPrefixes.insert(segment.key.prefix);
      // With PHP off and no explicit null, neighbours leave the label on, so the router needs a
      // route for its own segment.
      if (!segment.proxy && !segment.key.algorithm && flags.noPhp && !flags.explicitNull) view.routes[segment.key] = {};
    }
    // Comes after the loop so that real next hops replace the empty route. Without any, that one
    // stays.
    const IgpView::Route route = routeTo(segment.key.prefix.af(), segment.key.algorithm, originatorsOf(segment));
    if (route.fecId) view.routes[segment.key] = route;
  }

  void add(const Topology::AdjacencySegment& segment) const {
    using Advertised = Memtab::SegmentRouting::AdjacencySegment;
    const Hop& hop = segment.hop;
    if (!topology.links[hop.link].up) return;
    const AddressFamily af = segment.key.af();
    Igp::Adjacency adjacency{.owner = topology.routerId(hop.from),
                             .isLocal = segment.isLocal,
                             .neighbour = topology.routerId(hop.to),
                             .protection = segment.protection};
    // Stored before the return below, so that it also holds segments that this router doesn't
    // forward.
    const Advertised advertised{
        {segment.key.sid, adjacency.owner},
        segment.isLocal ? Advertised::kLocal : uint8_t{0},
        {{linkKeyOf(topology, hop), adjacency.neighbour, topology.links[hop.link].metric, level}}};
    (segment.key.isIpv6 ? view.v6AdjSegments : view.v4AdjSegments)[advertised.key()] = advertised;
    if (hop.from == node) {
      adjacency.nexthop = {hop.via(af)};
      if (segment.overFib) adjacency.fecId = fecOver(af, {hop});
    } else {
      // A local label means something to its owner alone. A global one is first routed to the
      // owner, by algorithm 0.
      if (!segment.isLocal) adjacency.fecId = routeTo(af, 0, {hop.from}).fecId;
      if (!adjacency.fecId) return;
    }
    view.adjacencySegments[segment.key] = adjacency;
  }

  const Topology& topology;
  const Node node;
  FecIds& fecIds;
  IgpView& view;
  // Both are built from topology, which must stay declared above them.
  const ShortestPaths shortestPaths{topology}, flexAlgoPaths{topology, Topology::kFlexAlgo};
  const uint8_t level = topology.igp == Mpls::Protocol::isis ? Mpls::SegmentRouting::kLevel2 : 0;
};

}  // namespace

IgpView::IgpView(const Topology& topology, Node node, FecIds& fecIds)
    : self(topology.routerId(node)), router(topology.routers[node]) {
  for (const Hop& hop : topology.hopsFrom(node)) {
    neighbours[hop.via(AddressFamily::ipv4)] = topology.routerId(hop.to);
    if (topology.igp == Mpls::Protocol::isis) neighbours[hop.via(AddressFamily::ipv6)] = topology.routerId(hop.to);
  }
  for (Node other = 0; other < topology.routers.size(); ++other)
    if (topology.routers[other].srgb) globalBlocks[topology.routerId(other)] = topology.routers[other].srgb;
  const Computation computation{topology, node, fecIds, *this};
  for (const auto& segment : topology.prefixSegments) computation.add(segment);
  for (const auto& segment : topology.adjacencySegments) computation.add(segment);
}

}  // namespace Testbed
