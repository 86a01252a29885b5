#include <gtest/gtest.h>

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "testbed/CspfService.h"
#include "testbed/Seeds.h"
#include "testbed/network/PacketWalk.h"
#include "testbed/network/RandomTopology.h"
#include "testbed/network/RepairPaths.h"
#include "testbed/random/Dice.h"

// Networks of agents with fast reroute, judged by what becomes of packets when a link or a router fails and nobody is
// told. Which routes must have a backup, and over which link, follows from the topology alone.
namespace {
using namespace Testbed;
using Mpls::SegmentRouting::PrefixAlgoKey;
using Tunnel::TunnelTable::TiLfaTunnelTableEntry;
using Zonet::AddressFamily;
using Mode = Mpls::SegmentRouting::FrrProtectionMode;

constexpr uint32_t kImplicitNull = Zonet::MplsLabel::implicitNull;

// What the seeds have met, and must meet between them.
using Cases = std::map<std::string, size_t>;
constexpr const char* kCases[] = {
    "the next hop and Q expect the same label",
    "the next hop is the destination with PHP, Q is not",
    "Q is the destination with PHP, the next hop is not",
    "the neighbour is P, Q and the destination with PHP",
    "the neighbour is P and Q, but not the destination",
    "the neighbour is P, Q lies further on",
    "the first SID after P is global",
    "the first SID after P is local",
    "a flexible algorithm crosses one of parallel links",
    "a flexible algorithm has a global SID after P",
    "a repair is too deep",
    "a router fails",
    "only the link can be protected",
    "an own adjacency",
    "a remote adjacency",
    "anycast",
    "IPv6",
    "OSPF",
    "external FECs",
};

// A label route of one router, of any kind of segment.
struct Route {
  std::string name;
  AddressFamily af;
  uint8_t algorithm = 0;
  Mode protection;
  uint32_t label;
  std::vector<Hop> nextHops;
  // What repair paths lead to, and the label by which a router on the way sends a packet there.
  Cspf::Destination destination;
  std::vector<Node> targets;
  std::function<uint32_t(Node)> labelAt;
  // The link that an adjacency segment crosses.
  std::optional<Hop> adjacency;
  std::optional<Tunnel::TunnelTable::SrTunnelTableEntry> srTunnel;
  bool saidToBeProtected = false;
};

struct Repair {
  Mode mode;
  RepairPath path;
  size_t depth;
};

// Checks one router of a network at rest.
class Judge {
 public:
  Judge(const Network& network, Node node, Cases& met) : network_(network), node_(node), met_(met) {}

  void checkAll() {
    for (const auto& segment : topology_.prefixSegments) check(routeOf(segment));
    for (const auto& segment : topology_.adjacencySegments)
      if (topology_.links[segment.hop.link].up && (segment.hop.from == node_ || !segment.isLocal))
        check(routeOf(segment));
    checkRequests();
    std::set<std::pair<Tunnel::TunnelTable::MplsVia, Tunnel::TunnelTable::MplsVia>> distinct;
    for (const auto& tunnel : member_.tiLfaTunnels->entry()) distinct.insert({tunnel.via, tunnel.backupVia});
    EXPECT_EQ(distinct.size(), member_.tiLfaTunnels->entrys());
    EXPECT_LE(member_.tiLfaTunnels->entrys(), used_.size() + unreachable_);
    const auto& said = *member_.igp.protectedSegments;
    EXPECT_EQ(said.protectedPfxSegments() + said.protectedAdjSegments(), backups_);
  }

 private:
  uint32_t labelOf(Node router, Mpls::SegmentRouting::SegmentIdentifier sid) const {
    return topology_.routers[router].srgb.label(sid).value();
  }
  uint32_t labelOf(Node router, const Topology::PrefixSegment& segment) const {
    const auto own = segment.originators.find(router);
    if (own == segment.originators.end()) return labelOf(router, segment.sid);
    if (segment.proxy || !own->second.noPhp) return kImplicitNull;
    if (!own->second.explicitNull) return labelOf(router, segment.sid);
    return segment.key.prefix.af() == AddressFamily::ipv4 ? 0 : 2;
  }

  Route routeOf(const Topology::PrefixSegment& segment) const {
    const std::vector<Node> targets = originatorsOf(segment);
    return {
        .name = text(buildFec(segment.key)),
        .af = segment.key.prefix.af(),
        .algorithm = segment.key.algorithm,
        .protection = segment.protection,
        .label = labelOf(node_, segment.sid),
        .nextHops = (segment.key.algorithm ? flexAlgoPaths_ : paths_).nextHops(node_, targets),
        .destination = segment.loopback ? vertexOf(topology_, targets[0]) : Cspf::Destination::of(segment.key.prefix),
        .targets = targets,
        .labelAt = [this, &segment](Node router) { return labelOf(router, segment); },
        .srTunnel = member_.tunnelTo(segment.key),
        .saidToBeProtected = member_.igp.protectedSegments->protectedPfxSegmentHas(segment.key)};
  }

