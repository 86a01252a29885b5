// What the randomised test doesn't reach: limits, rare inputs, and what happens on the way to a state of rest.
#include <gmock/gmock.h>

#include "MplsAgent/staticconfig/LfibMulticastStaticConfigSmManager.h"
#include "MplsAgent/staticconfig/MplsConfigSmManager.h"
#include "MplsAgent/staticconfig/StaticTunnelSm.h"
#include "platform/kiv/Machines.h"
#include "platform/kiv/value/Text.h"
#include "platform/mpls/config/RouteConfigMergerSm.h"
#include "testbed/FibResolver.h"
#include "testbed/Links.h"
#include "testbed/Observer.h"
#include "testbed/Published.h"
#include "testbed/StaticConfig.h"

namespace MplsAgent {
namespace {

using Testbed::describe;
using Testbed::StaticConfig;
using Testbed::text;
using Tunnel::TunnelTable::StaticTunnelTable;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

// Notes each change of a table as "+key", "~key" or "-key".
template <class Table>
struct Changes final : Kiv::StateMachine {
  explicit Changes(const auto& entity) {
    // The callback gets the value from before the change and reads the table again for the present
    // one. No value before means added, none now means deleted, and both mean changed.
    watch<Table>(entity, [this, entity](const typename Table::Key& key, const auto* before) {
      seen.push_back(text(!before ? '+' : Table::read(*entity, key) ? '~' : '-', key));
    });
  }
  void handleInitialized() override {}
  std::vector<std::string> seen;
};
using RouteChanges = Changes<Mpls::LfibStatus::lfibRouteAttr>;

// The machines alone, on the tables of a router whose agent doesn't run.
struct StaticConfigTest : testing::Test, Testbed::Router {
  StaticConfigTest() {
    config->mplsRoutingIs(true);
    resolver.servesIs(true);
    host.scheduler()->sliceIs(1);
  }
  // With ready false, the machine starts on a configuration that it must not use yet. The time at
  // the end lets a test look at the LFIB as soon as this returns.
  void startRoutes(bool ready = true) {
    machines.run<Mpls::RouteConfigMergerSm>(routes, statics.controllers, statics.cli, host.scheduler());
    routes->readyIs(ready);
    machines.run<MplsConfigSmManager>(
        StaticRouteInputs{config, routes, links.groups, links.bgpVrfs, {fib}, Lumo::make<Routing::Hardware::Status>()},
        resolver.questions, resolver.answers, lfib, host.scheduler());
    runFor(1);
  }
  void startTunnels() { machines.run<StaticTunnelSm>(statics.tunnels, tunnels, links.ip, links.ip6, host.scheduler()); }
  void routeIs(uint32_t label, uint8_t metric, const Mpls::Via& via) {
    statics.routeIs(statics.cli, statics.rkm(label, metric), {via});
  }
  // Null0 is usable without an interface status, so a tunnel with the default interface needs
  // nothing else to be published.
  void tunnelIs(const std::string& name, IntfId intf = IntfId("Null0"), const char* endPoint = "10.0.0.1/32") {
    statics.tunnels->entryIs({name, IpGenPrefix(endPoint), {statics.push(800, hop, intf)}});
  }
  std::string vias(uint32_t label) const { return describe(*lfib, lfib->lfibRoute({label}).viaSetKey); }

