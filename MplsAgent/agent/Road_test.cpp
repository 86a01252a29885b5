/*
 * Drives the whole agent on a simulated clock and compares what it publishes with what the
 * testbed's protocols have said. The tests change tables of LDP, BGP or the resolver, let work run
 * by idle(), runNext() or runFor(), and then look at the transit LFIB, the LDP tunnels and the
 * questions to the resolver. What a lost neighbour or an earlier run has left stays for five
 * seconds, hence the pairs of 4.9 s and 0.1 s. RoadTest follows one label, LabelsBehindNeighbours
 * up to 400 for each of two protocols.
 */
#include <functional>
#include <random>

#include "platform/kiv/value/Text.h"
#include "testbed/Bgp.h"
#include "testbed/LfibProducer.h"
#include "testbed/TestAgent.h"

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;

// One LDP label on the whole road: what LDP, its peer and a resolver say, and what becomes of it in every table.
struct RoadTest : testing::Test, LdpLabel {
  // But for those that BGP reserves.
  static uint32_t viaSets(const Mpls::LfibStatus& lfib) {
    uint32_t count = 0;
    for (const auto& viaSet : lfib.viaSet()) count += viaSet.key().source != Source::bgpLu;
    return count;
  }
  // The LFIB holds the route, its via set and its via, and nothing else.
  void expectRoute(const Mpls::LfibStatus& lfib) const {
    // A failed ASSERT leaves only this helper; the calling test goes on unless it wraps the call
    // in ASSERT_NO_FATAL_FAILURE.
    ASSERT_EQ(lfib.lfibRoutes(), 1u);
    ASSERT_EQ(viaSets(lfib), 1u);
    ASSERT_EQ(lfib.mplsVias(), 1u);
    const auto route = lfib.lfibRoute({100});
    EXPECT_EQ(route.source, Source::ldp);
    EXPECT_EQ(route.fec, fec);
    EXPECT_EQ(route.metric, 1);
    const auto viaSet = lfib.viaSet(route.viaSetKey);
    ASSERT_EQ(viaSet.viaKeys(), 1u);
    const auto found = lfib.mplsVia(viaSet.viaKey()[0]);
    EXPECT_EQ(found.nextHop, via.nextHop);
    EXPECT_EQ(found.intf, via.intf);
    EXPECT_EQ(found.labelAction, Zonet::MplsLabelAction::swap);
    // Local label 100 comes in, and the peer's label 200 goes out.
    EXPECT_EQ(found.labelStack, Zonet::DynamicMplsLabelStack{200});
  }
  static void expectEmpty(const Mpls::LfibStatus& lfib) {
    EXPECT_EQ(lfib.lfibRoutes() + viaSets(lfib) + lfib.mplsVias(), 0u);
  }
  static const Mpls::LfibStatus& ldpLfib() { return *ctx().status->lfibColl(Source::ldp)->memtabLfib(); }
};