  // The repair of an own one leads to the neighbour's node segment, that of another router's to its owner.
  Route routeOf(const Topology::AdjacencySegment& segment) const {
    const Hop& hop = segment.hop;
    const bool own = hop.from == node_;
    const Node target = own ? hop.to : hop.from;
    const PrefixAlgoKey loopback{Topology::loopback(target, segment.key.af())};
    const auto& nodeSegment = *std::ranges::find(topology_.prefixSegments, loopback, &Topology::PrefixSegment::key);
    return {.name = text("adjacency of R", hop.from, " on ", hop.intf(), " ", segment.key.af()),
            .af = segment.key.af(),
            .protection = topology_.igp == Mpls::Protocol::isis ? segment.protection : Mode::none,
            .label = labelOf(node_, segment.key.sid),
            .nextHops = own ? std::vector{hop} : paths_.nextHops(node_, {target}),
            .destination = vertexOf(topology_, target),
            .targets = {target},
            .labelAt = [=, this, &nodeSegment, sid = segment.key.sid](
                           Node router) { return own ? labelOf(router, nodeSegment) : labelOf(router, sid); },
            .adjacency = hop,
            .saidToBeProtected = member_.igp.protectedSegments->protectedAdjSegmentHas(segment.key)};
  }

  void check(const Route& route) {
    if (route.nextHops.empty()) {
      unreachable_ += !route.adjacency && !std::ranges::count(route.targets, node_);
      return;
    }
    SCOPED_TRACE(text("R", node_, ", ", route.name, ", label ", route.label));
    expectArrival(route, {});
    const std::optional<Repair> repair = bestRepair(route);
    const auto tunnel = tunnelOf(route);
    EXPECT_EQ(route.saidToBeProtected, repair.has_value());
    ASSERT_EQ(tunnel.has_value(), repair.has_value());
    if (!repair) return;

    ++backups_;
    used_.insert(tunnel->tunnelId);
    const Hop& primary = route.nextHops[0];
    EXPECT_EQ(tunnel->via.intf, primary.intf());
    EXPECT_EQ(tunnel->backupVia.intf, repair->path.hops[0].intf());
    EXPECT_EQ(tunnel->backupVia.labelOperation.labelStack.size(), repair->depth + addsQNodeLabel(route, *repair));
    expectArrival(route, {.link = primary.link});
    if (repair->mode == Mode::node) expectArrival(route, {.node = primary.to});
    count(route, *repair);
  }

  // By label and by tunnel, on every branch.
  void expectArrival(const Route& route, const Failure& failure) const {
    if (route.adjacency && route.adjacency->from != node_ && failure.blocks(*route.adjacency)) return;
    std::vector<Branch> branches = walk(network_, node_, {kServiceLabel, route.label}, failure);
    if (route.srTunnel)
      std::ranges::copy(walk(network_, node_, *route.srTunnel, {kServiceLabel}, failure), back_inserter(branches));
    const std::vector<Node> ends = route.adjacency ? std::vector{route.adjacency->to} : route.targets;
    for (const Branch& branch : branches) {
      EXPECT_TRUE(branch.end == Branch::End::arrived && branch.labels == Labels{kServiceLabel} &&
                  std::ranges::count(ends, branch.at) && branch.backups() == size_t{failure.link || failure.node})
          << branch << (failure.node ? "; the router has failed" : "") << (failure.link ? "; the link has failed" : "");
    }
  }

