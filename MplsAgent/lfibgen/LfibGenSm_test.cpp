/*
 * Changes bindings, peer labels and FecConfigs, lets the simulated scheduler run, and compares the
 * LFIB, written out as text under its input labels, with the routes expected. A change shows in
 * the LFIB only once the scheduler has run, so a test makes its changes, runs for a time or until
 * idle, and then reads. Comparing the whole map also shows that no route of a former label is left
 * behind.
 */
#include "MplsAgent/lfibgen/LfibGenSm.h"

#include <gmock/gmock.h>

#include "platform/lumo/Report.h"
#include "testbed/TestLfibGen.h"

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Routes = std::map<uint32_t, std::string>;

const Mpls::FwdEqvClass kOne("10.0.0.1/32"), kTwo("10.0.0.2/32");

struct LfibGen : testing::Test, TestLfibGen {
  Routes settledRoutes() {
    scheduler->runUntilIdle();
    return routes();
  }
};

TEST_F(LfibGen, EachLabelOfAFecGetsARouteOverThePeersLabels) {
  start();
  // Implicit null asks a neighbour to send the packet without a label, so it never arrives as an
  // input label, and of the two local labels only 100 gets a route.
  fecIs(kOne, {{100}, {Zonet::MplsLabel::implicitNull}});
  peerLabelIs(1, kOne, {200});
  EXPECT_EQ(settledRoutes(), (Routes{{100, "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 200"}}));
  const Mpls::LfibRoute route = lfib->lfibRoute({100});
  EXPECT_EQ(route.metric, 1);
  EXPECT_EQ(route.source, Source::ldp);

  Mpls::FibVia weighted = via(1);
  weighted.weight = 5;
  const auto other = fecConfigMap->fecConfigIs(Fec("10.0.0.9/32"));
  other->mplsLsIs({{109}});
  other->viaIs(weighted, router(1));
  other->downstreamLsrMappingAvailIs(true);
  // The setters above only fill in the FecConfig. The step of changeNum puts the FEC into the
  // queue, so it comes last.
  other->changeNumInc(1);
  peerLabelIs(1, other->fwdEqvClass(), {209});
  settledRoutes();
  const auto viaSet = lfib->viaSet(lfib->lfibRoute({109}).viaSetKey);
  ASSERT_EQ(viaSet.viaKeys(), 1u);
  EXPECT_EQ(lfib->mplsVia(viaSet.viaKey()[0]).weight, 5u);
  fecConfigMap->fecConfigDel(other->fwdEqvClass());

  // Another label of the peer is no change of the FecConfig.
  peerLabelIs(1, kOne, {Zonet::MplsLabel::implicitNull});
  EXPECT_EQ(settledRoutes(), (Routes{{100, "10.0.0.1/32: 10.0.1.1 Ethernet1 pop 3"}}));
  Mpls::MplsDynamicLabelStack tooDeep;
  while (tooDeep.size() < 14) tooDeep.push_back(200);
  using Label = Zonet::MplsLabel;
  // Stacks that give no route: the null label, the withdraw label alone or with 200, and 14
  // labels. The first removes the route. The LFIB is empty from then on, so the others show that
  // they bring none back.
  for (const auto& notOnWire : {{Label::null}, {Label::luWithdraw}, {Label::luWithdraw, 200}, tooDeep}) {
    peerLabelIs(1, kOne, notOnWire);
    EXPECT_THAT(settledRoutes(), IsEmpty());
  }
  peerLabelIs(1, kOne, {Zonet::MplsLabel::implicitNull});
  fecIs(kOne, {{101}});
  EXPECT_EQ(settledRoutes(), (Routes{{101, "10.0.0.1/32: 10.0.1.1 Ethernet1 pop 3"}}));

  // Filtering hides the peer's label but leaves its binding in place, so the route returns once
  // the filter goes, with no new label from the peer. In the local table, an entry of false
  // filters as little as no entry.
  config->peerLabelBindingTable()->bindingTable(router(1))->filteredFecIs(kOne, true);
  EXPECT_THAT(settledRoutes(), IsEmpty());
  config->peerLabelBindingTable()->bindingTable(router(1))->filteredFecDel(kOne);
  EXPECT_EQ(settledRoutes().size(), 1u);
  config->localLabelBindingTable()->filteredFecIs(kOne, true);
  EXPECT_THAT(settledRoutes(), IsEmpty());
  config->localLabelBindingTable()->filteredFecIs(kOne, false);
  EXPECT_EQ(settledRoutes().size(), 1u);

  fecConfigMap->fecConfigDel(kOne);
  EXPECT_THAT(settledRoutes(), IsEmpty());
  EXPECT_EQ(tunnelTable->entrys(), 0u);
}