TEST_F(RoadTest, ALabelGetsToTheHardwareAndGoesAgain) {
  start();
  config->mplsRoutingIs(true);
  ldpSays();
  idle();
  // The agent asks for the next hop once LDP has spoken, but without an answer the label does not
  // even get into LDP's own LFIB.
  EXPECT_TRUE(resolver.questions->vrf(defaultVrf)->nexthopHas(address));
  expectEmpty(ldpLfib());
  resolverSays();
  idle();

  const auto fecConfig = root().lfibGenSourceColl()->lfibGen(Source::ldp)->fecConfigMap()->fecConfig(fec);
  ASSERT_TRUE(fecConfig);
  EXPECT_EQ(fecConfig->viaAllIntf(), FecConfig::Vias{via});
  EXPECT_EQ(fecConfig->via(), FecConfig::Vias{via});
  EXPECT_EQ(fecConfig->downstreamLsr(), FecConfig::Routers{peer});
  EXPECT_TRUE(fecConfig->mappedLsrHas(peer));
  EXPECT_TRUE(fecConfig->downstreamLsrMappingAvail());
  EXPECT_EQ(fecConfig->metricPref(), (Routing::MetricPref{10, 110}));
  expectRoute(ldpLfib());
  expectRoute(*transit);
  const auto tunnel = tunnels->entry({0x300000000001});
  EXPECT_EQ(tunnel.tep, fec.prefix());
  EXPECT_EQ(tunnel.tunnelPref, 55u);
  ASSERT_EQ(tunnel.via.size(), 1u);
  EXPECT_EQ(tunnel.via[0].labelOperation.labelStack, Zonet::DynamicMplsLabelStack{200});

  // Only the peer's label goes. The local one is still there, so the agent keeps its question, and
  // the route can return later without a new answer from the resolver.
  ldp.bindings->peerLbtLabelDel(peerLabel);
  idle();
  expectEmpty(ldpLfib());
  expectEmpty(*transit);
  EXPECT_EQ(tunnels->entrys(), 0u);
  EXPECT_TRUE(resolver.questions->vrf(defaultVrf)->nexthopHas(address));

  ldp.bindings->peerLbtLabelIs(peerLabel);
  idle();
  expectRoute(*transit);
  EXPECT_TRUE(tunnels->entryHas({0x300000000001}));

  // Its router may come back soon.
  const auto status = ldp.status->grStatus(defaultVrf);
  const auto neighbours = status->mappingTable();
  // An empty table replaces the mapping while the peer's label stays. The route then lasts 4.9 +
  // 0.1 = 5 s, unlike after the withdrawal above, where idle() was enough.
  status->mappingTableIs(Lumo::make<Ldp::LdpIdIntfIpMappingTable>());
  runFor(4.9);
  expectRoute(*transit);
  runFor(0.1);
  expectEmpty(*transit);
  status->mappingTableIs(neighbours);
  idle();
  expectRoute(*transit);

  // Without the local label the next hop is no longer needed, so this time the question goes too.
  ldp.bindings->localLbtLabelDel({fec, {100}});
  idle();
  expectEmpty(*transit);
  EXPECT_FALSE(resolver.questions->vrf(defaultVrf)->nexthopHas(address));
  ldp.status->grStatusDel(defaultVrf);
  EXPECT_EQ(resolver.questions->vrfs(), 0u);
}

TEST_F(RoadTest, TheHardwareForwardsWhileTheAgentIsAway) {
  config->mplsRoutingIs(true);
  ldpSays();
  resolverSays();
  start();
  idle();
  stop();
  expectRoute(*transit);

  start();
  runFor(5);
  const auto tunnel = tunnels->entry({0x300000000001});
  crash();
  expectRoute(*transit);
  EXPECT_EQ(tunnels->entry({0x300000000001}), tunnel);
  start();
  runFor(4.9);
  // Until the five seconds are over, only the label's presence is checked; that nothing else is
  // left beside it is asked for at the end.
  EXPECT_TRUE(transit->lfibRouteHas({100}));
  EXPECT_EQ(tunnels->entry({0x300000000001}), tunnel);
  runFor(0.1);
  expectRoute(*transit);

  host.switchover();
  for (int second = 0; second < 5; ++second) {
    // Looks up the via set by the route's present key, so a via set that goes before its route has
    // moved to another is noticed.
    EXPECT_TRUE(transit->viaSetHas(transit->lfibRoute({100}).viaSetKey));
    EXPECT_EQ(tunnels->entry({0x300000000001}), tunnel);
    runFor(1);
  }
  expectRoute(*transit);

  crash();
  // Withdrawn while no agent runs, so the new run has to find out by itself that no protocol wants
  // this route any more.
  ldp.bindings->peerLbtLabelDel(peerLabel);
  start();
  runFor(4.9);
  expectRoute(*transit);
  runFor(0.1);
  expectEmpty(*transit);
}

