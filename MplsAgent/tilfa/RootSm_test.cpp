/*
 * Runs RootSm against stores in memory and compares the requests that end up in the CSPF
 * configuration. A test sets segments, routes, adjacencies and neighbours through the fixture,
 * calls start(), and reads the result with requests() or configs(); the queued work runs only
 * there. Ids matter in the expected lines: a request that stays keeps its id, and a new one takes
 * the next number, even when a lower one has been given up. One test drives TopoDbExportSm alone,
 * without a RootSm.
 */
#include "MplsAgent/tilfa/RootSm.h"

#include <gmock/gmock.h>

#include "MplsAgent/tilfa/TopoDbExportSm.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Igp.h"
#include "testbed/Observer.h"
#include "testbed/Vias.h"

// What the CSPF service is asked, and when. What becomes of its answers is tested elsewhere.
namespace {
using namespace MplsAgent;
using namespace MplsAgent::TiLfa;
using Memtab::Fib::FecId;
using Memtab::SegmentRouting::PrefixSegmentInfo;
using Mpls::FibVia;
using Mpls::RouterId;
using Mpls::SegmentRouting::ProtectionSrlg;
using Routing::Fib::RouteType;
using Testbed::adjacencyOver;
using Testbed::text;
using testing::ElementsAre;
using testing::IsEmpty;
using Zonet::AddressFamily;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;
using Mode = Mpls::SegmentRouting::FrrProtectionMode;

// Instance 9 comes back in the topology ids that the IS-IS tests expect.
RouterId router(uint8_t n) { return Testbed::Igp::isis(n, 9); }

const IpGenPrefix kD("192.0.2.3/32"), kOther("192.0.2.33/32"), kD6("2001:db8::3/128");
const FibVia kE1{IpGenAddr("198.51.100.2"), IntfId("Ethernet1")}, kE4{IpGenAddr("198.51.100.6"), IntfId("Ethernet4")};
const FibVia kE1v6{IpGenAddr("fe80::2"), IntfId("Ethernet1")};
const std::string kR2 = "0000.0000.0002", kR3 = "0000.0000.0003", kR4 = "0000.0000.0004";

// Router 1, with router 2 behind Ethernet1 and router 4 behind Ethernet4.
class RequestTest : public testing::Test {
 protected:
  // igpStatus is declared before ctx, so it exists already when this initializer reads it.
  explicit RequestTest(const char* igp = "isis") : ctx(Lumo::make<SrIgpContext>(*srIgpMplsSource(igp), igpStatus)) {
    ctx->srMemtabStatusIs(segments);
    ctx->srProtectedSegmentIs(Lumo::make<Memtab::SegmentRouting::ProtectedSegment>());
    ctx->adjacenciesIs({fib});
    igpStatus->routerIdIs(router(1));
    igpStatus->nhIpTableIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
    neighbourIs(kE1, router(2));
    neighbourIs(kE4, router(4));
    fecIs(41, {kE1});
    igpStatus->v4FrrEnabledIs(true);
  }