// The 5 s count from the first loss. kOne loses its router at 0 s and again at 3 s, yet its route
// is there at 4.9 s and gone at 5 s. The other FEC starts to wait at 3 s. No peer gave it a label,
// so it has no route, but its wait still counts in the backlog and is over at 8 s.
TEST_F(LfibGen, RoutesStayFiveSecondsWhenTheRouterBehindTheNextHopIsUnknown) {
  start();
  const auto fecConfig = fecIs(kOne, {{100}});
  peerLabelIs(1, kOne, {200});
  settledRoutes();
  EXPECT_TRUE(backlog->empty());
  const auto lose = [&] {
    fecConfig->viaIs(via(1), {});
    fecConfig->downstreamLsrMappingAvailIs(false);
    fecConfig->changeNumInc(1);
  };
  lose();
  scheduler->runFor(3);
  lose();
  const auto later = fecIs(Fec("10.0.0.9/32"), {{109}});
  later->viaIs(via(1), {});
  later->downstreamLsrMappingAvailIs(false);
  scheduler->runFor(1.9);
  EXPECT_EQ(routes().size(), 1u);
  EXPECT_FALSE(backlog->empty());
  scheduler->runFor(0.1);
  EXPECT_THAT(routes(), IsEmpty());
  scheduler->runFor(3);
  EXPECT_TRUE(backlog->empty());

  fecIs(kOne, {{100}});
  settledRoutes();
  lose();
  scheduler->runFor(4);
  // The router is back 4 s after the loss, which cancels the removal. At 8 s the route still
  // stands.
  fecIs(kOne, {{100}});
  scheduler->runFor(4);
  EXPECT_EQ(routes().size(), 1u);
}

TEST_F(LfibGen, ALostWayCountsWhenTheWorkUpstreamIsDoneOrAfterFiveSeconds) {
  start();
  Zok::WorkTask work(nullptr, upstream->scheduler(), "work", [] {});
  for (const bool endless : {false, true})
    for (const bool noVias : {false, true}) {
      const auto fecConfig = fecIs(kOne, {{100}});
      peerLabelIs(1, kOne, {200});
      settledRoutes();
      // If endless, the work waits for 100 s, so the limit of 5 s decides: the route is there at
      // 4.9 s and gone at 5 s. Otherwise the work ends at 2 s, and the route is there at 1.9 s and
      // gone at 2 s.
      work.scheduleTaskDelay(endless ? 100 : 2);
      if (noVias) fecConfig->viaDel(via(1));
      // The via that is left keeps its router, so this is not the case of an unknown router, which
      // has 5 s of its own. Only the work upstream holds the route.
      fecConfig->downstreamLsrMappingAvailIs(false);
      fecConfig->changeNumInc(1);
      scheduler->runFor(endless ? 4.9 : 1.9);
      EXPECT_EQ(routes().size(), 1u);
      scheduler->runFor(0.1);
      EXPECT_THAT(routes(), IsEmpty());
      work.stopTimerTask();
    }
}

TEST_F(LfibGen, AContestedLabelIsReportedOnceAndGoesToWhoeverWaitsWhenItIsFree) {
  Lumo::ReportedLines log;
  start();
  for (const auto& fec : {kOne, kTwo}) {
    peerLabelIs(1, fec, {200});
    fecIs(fec, {{100}});
  }
  // A conflict is reported when it has lasted 2 s. The first ends at 1.5 s, when kTwo takes 101.
  // The second begins at 2.5 s and is counted anew, so there is no report at 4 s and one at 4.5 s.
  scheduler->runFor(1.5);
  EXPECT_EQ(routes(), (Routes{{100, "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 200"}}));
  fecIs(kTwo, {{101}});
  scheduler->runFor(1);
  fecIs(kTwo, {{100}});
  scheduler->runFor(1.5);
  EXPECT_THAT(log.take(), IsEmpty());
  scheduler->runFor(0.5);
  EXPECT_THAT(log.take(), ElementsAre(HasSubstr("MPLS LIB for LDP uses the same input label for distinct FECs")));

  // Neither work elsewhere nor a wait for its router ends the conflict or reports it again.
  const auto other = fecIs(Mpls::FwdEqvClass("10.0.0.3/32"), {{103}});
  other->viaIs(via(1), {});
  other->downstreamLsrMappingAvailIs(false);
  scheduler->runFor(20);
  EXPECT_THAT(log.take(), IsEmpty());
  // Nothing that belongs to kTwo changes here. The freed label alone brings about its review.
  fecConfigMap->fecConfigDel(kOne);
  EXPECT_EQ(settledRoutes(), (Routes{{100, "10.0.0.2/32: 10.0.1.1 Ethernet1 swap 200"}}));
  EXPECT_THAT(log.take(), ElementsAre(HasSubstr("MPLS LIB for LDP no longer uses")));
}