// Here it takes much longer than 5 s to merge RSVP's labels again, and to import LDP's, when the merge is often idle.
TEST_F(RoadTest, NothingLeavesTheHardwareUntilAllLabelsAreMergedAgain) {
  const Testbed::LfibProducer rsvp(*this, "rsvp", Source::rsvp);
  const auto viaSet = rsvp.viaSetIs(1, {});
  const auto startOver = [&](uint32_t routes) {
    host.scheduler()->sliceIs(1);
    start();
    const Kiv::Seconds since = now();
    while (runNext()) {
      // Looks after every single piece of work, so a gap that is filled again later still counts.
      // Each piece is made to last 0.05 s; 300 of them make up the 15 s asked for below.
      ASSERT_GE(transit->lfibRoutes(), routes);
      host.scheduler()->currentTimeIs(now() + 0.05);
    }
    // Makes sure of the premise: had the work been done within 5 s, the loop would say nothing
    // about a sweep that comes too early.
    EXPECT_GT(now(), since + 15);
    runFor(5);
    EXPECT_EQ(transit->lfibRoutes(), routes);
  };
  for (uint32_t label = 1; label <= 100; ++label) rsvp.routeIs(label, viaSet);
  config->mplsRoutingIs(true);
  start();
  idle();
  crash();
  rsvp.lfib->lfibRouteDelAll();
  // Labels 99 to 1 return, in reverse order, and 100 does not. So at least 99 routes must be there
  // all through the new run, and exactly 99 at its end.
  for (uint32_t label = 99; label > 0; --label) rsvp.routeIs(label, viaSet);
  startOver(99);

  rsvp.lfib->lfibRouteDelAll();
  ldpSays();
  resolverSays();
  bothSayMore(50);
  idle();
  crash();
  ldp.localLabelDel(fec, 100);
  startOver(49);
}

// A neighbour of LDP and one of BGP, and as many labels behind each of them.
struct LabelsBehindNeighbours : AgentHost {
  explicit LabelsBehindNeighbours(uint32_t count) : labels(count) {
    config->mplsRoutingIs(true);
    for (uint32_t n = 1; n <= labels; ++n) {
      // For n = 1, LDP's prefix has local label 1001, 2001 from ldpPeer and 3001 from the other
      // peer; BGP's has 5001, 6001 and 7001. The ranges stay apart up to n = 1000.
      ldp.localLabelIs(fec(10, n), 1000 + n);
      // All LDP prefixes are resolved to the same number 7, and all BGP prefixes to via set 41, so
      // one call of ldpLeadsTo() or bgpLeadsTo() moves them all.
      resolver.answerIs(fec(10, n).prefix().ipGenAddr(), 7);
      bgp.lu.localLabelIs(fec(20, n), 5000 + n);
      bgp.lu.viaSetOfIs(fec(20, n), 41);
      bgp.peerLabelIs(otherPeer, fec(20, n), 7000 + n);
      ldp.peerLabelIs(Testbed::Ldp::peer(3), fec(10, n), 3000 + n);
    }
    ldp.neighbourIs(otherHop, Testbed::Ldp::peer(3));
    ldpLeadsTo(nextHop);
    bgpLeadsTo(bgpPeer);
    ldp.runningIs(true);
    ldpAddressIs(true);
    ldpLabelsAre(true);
    bgpLabelsAre(true);
    start();
    runFor(6);
  }
  static Mpls::FwdEqvClass fec(uint32_t net, uint32_t n) {
    // n = 400 gives 400 / 250 = 1 and 400 % 250 = 150 as the last two octets. The nets 10 and 20
    // keep LDP's prefixes apart from BGP's.
    return Mpls::FwdEqvClass(Testbed::text(net, ".0.", n / 250, '.', n % 250, "/32"));
  }

