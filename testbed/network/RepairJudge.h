/*
 * Compares the fast reroute state of one router with what its topology demands. For each segment
 * route it works out the best repair by itself, looks up the tunnel that the LFIB uses, and walks
 * packets through the network with and without the failure. Labels, tunnels, requests and counts
 * gather in members on the way, and after the last route they are compared with the router's
 * tables, so that leftovers show up as well as gaps. The tally of cases belongs to the caller.
 */
#pragma once
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "testbed/CspfService.h"
#include "testbed/network/PacketWalk.h"
#include "testbed/network/RepairPaths.h"
#include "testbed/network/SegmentRoutes.h"

namespace Testbed {

// Checks the backup paths of one router of a network at rest. Which routes must have one, and over which link, follows
// from the topology alone.
class RepairJudge {
 public:
  // What has been met, and how often.
  using Cases = std::map<std::string, size_t>;

  RepairJudge(const Network& network, Node node, Cases& met) : network_(network), node_(node), met_(met) {}

  // To be run once per object, as backups_ only grows and a second run would count each backup
  // twice. The routes come first, because the later comparisons rest on what check() has
  // collected.
  void checkAll() {
    for (const SegmentRoute& route : segmentRoutes(topology_, node_)) check(route);
    // The reverse direction: check() notes the labels of routes with a next hop only, so an LFIB
    // entry for a segment that ends here or is out of reach fails.
    for (const Mpls::LfibRoute& route : member_.router.transit->lfibRoute())
      EXPECT_TRUE(labels_.contains(route.routeKey.topLabel().value())) << "R" << node_ << " " << route.routeKey;
    checkRequests();
    // Routes with the same primary and backup via have to share a tunnel, so no pair may occur
    // twice.
    std::set<std::pair<Tunnel::TunnelTable::MplsVia, Tunnel::TunnelTable::MplsVia>> distinct;
    for (const auto& tunnel : member_.tiLfaTunnels->entry()) distinct.insert({tunnel.via, tunnel.backupVia});
    EXPECT_EQ(distinct.size(), member_.tiLfaTunnels->entrys());
    EXPECT_LE(member_.tiLfaTunnels->entrys(), used_.size() + unreachable_);
    const auto& said = *member_.igp.protectedSegments;
    EXPECT_EQ(said.protectedPfxSegments() + said.protectedAdjSegments(), backups_);
  }

 private:
  using AddressFamily = Zonet::AddressFamily;
  using Mode = Mpls::SegmentRouting::FrrProtectionMode;
  using Request = std::pair<Cspf::Destination, Cspf::PathConstraint>;
  struct Repair {
    Mode mode;
    RepairPath path;
    size_t depth;
  };

  void check(const SegmentRoute& route) {
    // A prefix that other routers own counts as unreachable and raises the number of tunnels that
    // checkAll() tolerates. One that ends at this router does not.
    if (route.nextHops.empty()) {
      unreachable_ += !route.adjacency && !std::ranges::count(route.targets, node_);
      return;
    }
    labels_.insert(route.label);
    SCOPED_TRACE(text("R", node_, ", ", route.name, ", label ", route.label));
    expectArrival(route, {});
    const std::optional<Repair> repair = bestRepair(route);
    const auto tunnel = tunnelOf(route);
    EXPECT_EQ(isSaidToBeProtected(route), repair.has_value());
    ASSERT_EQ(tunnel.has_value(), repair.has_value());
    if (!repair) return;

    ++backups_;
    used_.insert(tunnel->tunnelId);
    const Hop& primary = route.nextHops[0];
    EXPECT_EQ(tunnel->via.intf, primary.intf());
    EXPECT_EQ(tunnel->backupVia.intf, repair->path.hops[0].intf());
    EXPECT_EQ(tunnel->backupVia.labelOperation.labelStack.size(), repair->depth + addsQNodeLabel(route, *repair));
    // A node repair is tried against both failures: it avoids the router, but must also serve when
    // just the link to it is down.
    expectArrival(route, {.link = primary.link});
    if (repair->mode == Mode::node) expectArrival(route, {.node = primary.to});
    count(route, *repair);
  }

  bool isSaidToBeProtected(const SegmentRoute& route) const {
    const auto& said = *member_.igp.protectedSegments;
    return route.prefix ? said.protectedPfxSegmentHas(*route.prefix)
                        : said.protectedAdjSegmentHas(route.adjacency->key);
  }

