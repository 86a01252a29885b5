#include <gtest/gtest.h>

#include <algorithm>

#include "testbed/Seeds.h"
#include "testbed/network/RandomTopology.h"
#include "testbed/network/RepairJudge.h"
#include "testbed/random/Dice.h"

// Networks of agents with fast reroute, judged by what becomes of packets when a link or a router fails and nobody is
// told. Which routes must have a backup, and over which link, follows from the topology alone.
namespace {
using namespace Testbed;
using Zonet::AddressFamily;
using Cases = RepairJudge::Cases;
using Mode = Mpls::SegmentRouting::FrrProtectionMode;

// What the seeds must meet between them.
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
      defineFlexAlgo(member, network_.topology);
      member.router.host.scheduler()->sliceIs(1 + below(20));
    }
    network_.start();
  }

  // Answers to the requests as they stand come only when the network has changed.
  void change() {
    std::vector<std::vector<Step>> late;
    for (Node node = 0; node < network_.size(); ++node)
      late.push_back(oneIn(2) ? answers(network_[node], network_.topology, node) : std::vector<Step>());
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
    for (Node node = 0; node < network_.size(); ++node) write(node, answers(network_[node], network_.topology, node));
    network_.runFor(66);  // by then, what a crash has left has gone
    for (Node node = 0; node < network_.size() && !testing::Test::HasFailure(); ++node) {
      RepairJudge(network_, node, met).checkAll();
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
  defineFlexAlgo(network[0], ring);
  network.start();
  network.converge(random);
  network.runFor(1);
  for (const Step& write : answers(network[0], network.topology, 0)) write();
  network.runFor(6);
  Cases met;
  RepairJudge(network, 0, met).checkAll();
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
  for (const Step& write : answers(network[0], network.topology, 0)) write();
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