  void ldpAddressIs(bool there) {
    there ? ldp.neighbourIs(nextHop, ldpPeer) : void(ldp.neighbours->intfIpToLdpIdDel(nextHop));
  }
  void ldpLabelsAre(bool there) {
    for (uint32_t n = 1; n <= labels; ++n)
      there ? ldp.peerLabelIs(ldpPeer, fec(10, n), 2000 + n) : ldp.peerLabelDel(ldpPeer, fec(10, n), 2000 + n);
  }
  void bgpLabelsAre(bool there) {
    for (uint32_t n = 1; n <= labels; ++n) {
      const CommonLibMemtab::PeerLbtLabelKey label{Mpls::RouterId::fromAddress(bgpPeer), fec(20, n), {6000 + n}};
      there ? bgp.luPeerBindings->peerLbtLabelIs(label) : void(bgp.luPeerBindings->peerLbtLabelDel(label));
    }
  }
  void ldpLeadsTo(const Zonet::IpGenAddr& hop) { resolver.wayIs(7, hop, Zonet::IntfId("Ethernet1")); }
  void bgpLeadsTo(const Zonet::IpGenAddr& peer) {
    bgp.lu.viaSetIs(41, {{.nextHop = peer, .intf = Zonet::IntfId("Ethernet3")}});
  }
  // Lets time pass. Returns the fewest labels that the hardware had meanwhile.
  uint32_t fewestLabelsFor(Kiv::Seconds time) {
    uint32_t fewest = transit->lfibRoutes();
    const Kiv::Seconds end = now() + time;
    // Goes from one due piece of work to the next and counts after each, so even a loss that is
    // soon made good shows in the result.
    while (host.scheduler()->nextDue() <= end) {
      host.scheduler()->currentTimeIs(host.scheduler()->nextDue());
      runNext();
      fewest = std::min(fewest, transit->lfibRoutes());
    }
    host.scheduler()->currentTimeIs(end);
    return fewest;
  }

  const uint32_t labels;
  const Testbed::Bgp bgp{*this};
  const Testbed::Resolver resolver{*this};
  const Mpls::RouterId ldpPeer = Testbed::Ldp::peer(2);
  const Zonet::IpGenAddr nextHop{"10.0.1.2"}, otherHop{"10.0.1.3"}, bgpPeer{"203.0.113.9"}, otherPeer{"203.0.113.10"};
};

TEST(LostNeighbour, ItsLabelsStayForFiveSecondsHoweverManyTheyAre) {
  using World = LabelsBehindNeighbours;
  struct Case {
    const char* what;
    std::function<void(World&, bool)> neighbourIs;
  };
  const Case cases[] = {
      {"LDP, labels first", [](World& w, bool there) { w.ldpLabelsAre(there), w.ldpAddressIs(there); }},
      {"LDP, address first", [](World& w, bool there) { w.ldpAddressIs(there), w.ldpLabelsAre(there); }},
      {"BGP", [](World& w, bool there) { w.bgpLabelsAre(there); }},
  };
  for (const uint32_t labels : {1, 40, 400})
    for (const auto& [what, neighbourIs] : cases) {
      SCOPED_TRACE(Testbed::text(what, ", ", labels));
      World world(labels);
      ASSERT_EQ(world.transit->lfibRoutes(), 2 * labels);
      neighbourIs(world, false);
      EXPECT_EQ(world.fewestLabelsFor(0.5), 2 * labels);
      neighbourIs(world, true);
      EXPECT_EQ(world.fewestLabelsFor(6), 2 * labels);
      // The second loss comes 6.5 s after the first, so a wait still counted from the first would
      // be over at once. After 4.9 + 0.2 s only the other protocol's routes are left.
      neighbourIs(world, false);
      EXPECT_EQ(world.fewestLabelsFor(4.9), 2 * labels);
      world.runFor(0.2);
      EXPECT_EQ(world.transit->lfibRoutes(), labels);
    }
}

// The former neighbour stays, so its own labels would go at once.
TEST(LostNeighbour, MayWithdrawItsLabelsWhenTheyHaveAnotherWay) {
  for (const uint32_t labels : {1, 40, 400}) {
    SCOPED_TRACE(labels);
    LabelsBehindNeighbours world(labels);
    world.bgp.peerLabelIs(world.bgpPeer, world.fec(30, 1), 100);
    // The way moves first, and the labels go after it. The other neighbours have labels for the
    // same prefixes, so no route is lost, not even after the five seconds.
    world.bgpLeadsTo(world.otherPeer);
    world.bgpLabelsAre(false);
    world.ldpLeadsTo(world.otherHop);
    world.ldpLabelsAre(false);
    EXPECT_EQ(world.fewestLabelsFor(10), 2 * labels);

    world.bgpLabelsAre(true);
    world.bgpLeadsTo(world.bgpPeer);
    world.idle();
    // Now the way still leads to bgpPeer. That peer has kept its label for fec(30, 1), so it does
    // not count as lost, and idle() is enough to remove BGP's routes.
    world.bgpLabelsAre(false);
    world.idle();
    EXPECT_EQ(world.transit->lfibRoutes(), labels);
  }
}