  // By label and by tunnel, on every branch.
  void expectArrival(const SegmentRoute& route, const Failure& failure) const {
    // Packets of another router's adjacency must cross that very hop, so nothing can be expected
    // once it is blocked. An own adjacency is still checked, as its repair reaches the neighbour
    // by another way.
    if (route.adjacency && route.adjacency->hop.from != node_ && failure.blocks(route.adjacency->hop)) return;
    std::vector<Branch> branches = walk(network_, node_, {kServiceLabel, route.label}, failure);
    if (const auto tunnel = route.prefix ? member_.tunnelTo(*route.prefix) : std::nullopt)
      std::ranges::copy(walk(network_, node_, *tunnel, {kServiceLabel}, failure), back_inserter(branches));
    const std::vector<Node> ends = route.ends();
    // Under a failure a branch must use exactly one backup, without a failure none, and only the
    // service label may be left on arrival.
    for (const Branch& branch : branches) {
      EXPECT_TRUE(branch.end == Branch::End::arrived && branch.labels == Labels{kServiceLabel} &&
                  std::ranges::count(ends, branch.at) && branch.backups() == size_t{failure.link || failure.node})
          << branch << (failure.node ? "; the router has failed" : "") << (failure.link ? "; the link has failed" : "");
    }
  }

  // Also notes the requests that the route needs.
  std::optional<Repair> bestRepair(const SegmentRoute& route) {
    if (!topology_.routers[node_].fastReroute || route.protection == Mode::none || route.nextHops.size() != 1)
      return {};
    const Hop& primary = route.nextHops[0];
    const size_t limit =
        member_.hardware->nexthopGroupMplsLabelStackSize() - member_.router.config->reserveServiceLabel();
    std::optional<Repair> best;
    // The link comes first, and a node repair replaces it if there is one that fits. With a limit
    // of 3, a link repair of depth 1 and a node repair of depth 4, the link repair stays.
    for (const Mode mode : {Mode::link, Mode::node}) {
      if (mode == Mode::node && route.protection != Mode::node) break;
      Cspf::PathConstraint constraint{.topoId = topoIdOf(topology_), .requestType = 1, .algo = route.algorithm};
      if (mode == Mode::link)
        constraint.excludeIntf = primary.intf();
      else
        constraint.excludeNode = {vertexOf(topology_, primary.to), primary.intf()};
      // Noted before the search, since a request is expected even where no path exists. The set
      // merges routes that share destination and constraint.
      needed_[route.af].insert({route.destination, constraint});

      const Failure failure = mode == Mode::link ? Failure{.link = primary.link} : Failure{.node = primary.to};
      const auto path = findRepairPath(topology_, route.algorithm, node_, route.targets, failure);
      if (!path) continue;
      if (const size_t depth = depthOf(route, *path); depth <= limit)
        best = Repair{mode, *path, depth};
      else
        ++met_["a repair is too deep"];
    }
    return best;
  }

  // A label for each hop from P to Q, beneath one that leads to P, unless the packet gets there without.
  size_t depthOf(const SegmentRoute& route, const RepairPath& path) const {
    if (path.toP == path.toQ) return 1;
    // With toP 1 and toQ 3 two labels cover the hops, and a third leads to P if the first segment
    // is local, which only its owner can resolve. With toP 0 the outgoing interface already leads
    // to P. Global adjacency segments are routed by algorithm 0, so a flexible algorithm needs the
    // label for P regardless.
    return path.toQ - path.toP + (path.toP > 0 && (firstSegment(route, path).isLocal || route.algorithm));
  }

  // A flexible algorithm needs the very link. Otherwise any to the same router will do: by an index rather than a label
  // value, then by metric and number.
  const Topology::AdjacencySegment& firstSegment(const SegmentRoute& route, const RepairPath& path) const {
    // Valid only if toP < toQ, which the callers test first.
    const Hop& hop = path.hops[path.toP + 1];
    return *std::ranges::min_element(topology_.adjacencySegments, {}, [&](const Topology::AdjacencySegment& each) {
      const Topology::Link& link = topology_.links[each.hop.link];
      const bool fits = link.up && each.key.af() == route.af && each.hop.from == hop.from && each.hop.to == hop.to &&
                        (!route.algorithm || each.hop == hop);
      // False sorts before true, so a segment that fits beats those that do not. Each hop in use
      // needs one that fits, as min_element returns something in any case.
      return std::tuple(!fits, each.key.sid.isValue, link.metric, each.key.sid.number);
    });
  }

  // For an own adjacency labelAt() gives the label of the neighbour's node segment, which is meant
  // for the repair. The primary path just pops, hence the exception.
  uint32_t nextHopLabel(const SegmentRoute& route) const {
    return route.adjacency && route.adjacency->hop.from == node_ ? Zonet::MplsLabel::implicitNull
                                                                 : route.labelAt(route.nextHops[0].to);
  }
  // If the next hop and Q expect the same label, the one that the route has anyway serves both.
  // Otherwise Q needs its own, but where Q is the neighbour itself that adds to the stack only if
  // it expects implicit null.
  bool addsQNodeLabel(const SegmentRoute& route, const Repair& repair) const {
    const uint32_t label = route.labelAt(repair.path.qNode());
    return label != nextHopLabel(route) && (repair.path.toQ > 0 || label == Zonet::MplsLabel::implicitNull);
  }