TEST_F(LfibGen, TheEmptyFecGetsNoRouteAndNoTunnel) {
  start();
  // A FEC such as kOne gets a route from the same two inputs, so being empty is what keeps this
  // one out.
  fecIs({}, {{100}});
  peerLabelIs(1, {}, {200});
  EXPECT_THAT(settledRoutes(), IsEmpty());
  EXPECT_EQ(tunnelTable->entrys(), 0u);
}

TEST_F(LfibGen, AFreedLabelWakesOneClaimantAtATimeUntilOneTakesIt) {
  const Lumo::ReportedLines log;
  start();
  const auto fec = [](int number) { return Mpls::FwdEqvClass("10.0.0." + std::to_string(number) + "/32"); };
  for (int number = 1; number <= 100; ++number) peerLabelIs(1, fec(number), {200}), fecIs(fec(number), {{100}});
  settledRoutes();
  // The next in line waits for its router, and the one after it has lost its label.
  fecConfigMap->fecConfig(fec(2))->viaIs(via(1), {});
  fecConfigMap->fecConfig(fec(2))->downstreamLsrMappingAvailIs(false);
  fecConfigMap->fecConfig(fec(3))->downstreamLsrMappingAvailIs(false);
  fecConfigMap->fecConfigDel(fec(1));
  // FECs 2 and 3 cannot use the freed label, so the turn passes to FEC 4. With a slice of 1 the
  // turns tell how much work this took. Fewer than 10 means that the 99 claimants were not all
  // reviewed.
  scheduler->sliceIs(1);
  int turns = 0;
  while (scheduler->runNext()) ++turns;
  EXPECT_LT(turns, 10);
  EXPECT_EQ(routes(), (Routes{{100, "10.0.0.4/32: 10.0.1.1 Ethernet1 swap 200"}}));
}

TEST_F(LfibGen, TunnelsSayWhetherAllRoutersTakeAnEntropyLabel) {
  start();
  fecIs(kOne, {{100}});
  peerLabelIs(1, kOne, {200});
  const auto entropyLabel = [&] {
    scheduler->runUntilIdle();
    return (*tunnelTable->entry().begin()).via[0].labelOperation.entropyLabel;
  };
  // The tunnel shows the entropy label only when both the setting and the routers' ability are
  // true. Neither change steps the FecConfig's changeNum.
  forwardingInfo->fecForwardingInfoIs(kOne)->downstreamElcIs(true);
  EXPECT_FALSE(entropyLabel());
  config->entropyLabelIs(true);
  EXPECT_TRUE(entropyLabel());
  forwardingInfo->fecForwardingInfo(kOne)->downstreamElcIs(false);
  EXPECT_FALSE(entropyLabel());
}

TEST(LfibGenOfOtherSources, FecsThatAreLookedUpNeedNoVias) {
  // The route text is for a lookup that is the route itself. The backup text follows "or" when
  // there is a via and the lookup only stands in for it. For BGP LU the lookup depends on the
  // FEC's address family.
  const struct {
    Source source;
    const char *fec, *route, *backup;
  } cases[] = {
      {Source::bgpLinkState, "10.0.0.1/32", "lookup automatic", "lookup automatic"},
      {Source::bgpLu, "10.0.0.1/32", "lookup ipv4_", "lookup ipv4_"},
      {Source::bgpLu, "2001:db8::1/128", "lookup ipv6_", "lookup ipv6_"},
  };
  for (const auto& c : cases) {
    TestLfibGen gen(c.source);
    gen.start();
    const Mpls::FwdEqvClass fec(c.fec);
    const auto fecConfig = gen.fecConfigMap->fecConfigIs(fec);
    fecConfig->mplsLsIs({{100}});
    fecConfig->popAndLookupRouteIs(true);
    fecConfig->changeNumInc(1);
    gen.scheduler->runUntilIdle();
    EXPECT_EQ(gen.routes(), (Routes{{100, fec.stringValue() + ": " + c.route}}));
    EXPECT_EQ(gen.lfib->lfibRoute({100}).metric, 0);

    gen.peerLabelIs(1, fec, {200});
    fecConfig->popAndLookupRouteIs(false);
    fecConfig->backupPopAndLookupRouteIs(true);
    gen.fecIs(fec, {{100}});
    gen.scheduler->runUntilIdle();
    EXPECT_EQ(gen.routes(), (Routes{{100, fec.stringValue() + ": 10.0.1.1 Ethernet1 swap 200 or " + c.backup}}));
  }
}