TEST(LostNeighbour, MayTakeBackItsLabelsBeforeTheyGetAnotherWay) {
  for (const uint32_t labels : {1, 40, 400}) {
    SCOPED_TRACE(labels);
    LabelsBehindNeighbours world(labels);
    world.bgpLabelsAre(false);
    world.bgpLeadsTo(world.otherPeer);
    EXPECT_EQ(world.fewestLabelsFor(10), 2 * labels);
  }
}

TEST_F(RoadTest, TheLfibOfEachOtherAgentCountsAsItsSource) {
  config->mplsRoutingIs(true);
  central<SrTePolicy::Status>("te/segmentrouting/srtepolicy/status")->enabledIs(true);
  start();
  for (uint32_t label = 100; const auto& [agent, source] : Testbed::kLfibProducers) {
    const Testbed::LfibProducer producer(*this, agent, source);
    producer.routeIs(++label, producer.viaSetIs(1, {}));
    idle();
    EXPECT_EQ(transit->lfibRoute({label}).source, source) << agent;
  }
}

// Calls back on whatever the agent says about labels.
struct Listener final : Kiv::StateMachine {
  Listener(const AgentHost& agent, const std::function<void()>& hear) {
    // Here [=] copies the function behind the reference, so the callbacks do not depend on the
    // argument's lifetime.
    watch<Mpls::LfibStatus::lfibRouteAttr>(agent.transit, [=](auto&) { hear(); });
    watch<Tunnel::TunnelTable::LdpTunnelTable::entryAttr>(agent.tunnels, [=](auto&) { hear(); });
    watch<Routing::NexthopConfig::vrfAttr>(agent.resolver.questions, [=](auto&) { hear(); });
    watch<Mpls::DownstreamMappingSourceColl::dsMappingSourceAttr>(agent.mappings, [=](auto&) { hear(); });
  }
  void handleInitialized() override {}
};

TEST_F(RoadTest, NothingIsLeftOfALabelWhenItsProtocolGoesAndAllIsThereWhenItIsBack) {
  ldpSays();
  resolverSays();
  start();
  const auto neighbours = ldp.status->grStatus(defaultVrf)->mappingTable();
  std::mt19937 random(1);
  const auto change = [&] {
    if (random() % 2)
      config->mplsRoutingIs(!config->mplsRouting());
    else if (!ldp.status->grStatusDel(defaultVrf))
      ldp.status->grStatusIs(defaultVrf)->mappingTableIs(neighbours);
  };
  uint32_t changesMeanwhile = 0;  // while the agent is in the midst of something
  const auto listener = Kiv::machine<Listener>(*this, [&] {
    // Counts down before the change, because the change can make the agent speak and so lead here
    // again. One step brings at most three such changes.
    if (changesMeanwhile) --changesMeanwhile, change();
  });
  for (int step = 0; step < 2000; ++step) {
    SCOPED_TRACE(step);
    changesMeanwhile = random() % 4;
    switch (random() % 8) {
      case 0:
        restart();
        break;
      case 1:
        crash(), start();
        break;
      case 2:
      case 3:
        change();
        break;
      case 4:
        runNext();
        break;
      default:
        idle();
    }
    // From here on nothing may change: runFor() below lets the agent speak, and a change by the
    // listener would make `on` out of date.
    changesMeanwhile = 0;
    const bool on = config->mplsRouting() && ldp.status->grStatuss();
    ASSERT_EQ(resolver.questions->vrfs(), on);
    // The question to the resolver must fit at once, but a tunnel may still be on its way when
    // both conditions hold.
    ASSERT_TRUE(on || !tunnels->entrys());
    if (random() % 4) continue;
    runFor(5);
    ASSERT_EQ(tunnels->entrys(), on);
    ASSERT_EQ(mappings->dsMappingSources(), on);
    ASSERT_NO_FATAL_FAILURE(on ? expectRoute(*transit) : expectEmpty(*transit));
  }
}

}  // namespace
}  // namespace MplsAgent
