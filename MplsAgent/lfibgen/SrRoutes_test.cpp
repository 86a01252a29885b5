/*
 * Runs the chain of state machines that turns segment routes, adjacencies and label bindings into
 * LFIB routes and tunnels, on one simulated scheduler. SrSource wires the chain in one of two
 * forms, and the parameterised fixtures repeat their tests over these forms. A test changes the
 * tables at the head of the chain, lets time pass and reads the LFIB and the tunnel tables at its
 * end. ProtectedRoutes adds a repair path to this. RandomSource changes the inputs at random and
 * works out the expected result from them by a second, simpler way.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "MplsAgent/fec/FecConfigCreationSm.h"
#include "MplsAgent/fec/FecConfigSm.h"
#include "MplsAgent/fec/FibFecIdInfoSm.h"
#include "MplsAgent/lfibgen/LfibGenFecIdInfoSm.h"
#include "MplsAgent/lfibgen/SrLfibWriter.h"
#include "platform/kiv/Machines.h"
#include "testbed/Seeds.h"
#include "testbed/TestLfibGen.h"
#include "testbed/random/Dice.h"

// From an IGP's routes and bindings to the LFIB and the tunnels, with the vias kept for each FEC or for each adjacency.
namespace MplsAgent {
namespace {

using Memtab::Fib::FecId;
using Fec = Mpls::FwdEqvClass;
using testing::ElementsAre, testing::Pair;

const Fec kFec("10.0.0.1/32");

struct SrSource : TestLfibGen {
  // sharedVias picks the label source and with it the chain. For isisSrV4Prefix the vias stay in
  // records, by adjacency, and LfibGenFecIdInfoSm reads them there. For ospfSrV4Prefix the
  // generator is the plain LfibGenSm, which reads them from the FecConfigs.
  SrSource(bool sharedVias, bool oneFibTable)
      : TestLfibGen(sharedVias ? Source::isisSrV4Prefix : Source::ospfSrV4Prefix),
        byAdjacency(sharedVias),
        oneTable(oneFibTable) {
    FibReader fib{.srStatus = sr};
    // The machines get just one of the two tables. adjacencies points to the same one, so that
    // waysOut() looks where they look.
    if (oneTable)
      adjacencies = fib.adjacencies.forwardingGenStatus = both;
    else
      adjacencies = fib.adjacencies.forwardingStatus = ipv4;
    config->forwardingGenStatusIs(fib.adjacencies.forwardingGenStatus);
    config->intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
    config->flexAlgoTunnelTableIs(Lumo::make<Tunnel::TunnelTable::FlexAlgoTunnelTable>());
    config->flexAlgoTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
    config->flexAlgoConfigIs(flexAlgos);
    config->pqStatusIs(repairs);
    config->dedupTiLfaTunnelTableIs(Lumo::make<TiLfa::DedupTunnelTable>(tiLfaTunnels));
    tunnels = fecTunnelsFactory(fecConfigMap->source(), *config, nullptr, scheduler);
    if (byAdjacency) {
      machines.run<FibFecIdInfoSm>(scheduler, fecConfigMap, fib, records);
      machines.run<FecConfigCreationSm>(config->localLabelBindingTable(), fecConfigMap, records, mpls, scheduler);
      generator = Kiv::machine<LfibGenFecIdInfoSm>(records, config, fecConfigMap, forwardingInfo, hardware, scheduler,
                                                   Lumo::make<SrLfibWriter>(lfib), tunnels, nullptr);
    } else {
      machines.run<FibSm>(scheduler, fecConfigMap, fib, records);
      machines.run<FecConfigSm>(config, fecConfigMap, mpls, scheduler);
      start();
    }
  }

  Mpls::LabelBindingTable& local() { return *config->localLabelBindingTable(); }
  Mpls::LabelBindingTableColl& peers() { return *config->peerLabelBindingTable(); }
  void adjacencyIs(FecId id, const std::vector<int>& hops, bool ucmp = false) {
    Memtab::Fib::Fec adjacency{.fecId = id, .ucmpEligible = ucmp};
    for (const int hop : hops) adjacency.via.push_back({via(hop).nextHop, via(hop).intf, {}, hop % 2 ? 2u : 0u});
    if (oneTable) both->fecIs(adjacency);
    if (!oneTable) ipv4->fecIs(adjacency);
  }
  // Label 100 leads over adjacency 7 to router 1, which takes 201.
  void reachableFecIs(const Fec& fec) {
    // A FEC with an algorithm gets a label of its own, such as 228 for algorithm 128, so that FECs
    // of one prefix do not contest label 100.
    local().bindingIs(fec)->mplsLsIs({100u + fec.algoId()});
    peerLabelIs(1, fec, {201});
    config->intfIpToId()->fibViaToIdIs(via(1), router(1));
    adjacencyIs({7}, {1});
    if (fec.algoId()) sr->srRouteForPfxAlgoIs({{fec.prefix(), fec.algoId()}, {7}});
    if (!fec.algoId()) sr->srRouteIs({fec.prefix(), {7}});
    scheduler->runFor(0.2);
  }
  // Lets the time pass before it reads. The text is empty when label 100 has no route.
  std::string route(Kiv::Seconds after = 0.2) {
    scheduler->runFor(after);
    return routes()[100];
  }

  const bool byAdjacency, oneTable;
  const Ptr<Memtab::SegmentRouting::Status> sr = Lumo::make<Memtab::SegmentRouting::Status>();
  const Ptr<Memtab::FibGen::ForwardingStatus> both = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  const Ptr<Memtab::Fib::ForwardingStatus> ipv4 = Lumo::make<Memtab::Fib::ForwardingStatus>();
  Ptr<const Memtab::Fib::AdjacencyTable> adjacencies;
  const Ptr<Mpls::RoutingInfo> mpls = Lumo::make<Mpls::RoutingInfo>();
  const Ptr<FlexAlgo::Config> flexAlgos = Lumo::make<FlexAlgo::Config>();
  const Ptr<TiLfa::PqStatus> repairs = Lumo::make<TiLfa::PqStatus>();
  const Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnels = Lumo::make<Tunnel::TunnelTable::TiLfaTunnelTable>();
  const Ptr<FecIdInfoTable> records = Lumo::make<FecIdInfoTable>();
  Kiv::Machines machines;
};

struct SrRoutes : SrSource, testing::TestWithParam<std::tuple<bool, bool>> {
  SrRoutes() : SrSource(std::get<0>(GetParam()), std::get<1>(GetParam())) {}
};
INSTANTIATE_TEST_SUITE_P(ByAdjacencyAndOneTable, SrRoutes, testing::Combine(testing::Bool(), testing::Bool()));

TEST_P(SrRoutes, WaitForALabelThatHasGoneOnlyWhereViasAreShared) {
  const std::string swap = "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 201";
  reachableFecIs(kFec);
  peers().bindingTable(router(1))->bindingDel(kFec);
  // With shared vias the route outlasts the peer's binding by 5 s: it is there after 4.9 s and
  // gone 0.2 s later. With vias of its own the FEC loses it at once. A filtered label or a deleted
  // segment route, further down, has no such delay in either form.
  EXPECT_EQ(route(4.9), byAdjacency ? swap : "");
  EXPECT_EQ(route(), "");
  peerLabelIs(1, kFec, {201});
  EXPECT_EQ(route(), swap);
  peers().bindingTable(router(1))->filteredFecIs(kFec, true);
  EXPECT_EQ(route(), "");
  peers().bindingTable(router(1))->filteredFecDel(kFec);
  EXPECT_EQ(route(), swap);
  sr->srRouteDel(kFec.prefix());
  EXPECT_EQ(route(), "");
}

using SharedVias = SrRoutes;
INSTANTIATE_TEST_SUITE_P(OneTable, SharedVias, testing::Combine(testing::Values(true), testing::Bool()));

TEST_P(SharedVias, RoutesOfOneAdjacencyShareAViaSetThatNeverChangesItsMeaning) {
  const Fec other("10.0.0.2/32");
  const auto viaSet = [&](uint32_t label) {
    scheduler->runFor(0.2);
    return lfib->lfibRoute({label}).viaSetKey;
  };
  reachableFecIs(kFec);
  peerLabelIs(1, kFec, {100});
  const auto listed = viaSet(100);
  // Input and peer label are both 100, so the route can now point to the adjacency instead of
  // listing its via, which takes another via set. The other FEC, with 101 on both sides, has the
  // same action on adjacency 7 and so joins that set.
  hardware->lfibOptimizationSupportedIs(true);
  const auto shared = viaSet(100);
  EXPECT_NE(shared, listed);
  local().bindingIs(other)->mplsLsIs({101});
  peerLabelIs(1, other, {101});
  sr->srRouteIs({other.prefix(), {7}});
  EXPECT_EQ(viaSet(101), shared);

  // Leaves kFec as the last route on the shared via set. Moving it to adjacency 8 must still give
  // a new key.
  local().bindingDel(other);
  adjacencyIs({8}, {1});
  sr->srRouteIs({kFec.prefix(), {8}});
  const auto moved = viaSet(100);
  EXPECT_NE(moved, shared);
  EXPECT_THAT(routes(), ElementsAre(Pair(100, "10.0.0.1/32: adjacency 8 forward")));
  hardware->lfibOptimizationSupportedIs(false);
  EXPECT_NE(viaSet(100), moved);
  // The route's present way is all that is left; the sets it used before have gone.
  EXPECT_EQ(lfib->viaSets() + lfib->extFecVias(), 1u);
}

TEST_P(SrRoutes, TunnelsHaveTheColourOfTheirAlgorithm) {
  using Colors = std::map<int, std::pair<uint32_t, bool>>;
  const auto colors = [&] {
    scheduler->runFor(0.2);
    Colors result;
    for (const auto& entry : config->flexAlgoTunnelTable()->entry())
      result[entry.tunnelId.extractFlexAlgoId()] = {entry.color, entry.colorDefined};
    return result;
  };
  flexAlgos->definitionIs(128)->colorIs(7);
  for (const uint8_t algorithm : {128, 129}) reachableFecIs(Fec::prefixAlgoFec(kFec.prefix(), algorithm));
  // Algorithm 128 has colour 7, not yet marked as defined, and 129 has no definition at all, which
  // gives colour 0.
  EXPECT_EQ(colors(), (Colors{{128, {7, false}}, {129, {0, false}}}));
  flexAlgos->definition(128)->colorDefinedIs(true);
  flexAlgos->definitionIs(129);
  EXPECT_EQ(colors(), (Colors{{128, {7, true}}, {129, {0, false}}}));
  flexAlgos->definition(129)->colorIs(9);
  flexAlgos->definitionDel(128);
  EXPECT_EQ(colors(), (Colors{{128, {0, false}}, {129, {9, false}}}));

  // One walk serves for all changes until it begins.
  flexAlgos->definitionIs(128)->colorIs(5);
  // With a walk for each of these changes the turns would run far beyond 20. The tunnels end up
  // with the last colour, 100.
  for (uint32_t color = 1; color <= 100; ++color) flexAlgos->definition(129)->colorIs(color);
  scheduler->sliceIs(1);
  int turns = 0;
  while (scheduler->runNext()) ++turns;
  EXPECT_LT(turns, 20);
  EXPECT_EQ(colors(), (Colors{{128, {5, false}}, {129, {100, false}}}));
}

// The repair path leaves over via 4, and ends at router 6, which takes 601.
class ProtectedRoutes : public SrRoutes {
 protected:
  // Repair path 11 carries label 405, and the Q node's own label for the FEC goes beneath it,
  // which gives 405/601. The index is written into the FecConfig by hand, so changeNum has to be
  // stepped here as well.
  ProtectedRoutes() {
    reachableFecIs(kFec);
    TiLfa::RepairVia repair{{11, 0}, via(4).nextHop, via(4).intf, {}, router(6)};
    EXPECT_TRUE(repair.labelStack.prepend(405));
    repairs->repairViaIs(repair);
    peerLabelIs(6, kFec, {601});
    fecConfigMap->fecConfig(kFec)->repairPathIdxIs(11);
    fecConfigMap->fecConfig(kFec)->changeNumInc(1);
    scheduler->runFor(0.2);
  }
  // What the label route does, with the labels of both ways out in place of its tunnel's name.
  std::string protectedRoute(Kiv::Seconds after = 0.2) {
    std::string text = route(after);
    EXPECT_LE(tiLfaTunnels->entrys(), 1u);
    for (const auto& entry : tiLfaTunnels->entry()) {
      const std::string ways = Testbed::text('(', entry.via.labelOperation.labelStack, " or ",
                                             entry.backupVia.labelOperation.labelStack, ')');
      const auto id = entry.tunnelId.value;
      const auto intf = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(id);
      // A route names its tunnel either by the interface or, when it points to an adjacency, by
      // the FecId made from the tunnel's id. Either is replaced by the labels, as in "(201 or
      // 405/601)".
      for (const auto& name : {intf.stringValue(), std::to_string(FecId::tunnelIdToFecId(id).value)})
        if (text.find(name) != text.npos) text.replace(text.find(name), name.size(), ways);
      const auto tunnel = *config->srTunnelTable()->entry().begin();
      EXPECT_EQ(tunnel.via[0].intf, intf);
      EXPECT_FALSE(tunnel.ucmp || lfib->lfibRoute({100}).ucmp);
    }
    // Cuts off the FEC. With no route the text is empty, find() gives npos, and npos + 1 is 0, so
    // the result is empty too.
    return text.substr(text.find(' ') + 1);
  }
};
INSTANTIATE_TEST_SUITE_P(ByAdjacency, ProtectedRoutes, testing::Combine(testing::Bool(), testing::Values(true)));

TEST_P(ProtectedRoutes, FollowTheLabelOfTheQNode) {
  const std::string plain = "10.0.1.1 Ethernet1 swap 201";
  adjacencyIs({7}, {1}, true);
  // The next hop takes 201 and the Q node 601. One label action cannot serve both, so the route
  // pops and the tunnel puts on 201 or 405/601. When both take 201, the route swaps to 201 itself
  // and the tunnel adds nothing on the FEC's own way and 405 on the repair path.
  EXPECT_EQ(protectedRoute(), "10.0.1.1 (201 or 405/601) pop 3");
  peerLabelIs(6, kFec, {201});
  EXPECT_EQ(protectedRoute(), "10.0.1.1 (3 or 405) swap 201");
  // Adds 602 beside 201. With two labels from the Q node the FEC does without its tunnel and goes
  // back to the adjacency's vias, and with them to their unequal sharing.
  peers().bindingTable(router(6))->binding(kFec)->mplsLsIs({602});
  EXPECT_EQ(protectedRoute(), plain);
  EXPECT_TRUE(lfib->lfibRoute({100}).ucmp);
  peerLabelIs(6, kFec, {601});
  EXPECT_NE(protectedRoute(), plain);
  peers().bindingTable(router(6))->bindingDel(kFec);
  EXPECT_EQ(protectedRoute(), plain);
  peerLabelIs(6, kFec, {601});
  EXPECT_NE(protectedRoute(), plain);
  peers().bindingTableDel(router(6));
  EXPECT_EQ(protectedRoute(), plain);
  EXPECT_EQ(tiLfaTunnels->entrys(), 0u);
}

TEST_P(ProtectedRoutes, PointToTheirTunnelOnlyWhereTheyWouldToTheAdjacency) {
  hardware->lfibOptimizationSupportedIs(true);
  EXPECT_EQ(protectedRoute(), "10.0.1.1 (201 or 405/601) pop 3");
  // The next hop now takes 100, the input label, so without a tunnel the route would point to the
  // adjacency. It points to the tunnel in the same way, and pops as long as the Q node wants 601.
  // Once both want 100, the label can stay on, and the action is forward.
  peerLabelIs(1, kFec, {100});
  EXPECT_EQ(protectedRoute(), "adjacency (100 or 405/601) pop");
  peerLabelIs(6, kFec, {100});
  EXPECT_EQ(protectedRoute(), "adjacency (3 or 405) forward");
}

TEST_P(ProtectedRoutes, StandFromTheChangeOfTheirRouteUntilItsReview) {
  const std::string before = protectedRoute();
  config->intfIpToId()->fibViaToIdIs(via(2), router(2));
  peerLabelIs(2, kFec, {202});
  adjacencyIs({8}, {1, 2});
  // While the route is deferred, the new adjacency, the lost Q node, the new local label and the
  // optimization must leave the LFIB as it is, even for 10 s. The review after the deferral then
  // takes them in together: label 110, both next hops and no tunnel.
  sr->srRouteIs({.prefix = kFec.prefix(), .fecId = {8}, .deferred = true});
  peers().bindingTableDel(router(6));
  local().binding(kFec)->mplsLsIs({110});
  local().binding(kFec)->mplsLsDel({100});
  hardware->lfibOptimizationSupportedIs(true);
  EXPECT_EQ(protectedRoute(10), before);

  sr->srRouteIs({kFec.prefix(), {8}});
  scheduler->runFor(0.2);
  EXPECT_THAT(routes(), ElementsAre(Pair(110, "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 201 10.0.1.2 Ethernet2 swap 202")));
  EXPECT_EQ(tiLfaTunnels->entrys(), 0u);
}

using ProtectedRoutesWithOwnVias = ProtectedRoutes;
INSTANTIATE_TEST_SUITE_P(OneTable, ProtectedRoutesWithOwnVias, testing::Values(std::tuple(false, true)));

TEST_P(ProtectedRoutesWithOwnVias, OutlastTheirNeighbourUntilTheFibChanges) {
  const std::string before = protectedRoute();
  config->intfIpToId()->fibViaToIdDel(via(1));
  EXPECT_EQ(protectedRoute(10), before);
  // The route keeps adjacency 7, but this change ends the protection from the lost neighbour. The
  // unknown router then has its usual 5 s, so after 6 s the route is gone.
  sr->srRouteIs({kFec.prefix(), {7}, {20}});
  EXPECT_EQ(route(6), "");
}

TEST_P(ProtectedRoutes, ForgetTheirNeighbourAlsoWhenTheirTunnelHasGoneFirst) {
  config->intfIpToId()->fibViaToIdDel(via(1));
  // Without the Q node's labels the tunnel goes, and the FEC is no longer a protected one when its
  // route changes.
  peers().bindingTableDel(router(6));
  scheduler->runFor(0.2);
  sr->srRouteIs({kFec.prefix(), {7}, {20}});
  EXPECT_EQ(route(6), "");
}

TEST_P(ProtectedRoutes, LetGoOfTheirTunnelWhenThePathEndsHereOrTheRouteOrTheGeneratorGoes) {
  sr->srRouteDel(kFec.prefix());
  EXPECT_EQ(route(), "");
  EXPECT_EQ(tiLfaTunnels->entrys(), 0u);
  sr->srRouteIs({.prefix = kFec.prefix(), .popAndLookup = true});
  EXPECT_EQ(route(), "10.0.0.1/32: lookup automatic");
  EXPECT_EQ(tiLfaTunnels->entrys(), 0u);
  sr->srRouteIs({kFec.prefix(), {7}});
  scheduler->runFor(0.2);
  EXPECT_EQ(tiLfaTunnels->entrys(), 1u);
  // Ends the generator with no successor, so the FecConfig has to give its tunnel back.
  generator = nullptr;
  EXPECT_EQ(tiLfaTunnels->entrys(), 0u);
}

// Five FECs with the labels 100 to 104 or 110 to 114, three adjacencies and four neighbours, changed at random and
// judged from the inputs alone.
struct RandomSource : SrSource, Testbed::Dice {
  // Bit 0 of kind chooses shared vias and bit 1 the single table, so a random number picks one of
  // the four forms.
  RandomSource(std::mt19937& numbers, uint32_t kind) : SrSource(kind & 1, kind & 2), Dice{numbers} {}

  static constexpr int kFecs = 5, kAdjacencies = 3, kHops = 4;
  static Fec fecOf(int n) { return Fec("10.0.0." + std::to_string(n) + "/32"); }

  // One or two next hops. The second may equal the first, which waysOut() counts once, as its map
  // is keyed by the hop.
  void changeAdjacency(int n) {
    std::vector<int> hops(1, 1 + below(kHops));
    if (below(2)) hops.push_back(1 + below(kHops));
    adjacencyIs({1u + n}, hops, below(2));
  }
  void change() {
    const int n = below(kFecs), hop = 1 + below(kHops);
    const Fec fec = fecOf(n);
    const auto peer = peers().bindingTable(router(hop));
    // Values that share an action make it more frequent: 4 of the 24 give a peer label, 3 a local
    // label and 3 a segment route, while most removals have one value. This keeps enough routes
    // alive to be judged.
    switch (below(24)) {
      case 0:
        return void(local().bindingDel(fec));
      case 1:
        return void(local().bindingIs(fec)->mplsLsDel({100u + n + 10 * below(2)}));
      case 2:
      case 3:
      case 4:
        // FEC 3 gets 103 or 113, or has both after two draws. No two FECs can claim one label,
        // since its owner would depend on who came first, which the inputs alone do not tell.
        return local().bindingIs(fec)->mplsLsIs({100u + n + 10 * below(2)});
      case 5:
        return local().filteredFecIs(fec, !below(4));
      case 6:
        return void(sr->srRouteDel(fec.prefix()));
      case 7:
      case 8:
      case 9:
        return sr->srRouteIs({.prefix = fec.prefix(),
                              .fecId = {1u + below(kAdjacencies)},
                              .metricPref = {10u + below(2)},
                              .popAndLookup = !below(8)});
      case 10:
        return changeAdjacency(below(kAdjacencies));
      case 11:
        return void(!below(3) && peers().bindingTableDel(router(hop)));
      case 12:
        return void(peer && peer->bindingDel(fec));
      case 13:
        return peer ? peer->filteredFecIs(fec, !below(3)) : void();
      case 14:
        return below(3) ? void(mpls->mplsRoutingDisabledIntfDel(via(hop).intf))
                        : mpls->mplsRoutingDisabledIntfIs(via(hop).intf);
      case 15:
        return void(config->intfIpToId()->fibViaToIdDel(via(hop)));
      case 16:
      case 17:
        return config->intfIpToId()->fibViaToIdIs(via(hop), router(1 + below(kHops)));
      case 18:
        return below(10) ? void() : config->intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
      case 19:
        return hardware->lfibOptimizationSupportedIs(below(2));
      default:
        // 3 makes the route pop, 100 + n equals one of the FEC's input labels and may leave the
        // packet unchanged, and 200 + hop always needs a swap.
        return peerLabelIs(hop, fec, {std::array{3u, 100u + n, 200u + hop}[below(3)]});
    }
  }

  // The outgoing label on each usable next hop of the FEC, and whether these are all where MPLS is on.
  std::pair<std::map<int, uint32_t>, bool> waysOut(const Fec& fec) {
    std::map<int, uint32_t> labels;
    bool complete = true;
    for (const auto& hop : adjacencies->fec(sr->srRoute(fec.prefix()).fecId).via) {
      // A next hop with MPLS switched off is passed over and does not count as missing. One
      // without a known router or a usable label does, and rules out a route to the adjacency.
      if (mpls->mplsRoutingDisabledIntfHas(hop.intf)) continue;
      const auto peer = peers().bindingTable(config->intfIpToId()->fibViaToId({hop.hop, hop.intf}));
      if (peer && peer->bindingHas(fec) && !peer->filteredFec(fec))
        labels[hop.hop.bytes()[3]] = peer->binding(fec)->mplsLs()[0].top().value();
      else
        complete = false;
    }
    return {labels, complete};
  }
  // Empty for no route.
  std::string expectedVias(const Fec& fec, uint32_t inLabel) {
    const auto srRoute = sr->srRoute(fec.prefix());
    if (srRoute.popAndLookup) return " lookup automatic";
    const auto [labels, complete] = waysOut(fec);
    std::string text;
    std::set<uint32_t> different;
    for (const auto& [hop, label] : labels) {
      const std::string n = std::to_string(hop);
      text += " 10.0.1." + n + " Ethernet" + n + (label == 3 ? " pop " : " swap ") + std::to_string(label);
      different.insert(label);
    }
    const bool pops = different == std::set{3u};
    // For input label 103, next hops that both take 103 give a forward on the adjacency, and two
    // that take 3 give a pop. A mix of 103 and 3 is listed via by via. Without any label the set
    // is empty and matches neither, so the text stays empty.
    if (complete && hardware->lfibOptimizationSupported() && (pops || different == std::set{inLabel}))
      return " adjacency " + std::to_string(srRoute.fecId.value) + (pops ? " pop" : " forward");
    if (!text.empty()) {
      // The config is given the forwardingGenStatus table alone, so unequal sharing is expected
      // only when the adjacencies are in that one.
      EXPECT_EQ(lfib->lfibRoute({inLabel}).ucmp, oneTable && adjacencies->fec(srRoute.fecId).ucmpEligible);
    }
    return text;
  }
  void judge() {
    std::map<uint32_t, std::string> expected;
    std::map<Fec, uint32_t> tunnelMetrics, published;
    for (const auto& binding : local().binding()) {
      const Fec& fec = binding.fec();
      if (local().filteredFec(fec)) continue;
      for (const auto& stack : binding.mplsLs())
        if (const auto vias = expectedVias(fec, stack.top().value()); !vias.empty())
          expected[stack.top().value()] = fec.stringValue() + ":" + vias;
      // A tunnel needs a labelled way out, so a FEC that is looked up here has none. Its metric is
      // that of the segment route.
      const auto srRoute = sr->srRoute(fec.prefix());
      if (!srRoute.popAndLookup && !waysOut(fec).first.empty()) tunnelMetrics[fec] = srRoute.metricPref.metric;
    }
    EXPECT_EQ(routes(), expected);
    for (const auto& entry : config->srTunnelTable()->entry()) published[entry.tep] = entry.metricPref.metric;
    EXPECT_EQ(published, tunnelMetrics);
    routesSeen += expected.size();

    uint32_t filed = 0;
    for (const FecIdInfo& record : records->fecIdInfo()) {
      // A record must not outlive its last route. Together with the sum below, this shows that
      // each FEC is filed once, under its present adjacency.
      EXPECT_GT(record.routes(), 0u);
      filed += record.routes();
      for (const Fec& fec : record.route())
        EXPECT_TRUE(records->fecId(fec) == record.fecId() && local().bindingHas(fec));
    }
    EXPECT_EQ(filed, records->fecIds());
  }

  size_t routesSeen = 0;
};

TEST(RandomSrRoutes, AreThoseThatTheInputsCallFor) {
  Testbed::forEachSeed(24, [](std::mt19937& random) {
    RandomSource source(random, random());
    for (int n = 0; n < source.kAdjacencies; ++n) source.changeAdjacency(n);
    for (int round = 0; round < 300 && !HasFailure(); ++round) {
      source.scheduler->sliceIs(1 + source.below(4));
      for (int changes = 1 + source.below(6); changes; --changes) {
        source.change();
        // Running a single turn now and then lets the next change fall into the middle of
        // unfinished work, and the varying slice moves the place where that happens.
        if (source.below(2)) source.scheduler->runNext();
        if (!source.below(4)) source.scheduler->runFor(0.1);
      }
      // Longer than the 5 s for which a route may outlast its inputs, so that judge() need not
      // know the history.
      source.scheduler->runFor(6);
      source.judge();
    }
    // Guards against a run that passes because there were hardly any routes to compare.
    EXPECT_TRUE(source.routesSeen > 100 || !Testbed::usualSeeds());
  });
}

}  // namespace
}  // namespace MplsAgent
