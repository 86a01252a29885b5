#include <gmock/gmock.h>

#include "MplsAgent/decap/MvpnDecapSm.h"
#include "platform/kiv/system/Log.h"
#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "testbed/Hardware.h"
#include "testbed/LfibProducer.h"
#include "testbed/Observer.h"
#include "testbed/Vrfs.h"

namespace {

using namespace Mpls;
using Testbed::Lines;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

struct DecapTest : testing::Test, Testbed::Router {
  DecapTest() {
    config->mplsRoutingIs(true);
    start();
    runFor(10);
    host.driver()->takeCommands();
  }
  std::string route(Zonet::MplsLabel label) {
    idle();
    return Testbed::describe(*decap, label);
  }
  std::vector<std::string> commands() {
    idle();
    return host.driver()->takeCommands();
  }
  void driverAsks() { hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(true); }

  const Testbed::Vrfs vrfs{*this};
  const Testbed::Hardware hardware{*this};
  const Testbed::LfibProducer evpn{*this, "bgpL2Evpn", LFib::Source::bgpL2Evpn};
};

TEST_F(DecapTest, TwoDynamicClaimsAreLoggedAndTheOperatorsWins) {
  Lumo::ReportedLines log;
  Kiv::logPauses();
  vrfs.producer("bgp")->vrfLabelIs({100, "red", true});
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF red");
  vrfs.producer("isis")->vrfLabelIs({100, "red", true});
  EXPECT_EQ(route(100), "no route");
  EXPECT_THAT(log.take(), ElementsAre(HasSubstr("warning ROUTING_MPLS_VRF_LABEL_CONFLICT: VRF label 100 cannot be")));

  vrfs.cli->vrfLabelIs({100, "blue"});
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF blue");
  vrfs.producer("bgp")->vrfLabelIs({100, "green"});  // not dynamic, and first by name
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF green");
  EXPECT_THAT(log.take(), IsEmpty());

  for (const char* claimant : {"bgp", "isis", "ospf"}) vrfs.producer(claimant)->vrfLabelIs({101, "red", true});
  idle();
  EXPECT_THAT(log.take(), SizeIs(2));
  restart();
  idle();
  EXPECT_THAT(log.take(), SizeIs(1)) << "at the start, all claimants are there at once";
}

TEST_F(DecapTest, AConflictIsLoggedOnceForEachChangeOfItsEntries) {
  constexpr uint32_t kLabels = 50;
  host.scheduler()->sliceIs(7);
  Lumo::ReportedLines log;
  const auto lines = [&] {
    idle();
    Kiv::logPauses();
    return log.take().size();
  };
  const auto replace = [&](const char* name, const char* vrf, uint32_t labels) {
    const auto input = Lumo::make<VrfLabelConfigInput>(name);
    for (uint32_t i = 0; i < labels; ++i) input->vrfLabelIs({100 + i, vrf, true});
    vrfs.producers->entityPtrIs(name, input);
  };
  replace("bgp", "red", kLabels);
  replace("isis", "red", kLabels);
  replace("ospf", "red", 0);
  EXPECT_EQ(lines(), kLabels);

  vrfs.producers->deleteEntity("ospf");
  EXPECT_EQ(lines(), 0) << "it had none of the labels";
  replace("isis", "blue", kLabels);
  EXPECT_EQ(lines(), kLabels);
  replace("ospf", "red", 1);
  EXPECT_EQ(lines(), 1) << "one label has a third entry";
  vrfs.producers->deleteEntity("ospf");
  EXPECT_EQ(lines(), 1) << "and loses it";
  vrfs.producer("isis")->vrfLabelIs({100, "green", true});
  EXPECT_EQ(lines(), 1);

  vrfs.producers->deleteEntity("isis");
  EXPECT_EQ(lines(), 0);
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF red");
  replace("isis", "green", kLabels);
  EXPECT_EQ(lines(), kLabels) << "the conflicts are back";
  EXPECT_EQ(route(100), "no route");
}

TEST_F(DecapTest, WhatIsNoVrfLabelIsLeftOut) {
  vrfs.producer("bgp")->vrfLabelIs({100, "red", true});
  vrfs.cli->vrfLabelIs({Zonet::MplsLabel::luWithdraw, "red"});
  idle();
  vrfs.producers->entityPtrIs("bgp", Lumo::make<Config>());
  idle();
  EXPECT_EQ(Testbed::labelRoutes(*this), Lines());
}

TEST_F(DecapTest, ADriverThatAsksLateGetsLabelsThenTagsThenTheTtlMode) {
  vrfs.vlansAre("red", 10, 20);
  vrfs.cli->vrfLabelIs({100, "red"});
  evpn.tagIs(7, 30, 300);
  evpn.routeIs(200, evpn.viaSetIs(1, {evpn.viaIs(LfibViaType::evpnVlanAware, 1, LfibEvpnVlanAwareVia{{}, {7}})}));
  config->labelTerminationModeIs({TtlMode::uniform, TtlMode::pipe});
  EXPECT_THAT(commands(), IsEmpty());

  driverAsks();
  EXPECT_THAT(commands(),
              ElementsAre("vpn_label_vlan_id_map 100 10 20 0 0 0 0 1", "vpn_label_vlan_id_map 200 0 0 0 0 1 1 1",
                          "labeltag_vlan_map 200 30 300 1", "mpls_decap_ttl_mode 1"));
  hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(false);
  config->labelTerminationModeIs({TtlMode::pipe, TtlMode::pipe});
  EXPECT_THAT(commands(), ElementsAre("mpls_decap_ttl_mode 0"));
  driverAsks();
  stop();
  EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(DecapTest, AChangeUnderManyLabelsReachesThemAllInSlices) {
  constexpr uint32_t kLabels = 200;
  driverAsks();
  vrfs.vlansAre("red", 10, 0);
  vrfs.vlansAre("blue", 20, 0);
  const auto lookUpIn = [&](const char* vrf) {
    return evpn.viaIs(LfibViaType::ipLookup, 1, LfibIpLookupVia{{}, vrf, PayloadType::ipv4_});
  };
  for (uint32_t i = 0; i < kLabels; ++i) evpn.routeIs(100 + i, evpn.viaSetIs(i % 2 ? 1 : 2 + i, {lookUpIn("red")}));
  Testbed::Driver driver;
  const auto labelsIn = [&](uint32_t vlan) {
    driver.replay(*this);
    return std::ranges::count_if(driver.labels, [&](const auto& entry) { return entry.second.vlanIpv4 == vlan; });
  };
  idle();
  EXPECT_EQ(labelsIn(10), kLabels);

  host.scheduler()->sliceIs(10);
  lookUpIn("blue");
  while (!labelsIn(20) && runNext()) {
  }
  EXPECT_LE(labelsIn(20), 10);
  idle();
  EXPECT_EQ(labelsIn(20), kLabels);

  vrfs.vlansAre("blue", 21, 0);
  for (int turn = 0; turn < 3; ++turn) runNext();
  EXPECT_LT(labelsIn(21), kLabels / 2);
  vrfs.vlansAre("blue", 22, 0);
  idle();
  EXPECT_EQ(labelsIn(22), kLabels);
}

TEST_F(DecapTest, ARestartTakesBackNoReportThatStillHolds) {
  const auto tree =
      evpn.multicastViaSetIs(1, {evpn.viaIs(LfibViaType::multicastIpLookup, 1, LfibMulticastIpLookupVia{})});
  for (uint32_t label = 100; label < 110; ++label) evpn.routeIs(label, tree);
  runFor(2);
  const auto status = shared<LfibHwStatus>("mpls/decapLfibHwStatus");
  ASSERT_EQ(status->unprogrammedRoutes(), 10u);

  crash();
  const auto written = status->unprogrammedRouteControl().sequence();
  host.scheduler()->sliceIs(1);
  start();
  runFor(60);
  EXPECT_EQ(status->unprogrammedRouteControl().sequence(), written);
}

TEST_F(DecapTest, AMulticastRouteDoesNotWaitForItsBackupVias) {
  const auto lookup = [&](uint32_t index) {
    return evpn.viaIs(LfibViaType::multicastIpLookup, index, LfibMulticastIpLookupVia{});
  };
  const auto branch = evpn.viaIs(LfibViaType::mpls, 3, LfibMplsVia{});
  const auto tree = evpn.multicastViaSetIs(1, {lookup(1), lookup(2), branch});
  evpn.routeIs(100, tree);
  runFor(10);
  ASSERT_TRUE(transit->lfibRouteHas({100}));

  LfibViaSet endsHere(tree);
  endsHere.viaKeyIs(0, lookup(1));
  endsHere.backupViaKeyIs(0, lookup(2));
  evpn.lfib->viaSetIs(endsHere);
  runFor(1);
  EXPECT_TRUE(transit->lfibRouteHas({100}));
  runFor(2);
  EXPECT_FALSE(transit->lfibRouteHas({100}));
  EXPECT_TRUE(decap->lfibRouteHas({100}));
}

TEST_F(DecapTest, ARouteLeavesItsViaSetWhileItCeasesToBeProgrammed) {
  const LfibViaKey via = evpn.viaIs(LfibViaType::mpls, 1, LfibMplsVia{});
  const LfibViaSetKey first = evpn.viaSetIs(1, {via}), second = evpn.viaSetIs(2, {via});
  evpn.routeIs(100, first);
  idle();
  hardware.report();
  const auto status = shared<LfibHwStatus>("mpls/systemLfibHwStatus");
  ASSERT_TRUE(status->viaSetHas(first));

  const auto reader =
      Testbed::onChange<LfibHwStatus::unprogrammedRouteAttr>(status, [&] { evpn.routeIs(100, second); });
  hardware.routeIs(100, false);
  idle();
  EXPECT_EQ(status->viaSets(), 0u);
}

TEST_F(DecapTest, AViaSetCountsWhileAnyOfItsRoutesIsProgrammed) {
  const LfibViaSetKey viaSet = evpn.viaSetIs(1, {evpn.viaIs(LfibViaType::mpls, 1, LfibMplsVia{})});
  const auto status = shared<LfibHwStatus>("mpls/systemLfibHwStatus");
  hardware.routeIs(100);
  for (uint32_t label = 100; label < 120; ++label) {
    evpn.routeIs(label, viaSet);
    idle();
    hardware.status->viaSetIs({viaSet, label % 2 == 0});
    const auto info = status->viaSetFind(viaSet);
    ASSERT_TRUE(info) << label;
    EXPECT_EQ(info->isProgrammed(), label % 2 == 0);
  }
  hardware.routeIs(100, false);
  EXPECT_EQ(status->viaSets(), 0u);
}

TEST_F(DecapTest, AVrfLabelChangesWhileItsRouteIsWritten) {
  evpn.routeIs(100, evpn.viaSetIs(1, {evpn.viaIs(LfibViaType::mpls, 1, LfibMplsVia{})}));
  idle();
  hardware.report();
  const auto reader = Testbed::onChange<LfibHwStatus::viaSetAttr>(shared<LfibHwStatus>("mpls/systemLfibHwStatus"), [&] {
    vrfs.cli->vrfLabelIs({100, "blue"});
  });
  vrfs.cli->vrfLabelIs({100, "red"});
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF blue");
}

TEST_F(DecapTest, TheDebugLfibIsMirroredAndLosesToAllOthers) {
  const auto debug = central<LfibCorestoreStatus>("mpls/debug/lfib");
  stop();
  debug->ipLookupViaIs({100, "red", PayloadType::ipv4_});
  debug->vlanViaIs({101, 7});
  debug->vlanFloodViaIs({101, 8});
  start();
  debug->ethernetSegmentFilterViaIs({102, Zonet::IntfId("Ethernet1")});
  debug->extFecViaIs({103, {9}, Zonet::MplsLabelAction::pop});
  runFor(10);
  EXPECT_THAT(Testbed::labelRoutes(*this),
              ElementsAre("decap label 100 (debug): IPv4 lookup in VRF red", "decap label 101 (debug): flood VLAN 8",
                          "segment filter label 102 (debug): not back to Ethernet1",
                          "transit label 103 (debug): pop over adjacency 9"));

  vrfs.cli->vrfLabelIs({100, "blue"});
  debug->vlanFloodViaDel(101);
  EXPECT_EQ(route(100), "label 100 (vrfLabel): lookup in VRF blue");
  EXPECT_EQ(route(101), "no route");
}

TEST(MvpnDecapTest, ALabelFollowsItsVrfToItsInterface) {
  const Testbed::Router router;
  const Testbed::Vrfs vrfs(router);
  const auto output = Lumo::make<LfibCorestoreStatus>("staticMvpnDecap");
  const auto buds = [&] {
    Lines lines;
    for (const auto& viaSet : output->multicastIpLookupViaSet())
      for (const auto& [key, via] : viaSet.multicastIpLookupVia)
        lines.insert(Testbed::text(viaSet.label, ' ', key, ' ', via.intf, ' ', via.payloadType));
    return lines;
  };
  vrfs.multicastCli->vrfLabelIs({100, "red"});
  vrfs.idIs("red", 5);
  vrfs.multicastInterfaceIs(5, Zonet::IntfId("Pmsi5"));
  const auto machine = Kiv::machine<MplsAgent::MvpnDecapSm>(vrfs.multicastCli, output, vrfs.interfaces, vrfs.ids);
  vrfs.multicastCli->vrfLabelIs({200, "blue"});
  EXPECT_THAT(buds(), ElementsAre("100 100 Pmsi5 ipv4_"));

  vrfs.idIs("blue", 5);  // the number is used again: red's packets must not end in blue
  EXPECT_THAT(buds(), ElementsAre("200 200 Pmsi5 ipv4_"));
  vrfs.idIs("blue", 6);  // it has its new number before it loses the old one
  vrfs.ids->vrfIdToNameDel({5});
  EXPECT_THAT(buds(), IsEmpty());
  vrfs.multicastInterfaceIs(6, Zonet::IntfId("Pmsi6"));
  vrfs.multicastCli->vrfLabelIs({100, "blue"});
  vrfs.multicastCli->vrfLabelDel(200);
  EXPECT_THAT(buds(), ElementsAre("100 100 Pmsi6 ipv4_"));
  vrfs.ids->vrfIdToNameDel({6});
  EXPECT_THAT(buds(), IsEmpty());
}

}  // namespace