  // Also notes the requests that the route needs.
  std::optional<Repair> bestRepair(const Route& route) {
    if (!topology_.routers[node_].fastReroute || route.protection == Mode::none || route.nextHops.size() != 1)
      return {};
    const Hop& primary = route.nextHops[0];
    const size_t limit =
        member_.hardware->nexthopGroupMplsLabelStackSize() - member_.router.config->reserveServiceLabel();
    std::optional<Repair> best;
    for (const Mode mode : {Mode::link, Mode::node}) {
      if (mode == Mode::node && route.protection != Mode::node) break;
      Cspf::PathConstraint constraint{.topoId = topoIdOf(topology_), .requestType = 1, .algo = route.algorithm};
      if (mode == Mode::link)
        constraint.excludeIntf = primary.intf();
      else
        constraint.excludeNode = {vertexOf(topology_, primary.to), primary.intf()};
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
  size_t depthOf(const Route& route, const RepairPath& path) const {
    if (path.toP == path.toQ) return 1;
    return path.toQ - path.toP + (path.toP > 0 && (firstSegment(route, path).isLocal || route.algorithm));
  }

  // A flexible algorithm needs the very link. Otherwise any to the same router will do: by an index rather than a label
  // value, then by metric and number.
  const Topology::AdjacencySegment& firstSegment(const Route& route, const RepairPath& path) const {
    const Hop& hop = path.hops[path.toP + 1];
    return *std::ranges::min_element(topology_.adjacencySegments, {}, [&](const Topology::AdjacencySegment& each) {
      const Topology::Link& link = topology_.links[each.hop.link];
      const bool fits = link.up && each.key.af() == route.af && each.hop.from == hop.from && each.hop.to == hop.to &&
                        (!route.algorithm || each.hop == hop);
      return std::tuple(!fits, each.key.sid.isValue, link.metric, each.key.sid.number);
    });
  }

  uint32_t nextHopLabel(const Route& route) const {
    return route.adjacency && route.adjacency->from == node_ ? kImplicitNull : route.labelAt(route.nextHops[0].to);
  }
  bool addsQNodeLabel(const Route& route, const Repair& repair) const {
    const uint32_t label = route.labelAt(repair.path.qNode());
    return label != nextHopLabel(route) && (repair.path.toQ > 0 || label == kImplicitNull);
  }

  std::optional<TiLfaTunnelTableEntry> tunnelOf(const Route& route) const {
    const Mpls::LfibStatus& lfib = *member_.router.transit;
    const Mpls::LfibViaSet viaSet = lfib.viaSet(lfib.lfibRoute({route.label}).viaSetKey);
    for (const Mpls::LfibViaKey& key : viaSet.viaKey())
      for (const auto& tunnel : member_.tiLfaTunnels->entry())
        if (leadsInto(lfib, key, tunnel.tunnelId.value)) return tunnel;
    return {};
  }
  bool leadsInto(const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& key, uint64_t tunnelId) const {
    if (const auto via = lfib.mplsViaFind(key)) return Zonet::DynamicTunnelIntfId::tunnelId(via->intf) == tunnelId;
    const bool leads = lfib.extFecVia(key).fecId == Memtab::Fib::FecId::tunnelIdToFecId(tunnelId);
    met_["external FECs"] += leads;
    return leads;
  }

  void checkRequests() {
    for (const AddressFamily af : {AddressFamily::ipv4, AddressFamily::ipv6}) {
      std::multiset<Request> requests;
      for (const auto& each : CspfService(member_.router, af, text("tilfa", topology_.igp)).requests())
        requests.insert({each.pathKey.dst, each.constraint});
      EXPECT_EQ(requests, std::multiset(needed_[af].begin(), needed_[af].end())) << "R" << node_ << " " << af;
    }
  }

  void count(const Route& route, const Repair& repair) {
    const RepairPath& path = repair.path;
    const uint32_t x = nextHopLabel(route), y = route.labelAt(path.qNode());
    const bool steered = path.toP < path.toQ, global = steered && !firstSegment(route, path).isLocal;
    const auto isBesideFirstHop = [&](const Hop& hop) { return hop.to == path.hops[path.toP + 1].to; };
    met_["the next hop and Q expect the same label"] += x == y;
    met_["the next hop is the destination with PHP, Q is not"] += x == kImplicitNull && x != y && !route.adjacency;
    met_["Q is the destination with PHP, the next hop is not"] += y == kImplicitNull && x != y && path.toQ > 0;
    met_["the neighbour is P, Q and the destination with PHP"] += y == kImplicitNull && x != y && path.toQ == 0;
    met_["the neighbour is P and Q, but not the destination"] += path.toQ == 0 && path.hops.size() > 1 && x != y;
    met_["the neighbour is P, Q lies further on"] += path.toP == 0 && steered;
    met_["the first SID after P is global"] += path.toP > 0 && global && !route.algorithm;
    met_["a flexible algorithm has a global SID after P"] += path.toP > 0 && global && route.algorithm;
    met_["the first SID after P is local"] += path.toP > 0 && steered && !global;
    met_["a flexible algorithm crosses one of parallel links"] +=
        route.algorithm && steered && std::ranges::count_if(topology_.hopsFrom(path.pNode()), isBesideFirstHop) > 1;
    met_["a router fails"] += repair.mode == Mode::node;
    met_["only the link can be protected"] += repair.mode != route.protection;
    if (route.adjacency) ++met_[route.adjacency->from == node_ ? "an own adjacency" : "a remote adjacency"];
    met_["anycast"] += route.targets.size() > 1;
    met_["IPv6"] += route.af == AddressFamily::ipv6;
    met_["OSPF"] += topology_.igp == Mpls::Protocol::ospf;
  }

  using Request = std::pair<Cspf::Destination, Cspf::PathConstraint>;

  const Network& network_;
  const Node node_;
  Cases& met_;
  const Topology& topology_ = network_.topology;
  const Network::Member& member_ = network_[node_];
  const ShortestPaths paths_{topology_}, flexAlgoPaths_{topology_, Topology::kFlexAlgo};
  std::map<AddressFamily, std::set<Request>> needed_;
  std::set<Tunnel::TunnelTable::TunnelId> used_;
  size_t backups_ = 0;
  size_t unreachable_ = 0;  // prefixes; one that has lost its route may keep its tunnel
};

void defineFlexAlgo(Network& network, Node node) {
  network[node].igp.tables->flexAlgoConstraintIs(
      {{Mpls::SegmentRouting::kLevel2, Topology::kFlexAlgo, Topology::kInstance},
       {.topoId = topoIdOf(network.topology), .requestType = 1, .algo = Topology::kFlexAlgo}});
}

// What the CSPF service of a router has to write.
std::vector<Step> answers(const Network& network, Node node) {
  std::vector<Step> writes;
  for (const AddressFamily af : {AddressFamily::ipv4, AddressFamily::ipv6}) {
    const CspfService service(network[node].router, af, text("tilfa", network.topology.igp));
    const auto find = [&](const auto& request) { return findRepairPath(network.topology, node, af, request); };
    std::ranges::move(service.answers(find), back_inserter(writes));
  }
  return writes;
}

// Plays the operators and the CSPF service of a network.
class Scenario : Dice {
 public:
  explicit Scenario(std::mt19937& numbers) : Dice{numbers} {
    for (Node node = 0; node < network_.size(); ++node) {
      Network::Member& member = network_[node];
      member.hardware->nexthopGroupMplsLabelStackSizeIs(static_cast<uint8_t>(1 + below(4)));
      member.hardware->lfibOptimizationSupportedIs(oneIn(2));
      network_.topology.routers[node].inFlexAlgo = true;
      member.fecIds.changeInPlace = oneIn(2);
      defineFlexAlgo(network_, node);
      member.router.host.scheduler()->sliceIs(1 + below(20));
    }
    network_.start();
  }

  // Answers to the requests as they stand come only when the network has changed.
  void change() {
    std::vector<std::vector<Step>> late;
    for (Node node = 0; node < network_.size(); ++node)
      late.push_back(oneIn(2) ? answers(network_, node) : std::vector<Step>());
    for (int i = 0; i < 4; ++i) changeAtRandom(network_.topology, random, variety_);
    changeRouter(below(network_.size()));
    converge();
    for (Node node = 0; node < network_.size(); ++node) write(node, late[node]);
  }

  void converge() {
    // No route says that the path of a flexible algorithm ends here, so no router could take its own label off.
    for (auto& segment : network_.topology.prefixSegments)
      for (auto& [node, flags] : segment.originators) flags.explicitNull |= segment.key.algorithm != 0;
    network_.converge(random);
  }

  void settleAndCheck(Cases& met) {
    network_.runFor(0.3);
    for (Node node = 0; node < network_.size(); ++node) write(node, answers(network_, node));
    network_.runFor(66);  // by then, what a crash has left has gone
    for (Node node = 0; node < network_.size() && !testing::Test::HasFailure(); ++node) {
      Judge(network_, node, met).checkAll();
      for (const uint64_t id : std::exchange(namedAtCrash_[node], {}))
        EXPECT_FALSE(network_[node].tiLfaTunnels->entryHas({id}))
            << "R" << node << " has given an old tunnel's id away";
    }
    if (testing::Test::HasFailure()) ADD_FAILURE() << network_.topology;
  }

 private:
  void changeRouter(Node node) {
    Network::Member& member = network_[node];
    if (oneIn(3)) network_.topology.routers[node].fastReroute ^= true;
    if (oneIn(3)) member.router.config->reserveServiceLabelIs(!member.router.config->reserveServiceLabel());
    if (oneIn(3)) member.hardware->lfibOptimizationSupportedIs(!member.hardware->lfibOptimizationSupported());
    if (oneIn(6)) member.igp.disable();
    if (!oneIn(3)) return;
    member.router.crash();
    for (const auto& via : member.router.transit->mplsVia())
      namedAtCrash_[node].push_back(Zonet::DynamicTunnelIntfId::tunnelId(via.intf));
    member.router.start();
    if (oneIn(2)) return;
    // The table of tunnels is empty by now: only the routes still tell which numbers are taken.
    member.router.crash();
    member.router.start();
  }

  void write(Node node, std::vector<Step> writes) {
    std::ranges::shuffle(writes, random);
    const uint32_t pace = 1u << below(6);
    for (const Step& each : writes) {
      each();
      if (oneIn(pace)) network_[node].router.runNext();
      if (oneIn(8 * pace)) network_[node].router.runFor(0.06);
    }
  }

  const Variety variety_{.maxRouters = 9,
                         .igp = oneIn(5) ? Mpls::Protocol::ospf : Mpls::Protocol::isis,
                         .ipv6 = oneIn(3),
                         .flexAlgo = !oneIn(4),
                         .missingLabels = false,
                         .costlyTwins = true,
                         .protection = true};
  Network network_{randomTopology(random, variety_)};
  std::map<Node, std::vector<uint64_t>> namedAtCrash_;
};

TEST(TiLfaNetwork, EveryPacketArrivesWhenWhatIsProtectedFails) {
  Cases met;
  forEachSeed(12, [&](std::mt19937& random) {
    Scenario scenario(random);
    scenario.converge();
    scenario.settleAndCheck(met);
    for (int round = 0; round < 3 && !testing::Test::HasFailure(); ++round) {
      SCOPED_TRACE(text("round ", round));
      scenario.change();
      scenario.settleAndCheck(met);
    }
  });
  if (!usualSeeds()) return;
  for (const char* each : kCases) EXPECT_GT(met[each], 0u) << each;
}

// A ring R0-R1-R4-R3-R2. The repair of the link to R1 leads over R2 to R3, and by R3's global segment to R4. The
// flexible algorithm takes the link from R2 to R3; algorithm 0, which that segment follows, goes back round over R0 and
// R1.
TEST(TiLfaNetwork, AFlexibleAlgorithmDoesNotLeaveTheWayToPToAGlobalSegment) {
  Topology ring{.links = {{0, 1, 10, 10}, {0, 2, 10, 10}, {2, 3, 100, 10}, {3, 4, 10, 100}, {4, 1, 10, 10}}};
  for (uint32_t n = 0; n < 5; ++n) {
    ring.routers.push_back({.srgb = {100000 * (n + 1), 1000}, .fastReroute = n == 0});
    for (const uint8_t algo : {uint8_t{0}, Topology::kFlexAlgo})
      ring.prefixSegments.push_back({.key = {Topology::loopback(n, AddressFamily::ipv4), algo},
                                     .sid = {algo + n},
                                     .originators = {{n, {}}},
                                     .loopback = true,
                                     .protection = algo && n == 1 ? Mode::link : Mode::none});
  }
  ring.adjacencySegments.push_back({.hop = {3, 3, 4}, .key = {{534}}, .isLocal = false});
  std::mt19937 random(1);
  Network network(ring);
  network[0].hardware->nexthopGroupMplsLabelStackSizeIs(6);
  defineFlexAlgo(network, 0);
  network.start();
  network.converge(random);
  network.runFor(1);
  for (const Step& write : answers(network, 0)) write();
  network.runFor(6);
  Cases met;
  Judge(network, 0, met).checkAll();
  EXPECT_EQ(met["a flexible algorithm has a global SID after P"], 1u);
}

TEST(TiLfaNetwork, WhatACrashLeavesOfAnIgpThatStaysAwayGoesAfterAMinute) {
  std::mt19937 random(1);
  Network network(randomTopology(random, {.missingLabels = false, .protection = true}));
  Network::Member& member = network[0];
  const CspfService service(member.router);
  const auto clients = member.router.central<Kiv::Dir>("te/cspf/client");
  member.hardware->nexthopGroupMplsLabelStackSizeIs(6);
  member.router.start();
  network.converge(random);
  network.runFor(1);
  for (const Step& write : answers(network, 0)) write();
  network.runFor(1);

  member.router.crash();
  member.igp.disable();
  member.router.start();
  const auto left = [&] {
    return std::vector<bool>{clients->entityPtrHas("tilfaisis"), !service.requests().empty(),
                             member.igp.protectedSegments->protectedPfxSegments() > 0};
  };
  network.runFor(59);
  EXPECT_EQ(left(), std::vector(3, true));
  network.runFor(2);
  EXPECT_EQ(left(), std::vector(3, false));
}

}  // namespace
