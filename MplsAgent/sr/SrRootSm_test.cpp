// Prefix segments in the running agent, as other agents see them.
#include <gmock/gmock.h>

#include "platform/kiv/Dir.h"
#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/Observer.h"
#include "testbed/Published.h"
#include "testbed/TestAgent.h"

namespace MplsAgent {
namespace {

using Memtab::SegmentRouting::PrefixSegmentInfo;
using Mpls::SegmentRouting::PfxSegmentFlags;
using Testbed::Igp;
using Testbed::Lines;
using Testbed::text;
using testing::ElementsAre;
using testing::IsEmpty;
using Zonet::IpGenPrefix;

// Router 1 has the SRGB 16000/100, its neighbour 2 has 17000/100, and the way to `far` leads over it.
struct SrRootSmTest : testing::Test, AgentHost {
  SrRootSmTest() {
    config->mplsRoutingIs(true);
    fib.adjacencyIs({7}, {via});
  }
  void says(const Igp& igp) const {
    igp.enable(self, {16000, 100});
    igp.neighbourIs(via, peer);
    igp.globalBlockIs(peer, {17000, 100});
    igp.prefixSegmentIs({far}, {.sid = {9}});
    igp.routeIs({far}, {7});
  }
  // Lets the agent run for `wait`, then puts transit routes, tunnels and bindings into one
  // collection. A test that expects `all`, or nothing, so checks the three kinds at once.
  Lines published(Kiv::Seconds wait = 6) {
    runFor(wait);
    Lines lines = Testbed::labelRoutes(*this);
    lines.merge(Testbed::tunnels(*this));
    lines.merge(Testbed::srBindings(*this));
    return lines;
  }
  // "16009 17009": this router's label and the peer's, "-" for none.
  std::string labels(const Mpls::FwdEqvClass& fec) {
    // Finishes the waiting work first, so the result shows where the tables settle and not a state
    // between two slices.
    idle();
    const bool v4 = fec.prefix().af() == Zonet::AddressFamily::ipv4;
    const auto table = shared<CommonLibMemtab::LabelBindingTable>(text("mpls/labelBindingTables/isisV", v4 ? 4 : 6));
    std::string own, peers;
    for (const auto& label : table->localLbtLabel())
      if (label.fec == fec) own += text(label.stack);
    // The labels of several peers are joined without a gap: two peers with 17011 give
    // "1701117011".
    for (const auto& label : table->peerLbtLabel())
      if (label.fec == fec) peers += text(label.stack);
    return (own.empty() ? "-" : own) + ' ' + (peers.empty() ? "-" : peers);
  }