  std::optional<Tunnel::TunnelTable::TiLfaTunnelTableEntry> tunnelOf(const SegmentRoute& route) const {
    const Mpls::LfibStatus& lfib = *member_.router.transit;
    const Mpls::LfibViaSet viaSet = lfib.viaSet(lfib.lfibRoute({route.label}).viaSetKey);
    for (const Mpls::LfibViaKey& key : viaSet.viaKey())
      for (const auto& tunnel : member_.tiLfaTunnels->entry())
        if (leadsInto(lfib, key, tunnel.tunnelId.value)) return tunnel;
    return {};
  }
  // A via enters a tunnel either directly, by an interface whose ID holds the tunnel's, or through
  // an external FEC whose ID is derived from the tunnel's.
  bool leadsInto(const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& key, uint64_t tunnelId) const {
    if (const auto via = lfib.mplsViaFind(key)) return Zonet::DynamicTunnelIntfId::tunnelId(via->intf) == tunnelId;
    const bool leads = lfib.extFecVia(key).fecId == Memtab::Fib::FecId::tunnelIdToFecId(tunnelId);
    met_["external FECs"] += leads;
    return leads;
  }

  void checkRequests() {
    for (const AddressFamily af : {AddressFamily::ipv4, AddressFamily::ipv6}) {
      // A multiset, so that a request made twice does not match the single one in needed_.
      std::multiset<Request> requests;
      for (const auto& each : CspfService(member_.router, af, text("tilfa", topology_.igp)).requests())
        requests.insert({each.pathKey.dst, each.constraint});
      EXPECT_EQ(requests, std::multiset(needed_[af].begin(), needed_[af].end())) << "R" << node_ << " " << af;
    }
  }

  void count(const SegmentRoute& route, const Repair& repair) {
    const RepairPath& path = repair.path;
    const uint32_t x = nextHopLabel(route), y = route.labelAt(path.qNode());
    const bool steered = path.toP < path.toQ, global = steered && !firstSegment(route, path).isLocal;
    const auto isBesideFirstHop = [&](const Hop& hop) { return hop.to == path.hops[path.toP + 1].to; };
    // Adding false still creates the entry, so a case that was not met appears with a count of 0.
    met_["the next hop and Q expect the same label"] += x == y;
    met_["the next hop is the destination with PHP, Q is not"] +=
        x == Zonet::MplsLabel::implicitNull && x != y && !route.adjacency;
    met_["Q is the destination with PHP, the next hop is not"] +=
        y == Zonet::MplsLabel::implicitNull && x != y && path.toQ > 0;
    met_["the neighbour is P, Q and the destination with PHP"] +=
        y == Zonet::MplsLabel::implicitNull && x != y && path.toQ == 0;
    met_["the neighbour is P and Q, but not the destination"] += path.toQ == 0 && path.hops.size() > 1 && x != y;
    met_["the neighbour is P, Q lies further on"] += path.toP == 0 && steered;
    met_["the first SID after P is global"] += path.toP > 0 && global && !route.algorithm;
    met_["a flexible algorithm has a global SID after P"] += path.toP > 0 && global && route.algorithm;
    met_["the first SID after P is local"] += path.toP > 0 && steered && !global;
    met_["a flexible algorithm crosses one of parallel links"] +=
        route.algorithm && steered && std::ranges::count_if(topology_.hopsFrom(path.pNode()), isBesideFirstHop) > 1;
    met_["a router fails"] += repair.mode == Mode::node;
    met_["only the link can be protected"] += repair.mode != route.protection;
    if (route.adjacency) ++met_[route.adjacency->hop.from == node_ ? "an own adjacency" : "a remote adjacency"];
    met_["anycast"] += route.targets.size() > 1;
    met_["IPv6"] += route.af == AddressFamily::ipv6;
    met_["OSPF"] += topology_.igp == Mpls::Protocol::ospf;
  }

  const Network& network_;
  const Node node_;
  Cases& met_;
  // These refer into the network, which must outlive the judge, and are initialised from the two
  // members above, so the order of declaration matters.
  const Topology& topology_ = network_.topology;
  const Network::Member& member_ = network_[node_];
  std::map<AddressFamily, std::set<Request>> needed_;
  std::set<uint32_t> labels_;
  std::set<Tunnel::TunnelTable::TunnelId> used_;
  size_t backups_ = 0;
  size_t unreachable_ = 0;  // prefixes; one that has lost its route may keep its tunnel
};

}  // namespace Testbed