  // Only IS-IS gets IPv6 FECs; for OSPF the empty PrefixFecs keeps RootSm from that family. A
  // restart must end the old root first, since the assignment would otherwise build the new
  // machine while the old one still runs.
  void start() {
    const auto fecs = [] { return PrefixFecs{Lumo::make<FecConfigMap>(), Lumo::make<FecIdInfoTable>()}; };
    root = Kiv::machine<RootSm>(surroundings, ctx, fecs(), ctx->igpName() == "isis" ? fecs() : PrefixFecs());
  }
  void neighbourIs(const FibVia& via, const RouterId& id) { igpStatus->nhIpTable()->fibViaToIdIs(via, id); }
  void fecIs(uint64_t id, std::initializer_list<FibVia> vias) { fib->fecIs(adjacencyOver({id}, vias)); }
  static PrefixSegmentInfo info(Mode mode, uint8_t flags = PrefixSegmentInfo::kNode) {
    return {.flags = flags, .routerId = router(3), .level = 2, .needProtection = true, .protectionMode = mode};
  }
  // Writes segment and route, as a request needs both: the segment gives the destination and the
  // mode, the route gives the FEC with the next hop to avoid.
  void segmentIs(const IpGenPrefix& prefix, const PrefixSegmentInfo& segment, uint64_t fec = 41) {
    segments->prefixSegmentIs({prefix, segment});
    segments->srRouteIs({.prefix = prefix, .fecId = {fec}, .routeType = RouteType::isisLevel2});
  }
  // A protected one of this router, over Ethernet1.
  Ptr<Mpls::SegmentRouting::AdjacencySegment> adjacencyIs(Mode mode, const FibVia& via = kE1) {
    const auto segment = igpStatus->adjacencySegmentIs({{1012, true}, via.nextHop.af() == AddressFamily::ipv6});
    segment->rtridIs(router(1));
    segment->ngbRtridIs(router(2));
    segment->nexthopIs(via);
    segment->flagsIs({.backup = true, .isLocal = true});
    segment->levelIs(2);
    segment->protectionModeIs(mode);
    segment->initializedIs(true);
    return segment;
  }

  std::vector<Cspf::PathConfig> configs(const std::string& table = "ipv4/tilfaisis") {
    // Some tests call configs() just for this, to have the queued requests written.
    surroundings.scheduler->runUntilIdle();
    std::vector<Cspf::PathConfig> all;
    // A table that doesn't exist reads like one without requests.
    if (const auto config = memtab->entity<Cspf::Config>("te/cspf/config/vrf/default/" + table))
      for (const auto& request : config->pathConfig()) all.push_back(request);
    std::ranges::sort(all, {}, [](const auto& request) { return request.pathKey.id; });
    return all;
  }
  // "<id> <destination> <what it avoids>", by id.
  std::vector<std::string> requests(const std::string& table = "ipv4/tilfaisis") {
    std::vector<std::string> lines;
    for (const auto& [key, constraint, seq] : configs(table)) {
      // A request around the link sets excludeIntf, one around the neighbour sets excludeNode. For
      // Ethernet1 with router 2 behind it, the lines are "0 0000.0000.0003 Ethernet1" and "1
      // 0000.0000.0003 0000.0000.0002+Ethernet1".
      const auto& node = constraint.excludeNode;
      lines.push_back(text(key.id, ' ', key.dst, ' ', constraint.excludeIntf ? text(constraint.excludeIntf) : "",
                           node ? text(node.nodeId, '+', node.intf) : ""));
    }
    return lines;
  }
  Ptr<Cspf::Client> client(const std::string& name = "tilfaisis") const {
    return Lumo::cast<Cspf::Client>(surroundings.cspfClientDir->entityPtr(name));
  }