TEST(LfibGenOfOtherSources, ASourceBetweenTwoProtocolsServesTheFecsOfTheSecond) {
  const std::pair<Source, Mpls::FecLabelSetFlags> cases[] = {{Source::bgpLuToLdp, {.fecSrcProtoLdp = true}},
                                                             {Source::ldpToBgpLu, {.fecSrcProtoBgpLu = true}},
                                                             {Source::bgpLuToIsisSr, {.fecSrcProtoIsisSr = true}}};
  for (const auto& [source, flags] : cases) {
    TestLfibGen gen(source);
    gen.start();
    // The flags sit on the local binding. Without them the FEC has a label and a usable next hop
    // but no route. Setting them is enough for a review, with no step of changeNum.
    const auto binding = gen.config->localLabelBindingTable()->bindingIs(kOne);
    gen.fecIs(kOne, {{100}});
    gen.peerLabelIs(1, kOne, {200});
    gen.scheduler->runUntilIdle();
    EXPECT_THAT(gen.routes(), IsEmpty());
    binding->fecLabelSetFlagsIs(flags);
    gen.scheduler->runUntilIdle();
    EXPECT_EQ(gen.routes().size(), 1u) << source;
  }
}

TEST(LfibGenOfOtherSources, Ipv6PacketsEnterAnIpv4TunnelWithAnExplicitNull) {
  constexpr uint64_t ipv4Tunnel = uint64_t{16} << 44 | 1, ipv6Tunnel = ipv4Tunnel | uint64_t{1} << 43;
  // The peer's implicit null normally gives pop 3. Only the first case sends 2, the IPv6 explicit
  // null. The second and third differ from it just in the tunnel, the fourth just in the
  // algorithm, and the last is an IPv4 FEC of another source.
  const struct {
    Source source;
    const char* fec;
    uint64_t tunnel;
    const char* end;
  } cases[] = {{Source::isisSrV6Prefix, "2001:db8::1/128", ipv4Tunnel, " swap 2"},
               {Source::isisSrV6Prefix, "2001:db8::1/128", ipv6Tunnel, " pop 3"},
               {Source::isisSrV6Prefix, "2001:db8::1/128", uint64_t{3} << 44 | 1, " pop 3"},
               {Source::isisSrV6Prefix, "2001:db8::1/128 algorithm 128", ipv4Tunnel, " pop 3"},
               {Source::ospfSrV4Prefix, "10.0.0.1/32", ipv4Tunnel, " pop 3"}};
  for (const auto& c : cases) {
    TestLfibGen gen(c.source);
    gen.start();
    const Mpls::FwdEqvClass fec(c.fec);
    gen.peerLabelIs(1, fec, {Zonet::MplsLabel::implicitNull});
    const auto fecConfig = gen.fecIs(fec, {{100}});
    // The tunnel interface replaces the next hop but leads to the same router, so the peer's label
    // still counts.
    fecConfig->viaDel(gen.via(1));
    fecConfig->viaIs({.intf = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(c.tunnel)}, gen.router(1));
    gen.scheduler->runUntilIdle();
    EXPECT_THAT(gen.routes()[100], testing::EndsWith(c.end)) << c.fec << " over " << c.tunnel;
  }
}

TEST(LfibGenOfOtherSources, ARouteWhoseViasAllTreatTheLabelAlikePointsToTheAdjacency) {
  TestLfibGen gen(Source::ospfProxySegment);
  gen.start();
  const auto route = [&] {
    gen.scheduler->runUntilIdle();
    return gen.routes().at(100);
  };
  // The input label is 100. A peer label of 100 leaves the packet as it is, and implicit null pops
  // its label, so both can be one action on adjacency 7. A peer label of 200 needs a swap, so the
  // route lists its via.
  gen.fecIs(kOne, {{100}})->adjFecIdIs({7});
  gen.peerLabelIs(1, kOne, {100});
  EXPECT_EQ(route(), "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 100");
  gen.hardware->lfibOptimizationSupportedIs(true);
  EXPECT_EQ(route(), "10.0.0.1/32: adjacency 7 forward");
  gen.peerLabelIs(1, kOne, {Zonet::MplsLabel::implicitNull});
  EXPECT_EQ(route(), "10.0.0.1/32: adjacency 7 pop");
  gen.peerLabelIs(1, kOne, {200});
  EXPECT_EQ(route(), "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 200");
  gen.peerLabelIs(1, kOne, {100});
  gen.config->enableLfibOptimizationsIs(false);
  EXPECT_EQ(route(), "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 100");

  // A via whose router takes no label, and an adjacency that lets its vias share unequally.
  gen.config->enableLfibOptimizationsIs(true);
  const auto adjacencies = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  adjacencies->fecIs({.fecId = {7}, .ucmpEligible = true});
  gen.config->forwardingGenStatusIs(adjacencies);
  // The second router has given no label. Adjacency 7 would send packets there too, so the route
  // lists the one usable via instead.
  gen.fecIs(kOne, {{100}}, 2);
  EXPECT_EQ(route(), "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 100");
  EXPECT_TRUE(gen.lfib->lfibRoute({100}).ucmp);
}

}  // namespace
}  // namespace MplsAgent