  const IpGenAddr hop{"192.0.2.9"};
  const IntfId ethernet1{"Ethernet1"};
  // A via with its own interface needs no answer from the resolver, so tests use it where no next
  // hop should be asked for.
  const Mpls::Via direct{.nextHop = hop, .intf = ethernet1};
  const StaticConfig statics{*this};
  const Testbed::FibResolver resolver{*this};
  const Testbed::Links links{*this};
  const Ptr<Memtab::FibGen::ForwardingStatus> fib = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  const Ptr<Mpls::RouteConfig> routes = Lumo::make<Mpls::RouteConfig>("routes");
  const Ptr<Mpls::LfibStatus> lfib = Lumo::make<Mpls::LfibStatus>();
  const Ptr<StaticTunnelTable> tunnels = Lumo::make<StaticTunnelTable>();
  // Declared last and so destroyed first, while the tables above still exist.
  Kiv::Machines machines;
};

TEST_F(StaticConfigTest, AViaSendsItsTopLabelAndKeepsItsOtherAttributes) {
  Mpls::Via via = statics.swap(7, direct);
  via.labelStack = {200, 300};
  via.payloadType = Mpls::PayloadType::ipv6_;
  via.weight = 3;
  routeIs(100, 1, via);
  routeIs(101, 1, statics.pop(direct));
  startRoutes();
  const auto viaOf = [&](uint32_t label) {
    return lfib->mplsVia(lfib->viaSet(lfib->lfibRoute({label}).viaSetKey).viaKey()[0]);
  };
  EXPECT_EQ(vias(100), "swap 300 to 192.0.2.9 on Ethernet1 weight 3");
  EXPECT_EQ(viaOf(100).payloadType, Mpls::PayloadType::ipv6_);
  EXPECT_TRUE(viaOf(101).labelStack.empty());
}

TEST_F(StaticConfigTest, BadViasAreLeftOutAndTheOthersWork) {
  Mpls::Via swapToNothing = direct;
  swapToNothing.labelAction = Zonet::MplsLabelAction::swap;
  // In turn: a swap without a label, a swap to a label that can't go on the wire, a pop with
  // neither next hop nor interface, and a pop that tracks a BGP peer nobody knows. Only the swap
  // to 200 is left.
  statics.routeIs(statics.cli, statics.rkm(100, 1),
                  {swapToNothing, statics.swap(Zonet::MplsLabel::luWithdraw, direct), statics.pop({}),
                   statics.pop({.intf = ethernet1, .trackBgpPeer = true}), statics.swap(200, direct)});
  startRoutes();
  EXPECT_EQ(vias(100), "swap 200 to 192.0.2.9 on Ethernet1");
  EXPECT_EQ(resolver.asked()->nexthops(), 0u);
}

TEST_F(StaticConfigTest, OfTooManyViasThoseWithTheLowestNextHopsCount) {
  Memtab::Fib::Fec fec{{1}};
  for (uint32_t i = 0; i < 600; ++i)
    fec.via.push_back({IpGenAddr(text("10.0.", i / 256, '.', i % 256)), IntfId(i < 599 ? "Ethernet2" : "Ethernet1")});
  fib->fecIs(fec);
  resolver.answerIs(hop, IpGenPrefix(hop), 1);
  routeIs(100, 1, statics.pop({.nextHop = hop}));
  startRoutes();
  EXPECT_EQ(lfib->mplsVias(), 599u);
  EXPECT_THAT(vias(100), Not(testing::HasSubstr("Ethernet1")));
}

TEST_F(StaticConfigTest, WhatChangedWhileTheConfigurationWasNotReadyIsCaughtUpWith) {
  fib->fecIs({{1}, {{hop, ethernet1}}});
  resolver.answerIs(hop, IpGenPrefix(hop), 1);
  routeIs(100, 10, statics.swap(210, {.nextHop = hop}));
  routeIs(100, 20, statics.swap(220, direct));
  startRoutes(false);
  EXPECT_EQ(lfib->lfibRoutes(), 0u);
  routes->readyIs(true);
  runFor(1);
  routes->readyIs(false);
  statics.cli->routeDel(statics.rkm(100, 10));
  runFor(1);
  // The route deleted meanwhile stays published: until the configuration is ready again, what is
  // missing from it doesn't count as deleted.
  EXPECT_EQ(vias(100), "swap 210 to 192.0.2.9 on Ethernet1");
  routes->readyIs(true);
  runFor(1);
  EXPECT_EQ(vias(100), "swap 220 to 192.0.2.9 on Ethernet1");
  EXPECT_EQ(resolver.asked()->nexthops(), 0u);
}

// The worse metric is met first, and the clock runs on between the slices.
TEST_F(StaticConfigTest, AMachineThatStartsDuringAFlushLeavesGoodRoutesAlone) {
  routeIs(100, 90, statics.swap(290, direct));
  for (uint32_t label = 101; label < 110; ++label) routeIs(label, 1, statics.pop(direct));
  routeIs(100, 30, statics.swap(230, direct));
  startRoutes();
  const auto changes = Kiv::machine<RouteChanges>(lfib);
  // No turn runs between off and on, so the next machine starts on an LFIB that still has all
  // routes, and finds 105 gone from the configuration.
  resolver.servesIs(false);
  statics.cli->routeDel(statics.rkm(105, 1));
  resolver.servesIs(true);
  for (int turn = 0; turn < 200; ++turn) {
    runNext();
    host.scheduler()->currentTimeIs(now() + 0.02);
  }
  // Metric 90 must not show even for a moment: a step to 290 and back to 230 would be noted as
  // "~100".
  EXPECT_THAT(changes->seen, testing::ElementsAre("-105"));
}

// All old routes are reviewed before the first new one, and the clock runs on between the slices.
TEST_F(StaticConfigTest, LabelsStayWhileTheirRoutesGetAnotherMetric) {
  for (uint32_t label = 100; label < 110; ++label) routeIs(label, 10, statics.pop(direct));
  startRoutes();
  const auto changes = Kiv::machine<RouteChanges>(lfib);
  // Label 100 keeps its route, 101 loses its only one, and 102 to 109 go from metric 10 to 20.
  // Deleting all before adding leaves a gap in the configuration that must not reach the LFIB.
  for (uint32_t label = 101; label < 110; ++label) statics.cli->routeDel(statics.rkm(label, 10));
  for (uint32_t label = 102; label < 110; ++label) routeIs(label, 20, statics.pop(direct));
  for (int turn = 0; turn < 200; ++turn) {
    runNext();
    host.scheduler()->currentTimeIs(now() + 0.02);
  }
  std::erase_if(changes->seen, [](const std::string& change) { return change[0] == '~'; });
  EXPECT_THAT(changes->seen, testing::ElementsAre("-101"));
  EXPECT_EQ(lfib->lfibRoute({109}).metric, 20);

  // A label without a route goes, though others change without end.
  statics.cli->routeDel(statics.rkm(102, 20));
  // Each turn adds a label, from 1000 to 1099, so there is new work at every step, and the machine
  // must still get to the deletion of 102.
  for (uint32_t turn = 0; turn < 100; ++turn) {
    routeIs(1000 + turn, 1, statics.pop(direct));
    runNext();
    host.scheduler()->currentTimeIs(now() + 0.02);
  }
  EXPECT_FALSE(lfib->lfibRouteHas({102}));
}

TEST_F(StaticConfigTest, TheOnlyRouteGoesOverToAnotherInputWithoutAGap) {
  routeIs(100, 1, statics.swap(200, direct));
  // Both inputs have the same label and metric. In that case the route of cli wins over that of a
  // controller.
  statics.routeIs(statics.controller("te"), statics.rkm(100, 1), {statics.swap(300, direct)});
  startRoutes();
  const auto changes = Kiv::machine<RouteChanges>(lfib);
  const auto requests = resolver.asked();
  statics.cli->routeDelAll();
  runFor(1);
  EXPECT_EQ(vias(100), "swap 300 to 192.0.2.9 on Ethernet1");
  EXPECT_THAT(changes->seen, testing::IsEmpty());  // its via set is rewritten
  // Compares the objects, not their contents: the questions must not be given up and asked anew
  // when cli becomes empty.
  EXPECT_EQ(resolver.asked(), requests);
}

TEST_F(StaticConfigTest, TheResolverAnswersForOneNextHopInsideTheRequestForAnother) {
  const IpGenAddr later("192.0.2.10");
  fib->fecIs({{1}, {{IpGenAddr("10.0.0.2"), ethernet1}}});
  // The reader below needs the questions to exist, which they do only while some route is
  // configured. This one asks for no next hop itself.
  routeIs(101, 1, statics.pop(direct));
  startRoutes();
  // The question for the first next hop sets this off, so the answer for the second comes while
  // the machine is still in the midst of its request.
  const auto reader = Testbed::onChange<Routing::NexthopVrfConfig::nexthopAttr>(
      resolver.asked(), [&] { resolver.answerIs(later, IpGenPrefix(later), 1); });
  statics.routeIs(statics.cli, statics.rkm(100, 1), {statics.pop({.nextHop = hop}), statics.pop({.nextHop = later})});
  runFor(1);
  EXPECT_EQ(vias(100), "pop to 10.0.0.2 on Ethernet1");
}

TEST_F(StaticConfigTest, AMulticastRouteChangesInsideItsRequest) {
  const IpGenAddr later("192.0.2.10");
  statics.multicastRouteIs(600, {{hop, 601}});
  machines.run<LfibMulticastStaticConfigSmManager>(
      StaticMulticastInputs{statics.multicast, Lumo::make<Mpls::LfibCorestoreStatus>("decapsulation"), {fib}},
      resolver.questions, resolver.answers, lfib, host.scheduler());
  // Runs while the machine asks for the first next hop, and takes that one out of the route. Later
  // calls set what is there already, so this comes to an end.
  const auto reader = Testbed::onChange<Routing::NexthopVrfConfig::nexthopAttr>(resolver.asked(), [&] {
    statics.multicastRouteIs(600, {{later, 601}});
  });
  runFor(1);
  EXPECT_TRUE(resolver.asked()->nexthopHas(later));
  EXPECT_FALSE(resolver.asked()->nexthopHas(hop));
}

TEST_F(StaticConfigTest, ABudNodeForwardsAndDecapsulatesAndOutlivesItsResolver) {
  const auto decapsulation = Lumo::make<Mpls::LfibCorestoreStatus>("decapsulation");
  decapsulation->multicastIpLookupViaSetIs({600, {{0, {0, IntfId("Pmsi1"), Mpls::PayloadType::ipv6_}}}});
  statics.multicastRouteIs(600, {{hop, 601}});
  machines.run<LfibMulticastStaticConfigSmManager>(StaticMulticastInputs{statics.multicast, decapsulation, {fib}},
                                                   resolver.questions, resolver.answers, lfib, host.scheduler());
  runFor(1);
  EXPECT_EQ(vias(600), "a copy each: multicast IPv6 lookup as from Pmsi1");
  fib->fecIs({{1}, {{IpGenAddr("10.0.0.2"), ethernet1}}});
  resolver.answerIs(hop, IpGenPrefix(hop), 1);
  runFor(1);
  EXPECT_EQ(vias(600), "a copy each: multicast IPv6 lookup as from Pmsi1; swap 601 to 192.0.2.9 on Ethernet1");

  const auto changes = Kiv::machine<RouteChanges>(lfib);
  resolver.servesIs(false);
  runFor(1);
  resolver.answerIs(hop, IpGenPrefix(hop), 1);
  runFor(1);
  EXPECT_THAT(changes->seen, testing::IsEmpty());
  // Shows that the machine still works: the lookup goes, and the copy to the next hop stays.
  decapsulation->multicastIpLookupViaSetDel(600);
  runFor(1);
  EXPECT_EQ(vias(600), "a copy each: swap 601 to 192.0.2.9 on Ethernet1");
}

TEST_F(StaticConfigTest, TunnelIdsCountOnAndKeepTheirFamily) {
  startTunnels();
  const auto changes = Kiv::machine<Changes<StaticTunnelTable::entryAttr>>(tunnels);
  // Its interface doesn't route, so it isn't published, but it uses up number 1. The next tunnel
  // gets 2, and its IPv6 end point makes that 0x580000000002 instead of 0x500000000002.
  tunnelIs("down", ethernet1);
  tunnelIs("group", Zonet::FecIdIntfId::nexthopGroupIdToIntfId(4), "2001:db8::1/128");
  tunnelIs("nested", Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(9));
  // The end point is now IPv4, but the id given for IPv6 stays, so this is a change and not a new
  // entry.
  tunnelIs("group");
  statics.tunnels->entryDel("nested");
  // The deletion has given up number 3, which isn't used again within a run: the same name now
  // gets 4.
  tunnelIs("nested");
  EXPECT_THAT(changes->seen, testing::ElementsAre("+0x580000000002", "+0x500000000003", "~0x580000000002",
                                                  "-0x500000000003", "+0x500000000004"));
}

TEST_F(StaticConfigTest, AStartKeepsTheTunnelsWhoseIdsGoToThemAgain) {
  // Longer than a published name can be. If a start compared the whole name with the table, it
  // would delete this entry and add it again.
  const std::string longName(200, 'x');
  for (const std::string& name : {longName, std::string("gone"), std::string("moved")}) tunnelIs(name);
  startTunnels();
  machines.end();
  // In the second run "moved" gets number 2, which "gone" had. So the entries 2 and 3 both go
  // before the new 2 comes.
  statics.tunnels->entryDel("gone");
  const auto changes = Kiv::machine<Changes<StaticTunnelTable::entryAttr>>(tunnels);
  startTunnels();
  EXPECT_THAT(changes->seen, testing::ElementsAre("-0x500000000002", "-0x500000000003", "+0x500000000002"));
  EXPECT_EQ(tunnels->entry({0x500000000001}).name, longName.substr(0, 128));
}

TEST_F(StaticConfigTest, AFewTunnelsFollowTheirInterfaceAtOnceAndManyInSlices) {
  tunnelIs("first", ethernet1);
  startTunnels();
  links.routingIs(ethernet1, Zonet::AddressFamily::ipv4, true);
  EXPECT_EQ(tunnels->entrys(), 1u);

  for (int i = 1; i < 100; ++i) tunnelIs(text("tunnel", i), ethernet1);
  links.routingIs(ethernet1, Zonet::AddressFamily::ipv4, false);
  // No time has passed since the interface changed, and with this many tunnels none has been
  // handled yet. The single tunnel above followed without a wait.
  EXPECT_EQ(tunnels->entrys(), 100u);
  runFor(1);
  EXPECT_EQ(tunnels->entrys(), 0u);
}

TEST_F(StaticConfigTest, ATunnelHasAtMost600Vias) {
  Tunnel::Static::StaticTunnelConfigEntry tunnel{"wide", IpGenPrefix(hop)};
  for (uint32_t label = 0; label <= 600; ++label) tunnel.via.insert(statics.push(label, hop, IntfId("Null0")));
  statics.tunnels->entryIs(tunnel);
  startTunnels();
  EXPECT_EQ(tunnels->entry({0x500000000001}).via.size(), 600u);
}

}  // namespace
}  // namespace MplsAgent