  const Igp isis{*this};
  const Testbed::Fib fib{*this};
  const Mpls::RouterId self = Igp::isis(1), peer = Igp::isis(2);
  const Mpls::FibVia via{Zonet::IpGenAddr("10.0.1.2"), Zonet::IntfId("Ethernet1")};
  const IpGenPrefix far{"10.9.9.9/32"}, far6{"2001:db8::9/128"};
  const Lines all{"isisV4 label 16009 for 10.9.9.9/32", "isisV4 label 17009 for 10.9.9.9/32 at 0000.0000.0002:0",
                  "isisSr tunnel 0xb00000000001 to 10.9.9.9/32: push 17009 to 10.0.1.2 on Ethernet1",
                  "transit label 16009 (isisSrV4Prefix, 10.9.9.9/32): swap 17009 to 10.0.1.2 on Ethernet1"};
};

// A new agent publishes again what the last one has left, slice by slice. Until then it must not withdraw it.
TEST_F(SrRootSmTest, PublishedBindingsOutlastACrashHoweverManyThereAre) {
  isis.enable(self, {16000, 1000});
  isis.neighbourIs(via, peer);
  isis.globalBlockIs(peer, {17000, 1000});
  start();
  const auto bindings = shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/isisV4");
  uint32_t segments = 0;
  for (const uint32_t count : {4, 500}) {
    for (; segments < count; ++segments) {
      const IpGenPrefix prefix(text("10.1.", segments / 250, '.', segments % 250, "/32"));
      const uint8_t algorithm = segments < count / 2 ? 128 : 0;  // the new agent comes to these last
      isis.prefixSegmentIs({prefix, algorithm}, {.sid = {segments}});
    }
    runFor(6);
    crash();
    host.scheduler()->sliceIs(10);
    start();
    // Taken after every step, as a dip that is made good before the agent comes to rest would not
    // show in the end result.
    uint32_t fewest = count;
    while (runNext()) fewest = std::min({fewest, bindings->localLbtLabels(), bindings->peerLbtLabels()});
    EXPECT_EQ(fewest, count);
  }
}

TEST_F(SrRootSmTest, ASidThatGivesNoValidLabelIsLeftOut) {
  says(isis);
  start();
  // Index 99 is the last in a range of 100, and index 100 is outside it. 0xffffa + 5 is 1048575,
  // the highest label that 20 bits hold, and one more is too many. 0x900000 fits the huge range,
  // but its label doesn't fit 20 bits. 0xfffffff0 + 0x20 would wrap round to 16 in 32 bits and
  // must not pass for that label. The last SID is no index: its low 20 bits, 0x123, are the label
  // 291, without an SRGB.
  const struct {
    Mpls::SegmentRouting::SegmentIdentifier sid;
    Mpls::LabelRange srgb;
    const char* labels;
  } cases[] = {{{99}, {100, 100}, "199 199"},
               {{100}, {100, 100}, "- -"},
               {{0}, {100, 0}, "- -"},
               {{5}, {0xffffa, 100}, "1048575 1048575"},
               {{6}, {0xffffa, 100}, "- -"},
               {{0x900000}, {100, 0xffffffff}, "- -"},
               {{0x20}, {0xfffffff0, 100}, "- -"},
               {{0xfff00123, true}, {}, "291 291"}};
  for (const auto& [sid, srgb, expected] : cases) {
    isis.prefixSegmentIs({far}, {.sid = sid});
    isis.status->srgbIs(srgb);
    isis.globalBlockIs(peer, srgb);
    EXPECT_EQ(labels(far), expected) << sid << ' ' << srgb;
  }
}

TEST_F(SrRootSmTest, TheOriginatorsFlagsDecideOnNullLabels) {
  says(isis);
  isis.prefixSegmentIs({far6}, {.sid = {10}});
  isis.prefixSegmentIs({far, 128}, {.sid = {11}});
  start();
  // Each string has this router's label, then the peer's. 3 is implicit null; 0 and 2 are explicit
  // null for IPv4 and IPv6. This router's own label follows localNoPhp or the flags, while the
  // peer's follows the flags alone. Explicit null without noPhp still leaves the peer at 3, as the
  // fourth case shows. The flags are given for algorithm 0 only, so for algorithm 128 the peer
  // keeps 17011.
  const struct {
    PfxSegmentFlags flags;
    bool localNoPhp;
    const char *v4, *v6, *flexAlgo;
  } cases[] = {{{}, false, "3 3", "3 3", "3 17011"},
               {{}, true, "16009 3", "16010 3", "16011 17011"},
               {{.noPhp = true}, false, "16009 17009", "16010 17010", "3 17011"},
               {{.explicitNull = true}, true, "0 3", "2 3", "16011 17011"},
               {{.explicitNull = true, .noPhp = true}, false, "0 0", "2 2", "3 17011"}};
  for (const auto& [flags, localNoPhp, v4, v6, flexAlgo] : cases) {
    isis.status->localNoPhpIs(localNoPhp);
    for (const IpGenPrefix& prefix : {far, far6}) {
      isis.status->localReachabilityIs(prefix, true);
      for (const auto& router : {self, peer}) isis.originatorIs({prefix}, router, flags);
    }
    EXPECT_THAT((std::vector{labels(far), labels(far6), labels(Mpls::FwdEqvClass::prefixAlgoFec(far, 128))}),
                ElementsAre(v4, v6, flexAlgo))
        << flags;
  }
}

TEST_F(SrRootSmTest, ANewSrgbTouchesNoTunnelAndRaisesNoAlarmWhereLabelsChangeHands) {
  says(isis);
  for (uint8_t i = 10; i < 60; ++i) {
    const IpGenPrefix prefix(text("10.9.9.", +i));
    isis.prefixSegmentIs({prefix}, {.sid = {i}});
    isis.routeIs({prefix}, {7});
  }
  host.scheduler()->sliceIs(3);
  start();
  runFor(1);
  Lumo::ReportedLines errors;
  int changes = 0;
  // The tunnels push the peer's labels, from 17000 up, in which this router's SRGB has no part, so
  // not one entry may change.
  const auto observer = Testbed::onChange<Tunnel::TunnelTable::IgpTunnelTable::entryAttr>(
      shared<Tunnel::TunnelTable::SrTunnelTableBase>("tunnel/tunnelTable/isisSr"), [&] { ++changes; });
  // The ranges overlap, so labels pass from one prefix to another: 30029 belongs to index 29 at
  // base 30000, to `far` with index 9 at 30020, and to index 19 at 30010.
  for (const uint32_t base : {30000, 30020, 30010}) {
    isis.status->srgbIs({base, 100});
    runFor(120);
    EXPECT_EQ(changes, 0) << base;
    EXPECT_EQ(transit->lfibRoutes(), 51u);
    EXPECT_EQ(transit->lfibRoute(Mpls::RouteKey::fromLabel(base + 9)).fec, far);
  }
  EXPECT_THAT(errors.take(), IsEmpty());
}

TEST_F(SrRootSmTest, FollowsTheDirectoryAndPassesOverWhatItDoesNotKnow) {
  const auto dir = central<Kiv::Dir>("segmentrouting"), instances = central<Kiv::Dir>("segmentrouting/isis");
  says(isis);
  // None of these may start anything: an instance other than the default, an IGP without segment
  // routing here, and a status in the place of an IGP's directory.
  instances->deleteEntity("default");
  instances->entityPtrIs("red", isis.status);
  central<Kiv::Dir>("segmentrouting/rip")->entityPtrIs("default", isis.status);
  dir->entityPtrIs("ospf", isis.status);
  start();
  EXPECT_THAT(published(), IsEmpty());
  instances->entityPtrIs("default", isis.status);
  EXPECT_EQ(published(), all);

  // This status is given just a router id and an SRGB, so of the four lines only the router's own
  // label remains, now 20000 + 9.
  const auto other = Lumo::make<Mpls::SegmentRouting::Status>();
  other->igpRtrIdIs(self);
  other->srgbIs({20000, 100});
  instances->entityPtrIs("default", other);
  EXPECT_THAT(published(), ElementsAre("isisV4 label 20009 for 10.9.9.9/32"));
  // An entry of another type in the place of the status counts as no status.
  instances->entityPtrIs("default", dir);
  EXPECT_THAT(published(), IsEmpty());
  instances->entityPtrIs("default", isis.status);
  EXPECT_EQ(published(), all);
  dir->deleteEntity("isis");
  EXPECT_THAT(published(), IsEmpty());
  dir->entityPtrIs("isis", instances);
  EXPECT_EQ(published(), all);
  stop();
  EXPECT_THAT(Testbed::srBindings(*this), IsEmpty());
}

TEST_F(SrRootSmTest, AnotherAgentModelSetsAllUpAfresh) {
  says(isis);
  start();
  const auto before = root().srContext()->srIgpCtx("isis");
  central<L3::ProtocolAgentModelStatus>("l3/status/protocolAgentModelStatus")
      ->modelIs(L3::ProtocolAgentModel::multiAgent);
  // Nothing is run between modelIs() and this line, so the old context must have been replaced
  // when modelIs() returns.
  EXPECT_NE(root().srContext()->srIgpCtx("isis"), before);
  EXPECT_EQ(published(), all);
}

TEST_F(SrRootSmTest, AnIgpMayGoAndComeWhileTheSourcesAreBeingSwitched) {
  says(isis);
  start();
  runFor(1);
  bool done = false;
  const auto observer = Testbed::onChange<Mpls::Api::Status::extraForwardingInfoAttr>(ctx().mplsApiStatus, [&] {
    if (std::exchange(done, true)) return;
    isis.disable();
    isis.enable(self, {16000, 100});
  });
  ldp.runningIs(true);
  ASSERT_TRUE(done);
  EXPECT_EQ(published(), all);
  // Two more minutes cover the leftover timer of SrPublishedTablesSm, which must not withdraw what
  // has come back.
  EXPECT_EQ(published(120), all);
}

TEST_F(SrRootSmTest, WhatACrashLeavesOfAnIgpThatStaysOffGoesAfterAMinute) {
  says(isis);
  isis.prefixSegmentIs({far, 128}, {.sid = {11}});
  isis.routeIs({far, 128}, {7});
  start();
  runFor(1);
  const Lines tunnelsBefore = Testbed::tunnels(*this), bindings = Testbed::srBindings(*this);
  ASSERT_EQ(tunnelsBefore.size(), 2u);
  crash();
  isis.disable();
  start();
  // Stops a second short of the minute; published(2) then goes a second past it.
  runFor(59);
  EXPECT_EQ(Testbed::tunnels(*this), tunnelsBefore);
  EXPECT_EQ(Testbed::srBindings(*this), bindings);
  EXPECT_THAT(published(2), IsEmpty());
}

TEST_F(SrRootSmTest, TheBacklogLastsUntilEveryPeerHasItsLabels) {
  says(isis);
  for (uint8_t i = 10; i < 30; ++i) isis.prefixSegmentIs({IpGenPrefix(text("10.9.9.", +i))}, {.sid = {i}});
  host.scheduler()->sliceIs(2);
  start();
  // Steps to the very moment when the backlog is empty. The tables must be complete by then,
  // because SrPublishedTablesSm hands this backlog to the producer. If the work runs out before
  // the backlog does, the assertion ends the loop.
  const auto igp = root().srContext()->srIgpCtx("isis");
  while (!igp->labelBindingBacklog()->empty()) ASSERT_TRUE(runNext());
  EXPECT_EQ(igp->llbt(Zonet::AddressFamily::ipv4)->bindings(), 21u);
  EXPECT_EQ(igp->plbt(Zonet::AddressFamily::ipv4)->bindingTable(peer)->bindings(), 21u);
}

TEST_F(SrRootSmTest, MostOfAFloodOfSegmentsWaitsButASingleOneDoesNot) {
  says(isis);
  start();
  const auto igp = root().srContext()->srIgpCtx("isis");
  // 63 requested routers and the neighbour make 64 tables, so 32 segments reach the limit of 2048
  // bindings in a turn.
  for (uint8_t i = 10; i < 73; ++i) igp->plbtRequests()->updatePqIdxRequester(far.af(), Igp::isis(i), 5);
  idle();
  const auto table = igp->plbt(far.af())->bindingTable(peer);
  const auto boundTo = [&](uint32_t label) {
    int count = 0;
    for (const Mpls::FecLabelSet& binding : table->binding()) count += binding.mplsLsHas({label});
    return count;
  };
  const auto flood = [](const auto& change) {
    for (int i = 100; i < 200; ++i) change(IpGenPrefix(text("10.9.9.", i)));
  };
  // The second round gets 32 again, which shows that the count starts afresh after idle().
  for (const uint32_t index : {1, 2}) {
    flood([&](const IpGenPrefix& prefix) { isis.prefixSegmentIs({prefix}, {.sid = {index}}); });
    EXPECT_EQ(boundTo(17000 + index), 32);
    idle();
    EXPECT_EQ(boundTo(17000 + index), 100);
  }
  // Deletions count like additions: 32 of the 100 bindings go at once, and 68 still wait.
  flood([&](const IpGenPrefix& prefix) { isis.prefixSegmentDel({prefix}); });
  EXPECT_EQ(boundTo(17002), 68);
  EXPECT_FALSE(igp->labelBindingBacklog()->empty());
  idle();
  EXPECT_EQ(table->bindings(), 1u);
  // Read without idle(): with the flood over, a single change is written within its notice.
  isis.prefixSegmentIs({far}, {.sid = {5}});
  EXPECT_EQ(boundTo(17005), 1);
}

TEST_F(SrRootSmTest, ASegmentThatChangesAgainBetweenTwoPeersReachesBoth) {
  says(isis);
  isis.neighbourIs({Zonet::IpGenAddr("10.0.2.2"), Zonet::IntfId("Ethernet2")}, Igp::isis(3));
  isis.globalBlockIs(Igp::isis(3), {17000, 100});
  start();
  runFor(1);
  bool done = false;
  const auto observer = Testbed::onChange<CommonLibMemtab::LabelBindingTable::peerLbtLabelAttr>(
      shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/isisV4"), [&] {
        // Index 11 arrives while 10 is being written for one peer after the other. Both peers must
        // end with 17011; the rest of the outer loop must not leave the second at 17010.
        if (!std::exchange(done, true)) isis.prefixSegmentIs({far}, {.sid = {11}});
      });
  isis.prefixSegmentIs({far}, {.sid = {10}});
  EXPECT_EQ(labels(far), "16011 1701117011");
}

TEST_F(SrRootSmTest, AlgorithmZeroInBothTablesSharesOneBinding) {
  says(isis);
  isis.tables->prefixSegmentWithAlgoIs({{far}, {.sid = {20}}});
  start();
  EXPECT_EQ(labels(far), "16020 17020");
  // Whichever table changes last decides. Index 21 replaces 20, and the deletion below then takes
  // the shared binding away, although the entry with 21 has not been deleted.
  isis.prefixSegmentIs({far}, {.sid = {21}});
  EXPECT_EQ(labels(far), "16021 17021");
  isis.tables->prefixSegmentWithAlgoDel({far});
  EXPECT_EQ(labels(far), "- -");
}

TEST_F(SrRootSmTest, ARouterHasATableFromItsFirstRequesterToItsLast) {
  using enum Zonet::AddressFamily;
  says(isis);
  start();
  PeerBindingTableRequests& requests = *root().srContext()->srIgpCtx("isis")->plbtRequests();
  requests.updatePqIdxRequester(ipv4, peer, 5);
  requests.updatePqIdxRequester(ipv6, peer, 5);
  // Ends the request that is made for the neighbour as a next hop, so that only the two made above
  // keep its table. The first removal leaves the IPv6 request, and with it the IPv4 labels.
  isis.status->nhIpTableIs(nullptr);
  requests.removePqIdxRequester(ipv4, peer, 5);
  EXPECT_EQ(labels(far), "16009 17009");
  requests.removePqIdxRequester(ipv6, peer, 5);
  EXPECT_EQ(labels(far), "16009 -");
}

TEST_F(SrRootSmTest, TheOptimizationSettingsReachTheirSources) {
  const Igp ospf(*this, Mpls::Protocol::ospf);
  // Those whose tunnels, then those whose routes, are not optimised.
  const auto plain = [] {
    std::set<unsigned> tunnelsOf, routesOf;
    for (const LfibGenSource& bundle : root().lfibGenSourceColl()->lfibGen()) {
      if (!bundle.lfibGenConfig()->optimizeMplsTunnels()) tunnelsOf.insert(static_cast<unsigned>(bundle.source()));
      if (!bundle.lfibGenConfig()->enableLfibOptimizations()) routesOf.insert(static_cast<unsigned>(bundle.source()));
    }
    return testing::PrintToString(std::pair(tunnelsOf, routesOf));
  };
  says(isis);
  says(ospf);
  config->srProxySegDefaultPopIs(true);
  config->optimizeLfibRoutesIs(false);
  start();
  EXPECT_EQ(plain(), "({}, { 14, 16, 19 })");
  // One route in this LFIB is enough to turn tunnel optimisation off for the sources listed first,
  // until lfibRouteDelAll() takes it away.
  lfibOf("bgpLu")->lfibRouteIs({.routeKey = Mpls::RouteKey::fromLabel(5100)});
  EXPECT_EQ(plain(), "({ 14, 16, 21 }, { 14, 16, 19 })");
  // The settings must hold again after MPLS has been off, without being made anew.
  config->mplsRoutingIs(false);
  config->mplsRoutingIs(true);
  EXPECT_EQ(plain(), "({ 14, 16 }, { 14, 16 })");
  lfibOf("bgpLu")->lfibRouteDelAll();
  config->optimizeLfibRoutesIs(true);
  EXPECT_EQ(plain(), "({}, {})");
  config->optimizeSrTunnelsIs(false);
  EXPECT_EQ(plain(), "({ 14, 16, 21 }, {})");
}

}  // namespace
}  // namespace MplsAgent