  const Ptr<Kiv::EntityManager> memtab = Lumo::make<Kiv::EntityManager>("Memtab", "Mpls");
  const Ptr<Kiv::Dir> exports = Lumo::make<Kiv::Dir>("topoDbExport");
  const Surroundings surroundings{memtab,
                                  Lumo::make<Zok::TaskScheduler>(),
                                  Lumo::make<Mpls::Config>(),
                                  Lumo::make<Routing::Hardware::Status>(),
                                  Lumo::make<Kiv::Dir>("client"),
                                  exports};
  const Ptr<Mpls::SegmentRouting::Status> igpStatus = Lumo::make<Mpls::SegmentRouting::Status>();
  const Ptr<Memtab::SegmentRouting::Status> segments = Lumo::make<Memtab::SegmentRouting::Status>();
  const Ptr<Memtab::FibGen::ForwardingStatus> fib = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  const Ptr<SrIgpContext> ctx;
  // Declared last, so that it is destroyed first, while the stores still exist.
  Ptr<RootSm> root;
};

TEST_F(RequestTest, EqualRequestsAreWrittenOnceAndStayForTheLastWhoHasThem) {
  segmentIs(kD, info(Mode::node));
  start();
  // Node mode asks for both, so that a repair around the link is there when none avoids the
  // neighbour.
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet1", "1 " + kR3 + " " + kR2 + "+Ethernet1"));
  EXPECT_EQ(configs()[0].constraint,
            (Cspf::PathConstraint{.excludeIntf = kE1.intf, .topoId = {Cspf::IgpSource::isis, 9, 2}, .requestType = 1}));
  EXPECT_EQ(configs()[0].refreshReqSeq, 1u);

  segmentIs(kOther, info(Mode::link));
  // Made as a local segment, then turned into one of router 3 before the scheduler runs. As such
  // it needs a path to router 3 around Ethernet1, which is just what kOther asks for.
  const auto remote = adjacencyIs(Mode::link);
  remote->rtridIs(router(3));
  remote->flagsIs({.backup = true});
  segments->prefixSegmentDel(kD);
  // Request 1 goes with kD, which alone had it; request 0 stays for kOther and the remote
  // adjacency.
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet1"));
  segments->srRouteDel(kOther);
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet1"));
  // A segment of both levels is asked for in level 1, so the topology id ends in 1 instead of 2.
  remote->levelIs(Mpls::SegmentRouting::kBothLevels);
  ASSERT_EQ(configs().size(), 1u);
  EXPECT_EQ(configs()[0].constraint.topoId, (Cspf::TopoId{Cspf::IgpSource::isis, 9, 1}));
  remote->protectionModeIs(Mode::none);
  EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(RequestTest, OnlyANodeSegmentAsksForItsRouter) {
  start();
  // Without the node flag, or with the anycast flag, the prefix itself is the destination. Several
  // routers may share an anycast address, so a single router id can't stand for it.
  segmentIs(kD, info(Mode::link, 0));
  segmentIs(kOther, info(Mode::link, PrefixSegmentInfo::kNode | PrefixSegmentInfo::kAnycast));
  EXPECT_THAT(requests(), ElementsAre("0 192.0.2.3/32 Ethernet1", "1 192.0.2.33/32 Ethernet1"));
}

TEST_F(RequestTest, RequestsFollowTheNextHopAndItsRouter) {
  start();
  // FEC 42 isn't in the FIB yet, so there is no next hop to avoid. With two next hops there is no
  // request either; they appear when one is left.
  segmentIs(kD, info(Mode::node), 42);
  EXPECT_THAT(requests(), IsEmpty());
  fecIs(42, {kE1, kE4});
  EXPECT_THAT(requests(), IsEmpty());
  fecIs(42, {kE4});
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4", "1 " + kR3 + " " + kR4 + "+Ethernet4"));
  // The request around the node needs the neighbour's id and goes; the one around the link doesn't
  // and keeps id 0.
  igpStatus->nhIpTable()->fibViaToIdDel(kE4);
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4"));
  // The entry has the same address on another interface, and that is enough to find the router.
  // The request still avoids Ethernet4, and gets id 2, as id 1 isn't given out again.
  neighbourIs({kE4.nextHop, IntfId("DynamicTunnel7")}, router(4));
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4", "2 " + kR3 + " " + kR4 + "+Ethernet4"));

  igpStatus->nhIpTableIs(nullptr);
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4"));
  // Filled before it is set, so the entry must be found without a change in the new table.
  const auto filled = Lumo::make<Mpls::IntfIpToRouterIdMappingTable>();
  filled->fibViaToIdIs(kE4, router(2));
  igpStatus->nhIpTableIs(filled);
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4", "3 " + kR3 + " " + kR2 + "+Ethernet4"));

  segments->srRouteIs({.prefix = kD, .fecId = {42}, .routeType = RouteType{99}});
  EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(RequestTest, ADeferredRouteKeepsItsRequests) {
  start();
  segmentIs(kD, info(Mode::link));
  const auto before = requests();
  fecIs(42, {kE4});
  // FEC 42 leads over Ethernet4, yet the deferred route must not move the requests. The same route
  // without the flag does.
  segments->srRouteIs({.prefix = kD, .fecId = {42}, .routeType = RouteType::isisLevel2, .deferred = true});
  EXPECT_EQ(requests(), before);
  segments->srRouteIs({.prefix = kD, .fecId = {42}, .routeType = RouteType::isisLevel2});
  EXPECT_THAT(requests(), ElementsAre("1 " + kR3 + " Ethernet4"));
}

TEST_F(RequestTest, SharedRisksArePartOfTheRequest) {
  start();
  const auto adjacency = adjacencyIs(Mode::link);
  // With each setting goes the expected srlgStrict. For none it stays unset, and excludeSrlg is
  // false.
  const std::pair<ProtectionSrlg, std::optional<bool>> cases[] = {
      {ProtectionSrlg::exclude, false}, {ProtectionSrlg::strict, true}, {ProtectionSrlg::none, std::nullopt}};
  for (const auto& [srlg, strict] : cases) {
    auto segment = info(Mode::link);
    segment.protectionSrlg = srlg;
    segmentIs(kD, segment);
    adjacency->protectionSrlgIs(srlg);
    ASSERT_EQ(configs().size(), 2u);
    for (const auto& request : configs()) {
      EXPECT_EQ(request.constraint.excludeSrlg, strict.has_value());
      EXPECT_EQ(request.constraint.srlgStrict, strict);
    }
  }
}

TEST_F(RequestTest, AFlexibleAlgorithmAsksWithItsOwnConstraint) {
  start();
  Cspf::PathConstraint stored{.topoId = {Cspf::IgpSource::isis, 9, 2}, .requestType = 4};
  for (const uint8_t algo : {128, 129}) {
    segments->prefixSegmentWithAlgoIs({{kD, algo}, info(Mode::link)});
    segments->srRouteForPfxAlgoIs({.prefixAlgo = {kD, algo}, .fecId = {41}, .routeType = RouteType::isisLevel2});
    // The segments have level 2, so constraints stored under 1 don't serve them. Requests come
    // only with those stored under 2.
    segments->flexAlgoConstraintIs({{1, algo, 9}, stored});
  }
  EXPECT_THAT(requests(), IsEmpty());
  for (const uint8_t algo : {128, 129}) segments->flexAlgoConstraintIs({{2, algo, 9}, stored});
  // Destination and interface are equal, but the algorithm is part of the constraint, so the two
  // requests aren't merged.
  EXPECT_EQ(requests().size(), 2u);

  segments->flexAlgoConstraintDel({2, 128, 9});
  // The expected request is the stored constraint, request type included, plus the interface to
  // avoid and the algorithm.
  stored.excludeIntf = kE1.intf;
  stored.algo = 129;
  ASSERT_EQ(configs().size(), 1u);
  EXPECT_EQ(configs()[0].constraint, stored);
}

TEST_F(RequestTest, WhatKeepsAnAdjacencySegmentFromBeingProtected) {
  using Segment = Mpls::SegmentRouting::AdjacencySegment;
  // Each entry spoils one condition of a segment that otherwise makes two requests, so an empty
  // result is due to that condition alone.
  const std::pair<const char*, void (*)(Segment&)> cases[] = {
      {"not initialized", [](Segment& s) { s.initializedIs(false); }},
      {"no neighbour", [](Segment& s) { s.ngbRtridDelAll(); }},
      {"two neighbours", [](Segment& s) { s.ngbRtridIs(router(4)); }},
      {"no B flag", [](Segment& s) { s.flagsIs({.isLocal = true}); }},
      {"local to another router", [](Segment& s) { s.rtridIs(router(3)); }},
      {"no level", [](Segment& s) { s.levelIs(0); }},
      {"two next hops", [](Segment& s) { s.nexthopIs(kE4); }},
      {"an adjacency that is not in the FIB", [](Segment& s) { s.fecIdIs({42}); }},
  };
  start();
  for (const auto& [what, spoil] : cases) {
    igpStatus->adjacencySegmentDelAll();
    const auto segment = adjacencyIs(Mode::node);
    EXPECT_EQ(requests().size(), 2u) << what;
    spoil(*segment);
    EXPECT_THAT(requests(), IsEmpty()) << what;
  }
  // The segment of the last case gets its FEC, and the next hop to avoid now comes from there
  // instead of from the segment's own field. Eight cases with two requests each have used the ids
  // 0 to 15, hence 16 and 17.
  fecIs(42, {kE4});
  EXPECT_THAT(requests(), ElementsAre("16 " + kR2 + " " + kR4 + "+Ethernet4", "17 " + kR2 + " Ethernet4"));
  // Without the id of this router, the segment no longer counts as a local one.
  igpStatus->routerIdDelAll();
  EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(RequestTest, EachFamilyHasItsOwnRequests) {
  igpStatus->v6FrrEnabledIs(true);
  start();
  segmentIs(kD, info(Mode::link));
  // The router behind this via isn't known yet, so only the request around the link appears. The
  // table entry that follows has no weight, and is found for the via with weight 5 all the same.
  adjacencyIs(Mode::node, {kE1v6.nextHop, kE1v6.intf, /*weight=*/5});
  EXPECT_THAT(requests("ipv6/tilfaisis"), ElementsAre("0 " + kR2 + " Ethernet1"));
  neighbourIs(kE1v6, router(2));
  EXPECT_EQ(requests("ipv6/tilfaisis").size(), 2u);
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet1"));

  igpStatus->v4FrrEnabledIs(false);
  EXPECT_THAT(requests(), IsEmpty());
  EXPECT_EQ(requests("ipv6/tilfaisis").size(), 2u);
  ASSERT_TRUE(client());
  EXPECT_TRUE(client()->initialized() && client()->vrf("default") && client()->addressFamily(AddressFamily::ipv6));
  EXPECT_FALSE(client()->addressFamilyHas(AddressFamily::ipv4));
  root = nullptr;
  EXPECT_THAT(requests("ipv6/tilfaisis"), IsEmpty());
  EXPECT_FALSE(client());
}

TEST_F(RequestTest, WhereEachFamilyHasItsAdjacenciesOnlyTheOwnCount) {
  const auto ipv4 = Lumo::make<Memtab::Fib::ForwardingStatus>();
  const auto ipv6 = Lumo::make<Memtab::Fib6::ForwardingStatus>();
  ctx->adjacenciesIs({nullptr, ipv4, ipv6});
  igpStatus->v6FrrEnabledIs(true);
  start();
  // Both families use FEC id 41, so a lookup in the wrong table would show as the wrong interface
  // or as a request that comes too early.
  ipv4->fecIs(adjacencyOver({41}, {kE4}));
  segmentIs(kD, info(Mode::link));
  segmentIs(kD6, info(Mode::link));
  EXPECT_THAT(requests("ipv6/tilfaisis"), IsEmpty());
  ipv6->fecIs(adjacencyOver({41}, {kE1v6}));
  EXPECT_THAT(requests("ipv6/tilfaisis"), ElementsAre("0 " + kR3 + " Ethernet1"));
  EXPECT_THAT(requests(), ElementsAre("0 " + kR3 + " Ethernet4"));
}

// Ids start from 0 again each time, so only the number tells a late answer from the right one.
TEST_F(RequestTest, NoRequestHasTheSequenceNumberOfAnEarlierOne) {
  segmentIs(kD, info(Mode::link));
  start();
  EXPECT_EQ(configs().at(0).refreshReqSeq, 1u);
  // Both changes come before the scheduler runs, so it is the deferred task that enables the
  // family again. RootSm has remembered 1, and the request gets 2.
  igpStatus->v4FrrEnabledIs(false);
  igpStatus->v4FrrEnabledIs(true);
  EXPECT_EQ(configs().at(0).refreshReqSeq, 2u);

  // Ends the machine without a withdrawal, as a crash would. The new RootSm remembers 0, so the 2
  // must be learnt from the request left in the store.
  Kiv::abandon(std::move(root));
  ASSERT_EQ(configs().size(), 1u);
  start();
  EXPECT_EQ(configs().at(0).refreshReqSeq, 3u);

  // The stored answer carries 41, more than the 3 of the last request, so the next number must be
  // 42.
  memtab->entity<Cspf::Status>("te/cspf/status/vrf/default/ipv4/tilfaisis")
      ->pathStatusIs({configs()[0].pathKey, 5, 41});
  root = nullptr;
  start();
  EXPECT_EQ(configs().at(0).refreshReqSeq, 42u);
}

TEST_F(RequestTest, WhatACrashLeavesGoesWhenFastRerouteIsOffByThen) {
  segmentIs(kD, info(Mode::link));
  for (const bool withRoot : {true, false}) {
    igpStatus->v4FrrEnabledIs(true);
    start();
    ctx->srProtectedSegment()->protectedPfxSegmentIs({kOther});
    configs();
    Kiv::abandon(std::move(root));
    igpStatus->v4FrrEnabledIs(false);
    ASSERT_TRUE(client());
    ASSERT_EQ(requests().size(), 1u);

    // A RootSm that finds fast reroute off and the free function must leave the stores in the same
    // state.
    withRoot ? start() : withdrawLeftovers(surroundings, Cspf::IgpSource::isis, *ctx->srProtectedSegment());
    EXPECT_THAT(requests(), IsEmpty());
    EXPECT_FALSE(client());
    EXPECT_EQ(ctx->srProtectedSegment()->protectedPfxSegments(), 0u);
    root = nullptr;
  }
}

TEST_F(RequestTest, ASegmentLosesItsProtectionWhileItsRequestIsWritten) {
  start();
  // Deletes the segment from within the write, so the request must go although its segment
  // vanished while it was being published.
  const auto reader = Testbed::onChange<Cspf::Config::pathConfigAttr>(
      memtab->entity<Cspf::Config>("te/cspf/config/vrf/default/ipv4/tilfaisis"),
      [&] { segments->prefixSegmentDel(kD); });
  segmentIs(kD, info(Mode::link));
  EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(RequestTest, FastRerouteGoesOffWhileWhatACrashLeftIsWithdrawn) {
  segmentIs(kD, info(Mode::link));
  start();
  configs();
  Kiv::abandon(std::move(root));
  // Switches fast reroute off as soon as the leftover table changes, while the restarted machine
  // is still at work on it.
  const auto reader = Testbed::onChange<Cspf::Config::pathConfigAttr>(
      memtab->entity<Cspf::Config>("te/cspf/config/vrf/default/ipv4/tilfaisis"),
      [&] { igpStatus->v4FrrEnabledIs(false); });
  start();
  EXPECT_THAT(requests(), IsEmpty());
  igpStatus->v4FrrEnabledIs(true);
  // requests() has let endedTask_ run, so the family is enabled within the setter. client() itself
  // runs no queued work.
  EXPECT_TRUE(client());
}

TEST_F(RequestTest, WithoutOspfTheClientHasNoIgpInItsName) {
  const Kiv::ToggleHeld off("OspfTilfa", "rivet.json", false);
  segmentIs(kD, info(Mode::link));
  start();
  // IS-IS now uses the client name without an IGP, so withdrawing for OSPF must not touch that
  // client.
  withdrawLeftovers(surroundings, Cspf::IgpSource::ospf, *Lumo::make<Memtab::SegmentRouting::ProtectedSegment>());
  EXPECT_TRUE(client("tilfa"));
  EXPECT_EQ(requests("ipv4/tilfa").size(), 1u);
}

TEST_F(RequestTest, ValidationFollowsTheExportsOfItsIgpAndFamily) {
  const auto table = Lumo::make<MvConfigMemtabTable>();
  const auto sm = Kiv::machine<TopoDbExportSm>(memtab, exports, Cspf::IgpSource::isis, AddressFamily::ipv6, table);
  const auto exportIs = [&](const std::string& name, Cspf::TopoId topoId, AddressFamily af = AddressFamily::ipv6) {
    const auto path =
        Lumo::cast<Routing::Topology::ExportPath>(exports->createEntity("Routing::Topology::ExportPath", name));
    path->topoIdIs(topoId);
    path->afIs(af);
    path->exportNameIs(name);
    // Flipped instead of set, so that another call for the same name is a change too.
    path->updateCompleteIs(!path->updateComplete());
  };
  const auto config = [&](const std::string& end) {
    return memtab->entity<const Cspf::MicroloopValidationConfig>("routing/isis/microloopValidationConfig/ip6/" + end);
  };
  const Cspf::TopoId first{Cspf::IgpSource::isis, 1, 2}, second{Cspf::IgpSource::isis, 1, 1};
  // Another IGP, another family and an entity that is no ExportPath must all leave the table
  // empty.
  exportIs("ospf", {Cspf::IgpSource::ospf, 1, 2});
  exportIs("v4", first, AddressFamily::ipv4);
  exports->createEntity("Kiv::Dir", "stranger");
  exports->deleteEntity("stranger");
  EXPECT_EQ(table->mvConfigs(), 0u);

  // Of two exports for one topology, b is used here. When b moves to the second topology, the
  // first falls back to a, and without a it has no entry.
  exportIs("a", first);
  exportIs("b", first);
  ASSERT_TRUE(config("1/2/b"));
  EXPECT_EQ(table->mvConfig(first), config("1/2/b"));
  exportIs("b", second);
  EXPECT_EQ(table->mvConfig(first), config("1/2/a"));
  EXPECT_EQ(table->mvConfig(second), config("1/1/b"));
  exports->deleteEntity("a");
  EXPECT_FALSE(table->mvConfigHas(first));
}

class OspfRequestTest : public RequestTest {
 protected:
  OspfRequestTest() : RequestTest("ospf") {}
};

TEST_F(OspfRequestTest, RoutersGoByTheirAddressesAndThereIsNoIpv6) {
  neighbourIs(kE1, RouterId::ospf(IpGenAddr("2.2.2.2"), 7));
  // For OSPF the anycast flag doesn't make the prefix the destination, unlike in the IS-IS test.
  auto segment = info(Mode::node, PrefixSegmentInfo::kNode | PrefixSegmentInfo::kAnycast);
  segment.routerId = RouterId::ospf(IpGenAddr("3.3.3.3"), 7);
  segments->prefixSegmentIs({kD, segment});
  // 70000 doesn't fit in 16 bits; cut to them, it would come back as 4464 in the topology id.
  segments->srRouteIs({.prefix = kD, .fecId = {41}, .routeType = RouteType::ospfInterArea, .topoWord = 70000});
  // An IPv6 segment and the IPv6 flag are both there, so it is the empty PrefixFecs that keeps the
  // family out.
  segmentIs(kD6, segment);
  start();
  igpStatus->v6FrrEnabledIs(true);
  EXPECT_THAT(requests("ipv4/tilfaospf"), ElementsAre("0 3.3.3.3 Ethernet1", "1 3.3.3.3 2.2.2.2+Ethernet1"));
  EXPECT_EQ(configs("ipv4/tilfaospf")[0].constraint.topoId, (Cspf::TopoId{Cspf::IgpSource::ospf, 7, 70000}));
  EXPECT_FALSE(client("tilfaospf")->addressFamilyHas(AddressFamily::ipv6));
}

}  // namespace
