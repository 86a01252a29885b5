/*
 * The whole agent runs here as router R1 of a small ring, and the tests check which backup paths
 * its label routes get. A test writes IGP state, lets the agent publish its path requests, answers
 * them with an index and supplies the path result under that index. way() then follows a label's
 * route into its tunnel and puts primary and backup into words. The agent works asynchronously, so
 * a change has to settle before its effect is checked. TiLfaFailureTest adds the time after a link
 * failure, when routes must outlast lost state for a limited time, and TiLfaEndsTest adds crashes,
 * restarts and switchovers with few and many prefixes.
 */
#include <gmock/gmock.h>

#include "platform/cspf/TopologyExport.h"
#include "platform/kiv/value/Text.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "testbed/Observer.h"
#include "testbed/Published.h"
#include "testbed/Refill.h"
#include "testbed/RepairRing.h"

namespace MplsAgent {
namespace {

using Memtab::Fib::FecId;
using Memtab::SegmentRouting::PrefixSegmentInfo;
using Testbed::Lines;
using Testbed::RepairRing;
using Testbed::text;
using testing::EndsWith;
using testing::IsEmpty;
using Tunnel::TunnelTable::TunnelId;
using Mode = RepairRing::Mode;

// R1's labels for R3 and for its link to R2, and what they do when they are protected and when not.
constexpr uint32_t kToR3 = 100033, kLink = 1012;
// A label is the base of the reading router's global block plus the index of the segment. Router n
// has base n * 100000, and its node segment has index 30 + n. So R2 reads 200033 for R3, R4 reads
// 400035 for R5, and R6 reads 600033 for R3. In between, 5056 is R5's adjacency segment towards
// R6.
constexpr char kProtected[] = "pop, then 200033 on Ethernet1 or 400035/5056/600033 on Ethernet4";
constexpr char kPlain[] = "swap 200033 to 198.51.100.2 on Ethernet1";
// Label 3 is implicit null: over the link itself R2 gets the packet without a further label. The
// backup has to end at R2, which has index 32, hence 600032 where R3's segment has 600033.
constexpr char kLinkProtected[] = "pop, then 3 on Ethernet1 or 400035/5056/600032 on Ethernet4";
constexpr char kLinkPlain[] = "pop to 198.51.100.2 on Ethernet1";

// The whole agent as R1 of the ring, judged by what it publishes.
struct TiLfaTest : testing::Test, Testbed::Router {
  // The members, and so the ring and the mount of the backup tunnels, are built before this body
  // runs. MPLS routing is switched on before the agent starts, so it finds the setting in place.
  TiLfaTest() {
    config->mplsRoutingIs(true);
    start();
  }

  void settle() { runFor(6); }  // the outputs let go of nothing in the first five seconds
  // R3's node segment is protected, and so is whatever else has asked for it.
  void protectR3(const RepairRing& family) {
    family.publish();
    // Room enough for the three labels of the backup.
    // TheServiceLabelTakesItsPlaceInTheHardwaresStack looks for the limit.
    family.labelStackSizeIs(6);
    family.fastRerouteIs(true);
    family.protect({family.loopback(3)}, Mode::link);
    family.cspf.resultIs(family.result(11));
    answer(family);
  }
  // The first settle() gives the agent time to publish its requests, which answerAllWith() then
  // answers; the second lets it act on the answers. The index merely refers to a result, so an
  // index without one, such as 13 in some tests, leaves the segments without a repair.
  void answer(const RepairRing& family, Cspf::Lfa::PqIdx index = 11) {
    settle();
    family.answerAllWith(index);
    settle();
  }

  // The tunnel into which the label's only via leads, if it does; and what the route has done to the packet by then.
  std::pair<TunnelId, std::string> entrance(uint32_t label) const {
    // A route can lead into a tunnel in two ways. Hardware that points to adjacencies gets a FEC
    // id, which is compared with the id derived from each tunnel. Otherwise the via's interface is
    // that of the tunnel and yields the tunnel id. With several vias, or a FEC id that belongs to
    // no tunnel, the returned id is empty.
    const auto viaSet = transit->viaSet(transit->lfibRoute({label}).viaSetKey);
    if (viaSet.viaKeys() != 1) return {};
    if (const auto via = transit->extFecViaFind(viaSet.viaKey()[0])) {
      for (const auto& tunnel : backups->entry())
        if (FecId::tunnelIdToFecId(tunnel.tunnelId.value) == via->fecId)
          return {tunnel.tunnelId, text(via->labelAction, " by FEC id")};
      return {};
    }
    const auto via = transit->mplsVia(viaSet.viaKey()[0]);
    const bool pops = via.labelAction == Zonet::MplsLabelAction::pop;
    return {{Zonet::DynamicTunnelIntfId::tunnelId(via.intf)}, pops ? "pop" : text("swap ", via.labelStack)};
  }
  // An empty tunnel id means an unprotected route, which is described by its via set. "missing
  // tunnel" is a different case: the route names a tunnel that has no entry, so its packets would
  // be lost.
  std::string way(uint32_t label) const {
    const auto route = transit->lfibRouteFind({label});
    if (!route) return "no route";
    const auto [tunnelId, action] = entrance(label);
    if (!tunnelId) return Testbed::describe(*transit, route->viaSetKey);
    const auto tunnel = backups->entryFind(tunnelId);
    if (!tunnel) return "missing tunnel";
    return text(action, ", then ", tunnel->via.labelOperation.labelStack, " on ", tunnel->via.intf, " or ",
                tunnel->backupVia.labelOperation.labelStack, " on ", tunnel->backupVia.intf);
  }
  // The comma operator runs settle() to its end before way() reads the tables.
  std::string settledWay(uint32_t label) { return settle(), way(label); }
  Lines published() const {
    Lines lines;
    for (const auto show : {Testbed::labelRoutes, Testbed::tunnels, Testbed::cspfRequests, Testbed::protectedSegments})
      lines.merge(show(*this));
    return lines;
  }

  const RepairRing ring{*this};
  const Mpls::SegmentRouting::PrefixAlgoKey r3{ring.loopback(3)};
  const Kiv::Ptr<const Tunnel::TunnelTable::TiLfaTunnelTable> backups =
      shared<Tunnel::TunnelTable::TiLfaTunnelTable>("tunnel/tunnelTable/tiLfa");
};

// The IPv6 state is recorded while that family is alone. Once IPv4 has come and gone, the
// protected segments and requests must equal that record.
TEST_F(TiLfaTest, FastRerouteGoesOffAndOnForOneFamily) {
  const RepairRing ring6(*this, Mpls::Protocol::isis, Zonet::AddressFamily::ipv6);
  ring.protectedAdjacencyIs(kLink);
  ring6.protectedAdjacencyIs(1112);
  protectR3(ring6);
  const Lines onlyIpv6 = Testbed::protectedSegments(*this), requests = Testbed::cspfRequests(*this);
  // R3's node segment and the adjacency segment 1112.
  EXPECT_EQ(onlyIpv6.size(), 2u);
  protectR3(ring);
  EXPECT_EQ(way(kToR3), kProtected);
  EXPECT_EQ(way(kLink), kLinkProtected);

  // Both families share the tunnel table, so what IPv4 withdraws must not touch IPv6. The IPv6
  // labels follow the same pattern with index 60 + n: 200063 for R3, 400065 for R5, 600062 for R2.
  ring.fastRerouteIs(false);
  EXPECT_EQ(settledWay(kToR3), kPlain);
  EXPECT_EQ(way(kLink), kLinkPlain);
  EXPECT_EQ(way(100063), "pop, then 200063 on Ethernet1 or 400065/5156/600063 on Ethernet4");
  EXPECT_EQ(way(1112), "pop, then 3 on Ethernet1 or 400065/5156/600062 on Ethernet4");
  EXPECT_EQ(backups->entrys(), 2u);
  EXPECT_EQ(Testbed::protectedSegments(*this), onlyIpv6);
  EXPECT_EQ(Testbed::cspfRequests(*this), requests);

  // The requests are made anew, and the old answers do not count for them even though result 11 is
  // still there. The route therefore stays plain until answer() replies to the new requests.
  ring.fastRerouteIs(true);
  EXPECT_EQ(settledWay(kToR3), kPlain) << "the answers that still stand are to the former requests";
  answer(ring);
  EXPECT_EQ(way(kToR3), kProtected);
  EXPECT_EQ(way(kLink), kLinkProtected);
}

TEST_F(TiLfaTest, MplsGoesOffAndOnWhileOneFamilyWithdrawsItsRequests) {
  const RepairRing ring6(*this, Mpls::Protocol::isis, Zonet::AddressFamily::ipv6);
  protectR3(ring6);
  const Lines requests = Testbed::cspfRequests(*this);
  protectR3(ring);
  // Fires when the path requests of the IPv4 client change, so MPLS goes off and on right in the
  // middle of the withdrawal that the next statement starts. What is left of the former run must
  // not take the IPv6 client or its requests along.
  const auto reader = Testbed::onChange<Cspf::Config::pathConfigAttr>(ring.cspf.config, [&] {
    config->mplsRoutingIs(false);
    config->mplsRoutingIs(true);
  });
  ring.fastRerouteIs(false);
  settle();
  EXPECT_THAT(Testbed::cspfRequests(*this), testing::Contains("CSPF client tilfaisis for ipv6"));
  // The IPv4 requests are gone and the IPv6 ones are back, so the count is that of IPv6 alone.
  EXPECT_EQ(Testbed::cspfRequests(*this).size(), requests.size());
}

TEST_F(TiLfaTest, FastRerouteGoesOffAndOnWhileAnAnswerIsWorkedOn) {
  protectR3(ring);
  // Takes the protection away, so that the next good answer changes the protected segment and sets
  // off the reader below.
  answer(ring, 13);  // no such result
  bool flipped = false;
  const auto reader = Testbed::onChange<Memtab::SegmentRouting::ProtectedSegment::protectedPfxSegmentAttr>(
      ring.igp.protectedSegments, [&] {
        // The flag is set before fast reroute is toggled. Changes to the segment that the toggling
        // itself causes then return here instead of toggling once more.
        if (std::exchange(flipped, true)) return;
        ring.fastRerouteIs(false);
        ring.fastRerouteIs(true);
      });
  answer(ring);
  // Without this check the test would also pass if the reader had not fired at all. The answer
  // after it is for the requests made since the toggling.
  ASSERT_TRUE(flipped);
  answer(ring);
  EXPECT_EQ(way(kToR3), kProtected);
}

TEST_F(TiLfaTest, OspfProtectsItsPrefixes) {
  const RepairRing ospf(*this, Mpls::Protocol::ospf);
  protectR3(ospf);
  EXPECT_EQ(way(kToR3), kProtected);
  EXPECT_EQ(Testbed::protectedSegments(*this), Lines{"ospf prefix segment 192.0.2.3/32 is protected"});

  // With the instance gone, none of the four kinds of output that published() gathers may remain.
  ospf.igp.disable();
  settle();
  EXPECT_THAT(published(), IsEmpty());
}

// R5 and R6 get a second link, with adjacency segment 5057, and the path result names that link.
// Algorithm 128 must use 5057, since the other link may not meet its constraint, while the default
// algorithm stays with 5056. The indexes for algorithm 128 are 133 for R3 and 135 for R5, which
// gives 400135 and 600133.
TEST_F(TiLfaTest, OnlyAFlexibleAlgorithmKeepsToTheLinkOfItsPath) {
  const Mpls::SegmentRouting::PrefixAlgoKey flexR3{r3.prefix, 128};
  ring.igp.tables->flexAlgoConstraintIs({{2, 128, 9}, {.topoId = ring.topology}});
  ring.igp.prefixSegmentIs(flexR3, {{133}, PrefixSegmentInfo::kNode, ring.router(3), 2});
  ring.igp.prefixSegmentIs({ring.loopback(5), 128}, {{135}, PrefixSegmentInfo::kNode, ring.router(5), 2});
  ring.igp.routeIs(flexR3, ring.overR2);
  ring.protect(flexR3, Mode::link);
  ring.connectorIs({5057, true}, 5, 6, 2);
  protectR3(ring);

  Cspf::Lfa::PqInfo overSecondLink = ring.result(11);
  overSecondLink.link = {ring.link(5, 6, 2)};
  ring.cspf.resultIs(overSecondLink);
  EXPECT_EQ(settledWay(100133), "pop, then 200133 on Ethernet1 or 400135/5057/600133 on Ethernet4");
  EXPECT_EQ(way(kToR3), kProtected);

  // Held before the restart, so that the new agent starts with the toggle off. The flexible
  // algorithm then takes 5056 like the default one.
  const Kiv::ToggleHeld off("TilfaFlexAlgoParallelLinkSupport", "rivet.json", false);
  restart();
  answer(ring);
  EXPECT_EQ(way(100133), "pop, then 200133 on Ethernet1 or 400135/5056/600133 on Ethernet4");
}

TEST_F(TiLfaTest, APathThatSharesTheRiskGoesAtOnceAndALateAnswerBringsItNotBack) {
  protectR3(ring);
  // Kept from before the constraint changes, so that an answer to this outdated request can be
  // sent later on.
  const Cspf::PathConfig former = ring.cspf.requests().at(0);
  // The standing path was computed without regard to shared risks and may share one with
  // Ethernet1. The route therefore drops it at once instead of waiting for a new answer.
  ring.protect(r3, Mode::link, RepairRing::Srlg::strict);
  EXPECT_EQ(settledWay(kToR3), kPlain);
  EXPECT_THAT(Testbed::cspfRequests(*this), testing::Contains(EndsWith("without Ethernet1, nor its risks")));

  ring.cspf.resultIs(ring.result(12));
  // Index 12 has a valid result, but the answer is to the former request and must not bring a path
  // back.
  ring.cspf.answerIs(former, 12);
  EXPECT_EQ(settledWay(kToR3), kPlain);
  // An answer may name an index before the result for it exists. The route stays plain until
  // result 13 arrives, and then gets its path through R6 alone: 400036, then 600033.
  answer(ring, 13);  // before its result
  EXPECT_EQ(way(kToR3), kPlain);
  ring.cspf.resultIs(ring.result(13, {6}));
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 400036/600033 on Ethernet4");
}

TEST_F(TiLfaTest, AnIndexThatIsUsedAgainGivesNoRouteTheFormerPath) {
  protectR3(ring);
  // The answers go first and the result after them, so that index 11 is free before it is used for
  // another path.
  ring.cspf.status->pathStatusDelAll();
  settle();
  ring.cspf.resultDel(11);
  settle();

  // The smallest slice makes the agent stop as often as it can, so that the states in between can
  // be seen. The answer names index 11 before its new result is there, which is when a remembered
  // path could slip in.
  host.scheduler()->sliceIs(1);
  ring.answerAllWith(11);
  runNext();
  ring.cspf.resultIs(ring.result(11, {5}));
  // The new path goes through R5 alone and has two labels, 400035 and 500033. The former one had
  // three, so a stack of another size in any turn would give the old path away.
  while (runNext())
    for (const auto& tunnel : backups->entry()) EXPECT_EQ(tunnel.backupVia.labelOperation.labelStack.size(), 2u);
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 400035/500033 on Ethernet4");
}

// Index 336 is a segment that R3 owns, so R1 reaches it by way of R3 and can use the repair path
// of R3's node segment. No further path request is needed; R6 reads 600336 at the end of the
// backup.
TEST_F(TiLfaTest, AnotherRoutersGlobalAdjacencyIsRepairedTowardsItsOwner) {
  ring.igp.adjacencySegmentIs(
      {{336}}, {.owner = ring.router(3), .neighbour = ring.router(6), .fecId = ring.overR2, .protection = Mode::link});
  protectR3(ring);
  EXPECT_EQ(ring.cspf.requests().size(), 1u) << "that of R3's node segment";
  EXPECT_EQ(way(100336), "pop, then 200336 on Ethernet1 or 400035/5056/600336 on Ethernet4");
  // R6 now has the same base as R2, so both read 200336 for the segment. One swap before the
  // tunnel serves primary and backup, and the tunnel has to add just 400035 and 5056. Nothing in
  // it depends on the prefix any more, so R3's route shares it.
  ring.igp.globalBlockIs(ring.router(6), {200000, 1000});
  EXPECT_EQ(settledWay(100336), "swap 200336, then 3 on Ethernet1 or 400035/5056 on Ethernet4");
  EXPECT_EQ(entrance(100336).first, entrance(kToR3).first);

  // The primary path now leaves by Ethernet4, which the backup used. The repair around Ethernet1
  // no longer applies, and the last tunnel goes.
  ring.fib.adjacencyIs(ring.overR2, {ring.toR4});
  EXPECT_EQ(settledWay(100336), "swap 400336 to 198.51.100.6 on Ethernet4");
  EXPECT_EQ(backups->entrys(), 0u);
}

TEST_F(TiLfaTest, AGlobalAdjacencyWithALabelValueFollowsTheSrgbOfItsQNode) {
  // 7010 is a label value, not an index, so no base is added to it: R2 gets 7010 as well. The
  // repair nevertheless needs the global block of R6, and the route is plain while R6 has none.
  ring.igp.adjacencySegmentIs(
      {{7010, true}},
      {.owner = ring.router(3), .neighbour = ring.router(6), .fecId = ring.overR2, .protection = Mode::link});
  protectR3(ring);
  const std::string repaired = way(7010);
  // Makes sure that the text kept above describes a tunnel; otherwise the last comparison could
  // hold for a route without protection.
  ASSERT_TRUE(entrance(7010).first);
  ring.igp.tables->globalBlockDel(ring.router(6));
  EXPECT_EQ(settledWay(7010), "swap 7010 to 198.51.100.2 on Ethernet1");
  ring.igp.globalBlockIs(ring.router(6), {600000, 1000});
  EXPECT_EQ(settledWay(7010), repaired);
}

// With this hardware a route can name a FEC id instead of its own via, provided that the label
// need not be swapped. At first R2 reads 200033 where R1 reads 100033, so R3's route keeps the
// ordinary form.
TEST_F(TiLfaTest, HardwareThatPointsToAdjacenciesPointsToTheTunnel) {
  ring.hardware->lfibOptimizationSupportedIs(true);
  config->optimizeLfibRoutesIs(true);
  config->optimizeSrTunnelsIs(true);
  ring.igp.adjacencySegmentIs(
      {{336}}, {.owner = ring.router(3), .neighbour = ring.router(6), .fecId = ring.overR2, .protection = Mode::link});
  protectR3(ring);
  EXPECT_EQ(way(kToR3), kProtected) << "a swap to another label has no such form";

  // The interface of the first via of the first SR tunnel. It must lead into the same backup
  // tunnel as the label route, and back to the adjacency when the repair ends.
  const auto srTunnel = [&] {
    const auto table = shared<Tunnel::TunnelTable::SrTunnelTableBase>("tunnel/tunnelTable/isisSr");
    return (*table->entry().begin()).via[0].intf;
  };
  const struct {
    uint32_t srgbOfQ;
    const char *prefix, *adjacency;
  } cases[] = {
      {600000, "pop by FEC id, then 100033 on Ethernet1 or 400035/5056/600033 on Ethernet4",
       "then 100336 on Ethernet1 or 400035/5056/600336 on Ethernet4"},
      {100000, "forward by FEC id, then 3 on Ethernet1 or 400035/5056 on Ethernet4",
       "then 3 on Ethernet1 or 400035/5056 on Ethernet4"},
  };
  // R2 now has R1's base, so 100033 means the same to both. In the first case R6 reads 600033, so
  // the label is popped and the tunnel pushes the one that fits each path. In the second R6 reads
  // 100033 too, so the label stays on the packet and the tunnel adds only the repair labels.
  ring.igp.globalBlockIs(ring.router(2), {100000, 1000});
  for (const auto& [srgbOfQ, prefix, adjacency] : cases) {
    ring.igp.globalBlockIs(ring.router(6), {srgbOfQ, 1000});
    EXPECT_EQ(settledWay(kToR3), prefix);
    EXPECT_THAT(way(100336), EndsWith(adjacency));
    EXPECT_EQ(Zonet::DynamicTunnelIntfId::tunnelId(srTunnel()), entrance(kToR3).first.value);
  }

  // Without the path result, both label routes and the SR tunnel go back to adjacency 41 directly.
  ring.cspf.resultDel(11);
  EXPECT_EQ(settledWay(kToR3), "forward over adjacency 41");
  EXPECT_EQ(way(100336), "forward over adjacency 41");
  EXPECT_EQ(srTunnel(), Zonet::IntfId("Fec41"));
}

TEST_F(TiLfaTest, RepairsWaitForTheEndOfMicroloopValidation) {
  const auto exports = central<Kiv::Dir>("routing/topoDbExport");
  // Sets up an exported topology for the family and lists the interface towards R2 as one whose
  // validation is still going on. Repairs over that interface are held back while both exist.
  const auto validate = [&](const RepairRing& family, const std::string& path) {
    const auto exported =
        Lumo::cast<Routing::Topology::ExportPath>(exports->createEntity("Routing::Topology::ExportPath", "topology"));
    exported->topoIdIs(family.topology);
    exported->afIs(family.af);
    exported->exportNameIs("default");
    exported->updateCompleteIs(true);
    const auto validation = shared<Cspf::MicroloopValidationConfig>("routing/" + path + "/default");
    validation->intfIs(family.toR2.intf);
    return validation;
  };
  const auto validation = validate(ring, "isis/microloopValidationConfig/ip/9/2");
  ring.protectedAdjacencyIs(kLink);
  ring.igp.status->adjacencySegment({{kLink, true}})->fecIdIs(ring.overR2);

  protectR3(ring);
  EXPECT_EQ(way(kToR3), kPlain);
  EXPECT_EQ(way(kLink), kLinkPlain);
  EXPECT_THAT(Testbed::protectedSegments(*this), IsEmpty());
  // The answer and its result came during the validation and were kept, so no new answer is needed
  // for the repair to appear.
  validation->intfDel(ring.toR2.intf);
  EXPECT_EQ(settledWay(kToR3), kProtected);
  EXPECT_EQ(way(kLink), kLinkProtected);

  // When validation begins again and the path changes, the route goes plain; it keeps neither the
  // old repair nor takes the new one. Deleting the export ends the wait just as deleting the
  // interface does.
  validation->intfIs(ring.toR2.intf);
  ring.cspf.resultIs(ring.result(11, {6}));
  EXPECT_EQ(settledWay(kToR3), kPlain);
  exports->deleteEntity("topology");
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 400036/600033 on Ethernet4");

  const std::pair<RepairRing, const char*> others[] = {
      {RepairRing(*this, Mpls::Protocol::isis, Zonet::AddressFamily::ipv6), "isis/microloopValidationConfig/ip6/9/2"},
      {RepairRing(*this, Mpls::Protocol::ospf), "ospf/microloopValidationConfig/ip/0/0"}};
  // One family after the other, each on top of those already protected. During validation the set
  // of protected segments must not change, and afterwards it grows by exactly one, R3's node
  // segment of that family.
  for (const auto& [family, path] : others) {
    const Lines before = Testbed::protectedSegments(*this);
    validate(family, path);
    protectR3(family);
    EXPECT_EQ(Testbed::protectedSegments(*this), before);
    exports->deleteEntity("topology");
    settle();
    EXPECT_EQ(Testbed::protectedSegments(*this).size(), before.size() + 1);
  }
}

// When the link has failed, the hardware sends over the backup. It must go on doing so while the IGP waits for the
// other routers, or the packets would loop between R1 and R4.
TEST_F(TiLfaTest, ADeferredRouteStaysInItsTunnel) {
  protectR3(ring);
  const TunnelId tunnel = entrance(kToR3).first;
  auto route = ring.igp.tables->srRoute(r3.prefix);
  // The route already points to R4, but the IGP has marked it as deferred. Then everything that
  // the old way rested on is removed: the neighbour, the adjacency and the path result. Only the
  // deferral keeps the route, and it must keep the very same tunnel.
  route.fecId = ring.overR4;
  route.deferred = true;
  ring.igp.tables->srRouteIs(route);
  ring.igp.status->nhIpTable()->fibViaToIdDel(ring.toR2);
  ring.igp.status->nhIpTable()->intfIpToIdDel(ring.toR2.nextHop);
  ring.fib.adjacencyDel(ring.overR2);
  ring.cspf.resultDel(11);
  EXPECT_EQ(settledWay(kToR3), kProtected);
  EXPECT_EQ(entrance(kToR3).first, tunnel);

  // With the deferral over, the route moves to R4 without protection, and its tunnel can go.
  route.deferred = false;
  ring.igp.tables->srRouteIs(route);
  EXPECT_EQ(settledWay(kToR3), "swap 400033 to 198.51.100.6 on Ethernet4");
  EXPECT_EQ(backups->entrys(), 0u);
}

TEST_F(TiLfaTest, TheServiceLabelTakesItsPlaceInTheHardwaresStack) {
  protectR3(ring);
  // A depth of 2 is enough for this repair until a service label is reserved. That label takes one
  // place, so 2 is too few and 3 is enough again.
  ring.labelStackSizeIs(2);
  EXPECT_EQ(settledWay(kToR3), kProtected);
  config->reserveServiceLabelIs(true);
  EXPECT_EQ(settledWay(kToR3), kPlain);
  ring.labelStackSizeIs(3);
  EXPECT_EQ(settledWay(kToR3), kProtected);
}

TEST_F(TiLfaTest, ASidThatTurnsLocalGetsTheLabelOfItsOwnerAboveIt) {
  protectR3(ring);
  // As a global segment with index 560, the link from R5 to R6 can be named to R4 directly as
  // 400560, and R5's node label is not needed.
  ring.connectorIs({560}, 5, 6);
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 400560/600033 on Ethernet4");
  auto segment = ring.igp.tables->v4AdjSegment({{560}, ring.router(5)});
  // A local segment means something to R5 alone. The packet must first get there with 400035, and
  // R5 then reads 500560, its own base plus the index.
  segment.flags = segment.kLocal;
  ring.igp.tables->v4AdjSegmentIs(segment);
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 400035/500560/600033 on Ethernet4");
}

TEST_F(TiLfaTest, AnotherTableOfNextHopsReachesRequestsAndLabels) {
  protectR3(ring);
  // The whole table is replaced, not an entry in it, so the agent has to move its watch to the new
  // one. There the neighbour on Ethernet4 is R5 itself, and the label that led to R5, 400035,
  // drops out of the backup.
  const auto neighbours = Lumo::make<Mpls::IntfIpToRouterIdMappingTable>();
  neighbours->fibViaToIdIs(ring.toR2, ring.router(2));
  neighbours->fibViaToIdIs(ring.toR4, ring.router(5));
  ring.igp.status->nhIpTableIs(neighbours);
  EXPECT_EQ(settledWay(kToR3), "pop, then 200033 on Ethernet1 or 5056/600033 on Ethernet4");
}

// The link to R2 has failed, and the packets take the backup paths. The agents around this one hear of it one after the
// other, and until the IGP has a new route each of them may leave R1 without a way for a while. This must not depend on
// how many prefixes R3 has.
struct TiLfaFailureTest : TiLfaTest, testing::WithParamInterface<std::tuple<Mpls::Protocol, uint32_t>> {
  // Result 12 is a path through R6 alone, for requests that avoid the node R2. The other prefixes
  // get indexes from 500 on and are in place before protectR3() starts the exchange. As
  // protectR3() asks for link protection, R3's own prefix is raised to node protection afterwards
  // and answered again.
  TiLfaFailureTest() {
    igp.publish();
    igp.cspf.resultIs(igp.result(12, {6}));
    for (uint32_t i = 0; i < morePrefixes; ++i) {
      igp.igp.prefixSegmentIs(another(i), {{500 + i}, PrefixSegmentInfo::kNode, igp.router(3), 2});
      igp.igp.routeIs(another(i), igp.overR2);
      igp.protect(another(i), Mode::node);
    }
    protectR3(igp);
    igp.protect(r3, Mode::node);
    answerEach();
  }
  static Mpls::SegmentRouting::PrefixAlgoKey another(uint32_t i) { return {Zonet::IpGenPrefix(text("10.3.0.", i))}; }

  // The labels of R3's other prefixes must have the same way.
  std::string way(uint32_t label) const {
    // Before the comparison, the index of the other prefix is replaced by R3's: for i = 12, 200512
    // becomes 200033. Indexes 500 to 539 have three digits like "033", so the replacement fits,
    // and it leaves nothing that would be found again.
    const std::string result = TiLfaTest::way(label);
    for (uint32_t i = 0; label == kToR3 && i < morePrefixes; ++i) {
      std::string other = TiLfaTest::way(100500 + i);
      for (size_t at; (at = other.find(text(500 + i))) != std::string::npos;) other.replace(at, 3, "033");
      EXPECT_EQ(other, result) << "prefix " << i;
    }
    return result;
  }
  // Repeated here because way() is not virtual: the inherited settledWay() would call the way() of
  // TiLfaTest and skip the other prefixes.
  std::string settledWay(uint32_t label) { return settle(), way(label); }

  // The repair that avoids R2 leads straight to R6.
  void answerEach() {
    // Unlike answer(), this picks the index for each request: 12 if the request excludes a node,
    // otherwise 11.
    settle();
    for (const Cspf::PathConfig& request : igp.cspf.requests())
      igp.cspf.answerIs(request, request.constraint.excludeNode.nodeId ? 12 : 11);
    settle();
  }

  void neighbourIs(bool known) const {
    if (known) return igp.igp.neighbourIs(igp.toR2, igp.router(2));
    // R2 is known by its via and by its address, so both entries have to go for it to be unknown.
    igp.igp.status->nhIpTable()->fibViaToIdDel(igp.toR2);
    igp.igp.status->nhIpTable()->intfIpToIdDel(igp.toR2.nextHop);
  }
  // Applies to each route of the IGP, R3's other prefixes included. The loop changes a copy, which
  // takes effect when it is written back.
  void routeIs(FecId fecId, bool deferred) const {
    for (auto route : igp.igp.tables->srRoute()) {
      route.fecId = fecId;
      route.deferred = deferred;
      igp.igp.tables->srRouteIs(route);
    }
  }

  // The two parameters stand above the ring, since members are initialised in this order and the
  // ring needs the protocol.
  const Mpls::Protocol protocol = std::get<0>(GetParam());
  const uint32_t morePrefixes = std::get<1>(GetParam());
  const RepairRing igp{*this, protocol};
  static constexpr char kAroundR2[] = "pop, then 200033 on Ethernet1 or 400036/600033 on Ethernet4";
  static constexpr char kOverR4[] = "swap 400033 to 198.51.100.6 on Ethernet4";
};
INSTANTIATE_TEST_SUITE_P(Igps, TiLfaFailureTest,
                         testing::Combine(testing::Values(Mpls::Protocol::isis, Mpls::Protocol::ospf),
                                          testing::Values(0, 40)),
                         [](const auto& test) {
                           // The suffix tells the runs with 0 and with 40 further prefixes apart;
                           // test names within a suite must be unique.
                           return text(std::get<0>(test.param), std::get<1>(test.param) ? "ManyPrefixes" : "");
                         });

// Three losses are tried, each of which takes away the label for the primary path: the neighbour,
// its global block, and the neighbour while a new path result arrives. The route and its tunnels
// must be unchanged after 4.5 s and gone after 5.5 s.
TEST_P(TiLfaFailureTest, WithoutItsNeighbourARouteStandsFor5s) {
  const auto blockOfR2 = [this](bool there) {
    if (there)
      igp.igp.globalBlockIs(igp.router(2), {200000, 1000});
    else
      igp.igp.tables->globalBlockDel(igp.router(2));
  };
  const auto qNode = [&](bool there) {  // so its labels stay
    igp.cspf.resultIs(igp.result(13, {2}));
    neighbourIs(there);
  };
  for (const std::function<void(bool)>& news :
       {std::function([this](bool there) { neighbourIs(there); }), std::function(blockOfR2), std::function(qNode)}) {
    ASSERT_EQ(way(kToR3), kAroundR2);
    const Lines tunnels = Testbed::tunnels(*this);
    news(false);
    runFor(4.5);
    EXPECT_EQ(way(kToR3), kAroundR2);
    EXPECT_EQ(Testbed::tunnels(*this), tunnels);
    runFor(1);
    EXPECT_EQ(way(kToR3), "no route");
    // Restores the state and the answers, so that the next loss starts from the same route; the
    // assertion at the top of the loop checks this.
    news(true);
    answerEach();
  }
}

TEST_P(TiLfaFailureTest, WhileTheIgpDefersARouteStandsLonger) {
  // The deferral arrives after 3 of the 5 seconds and stops the countdown: 20 s later the route is
  // still there. When it ends, the IGP has a usable route over R4, which is taken.
  neighbourIs(false);
  runFor(3);
  routeIs(igp.overR4, true);
  runFor(20);
  EXPECT_EQ(way(kToR3), kAroundR2);
  routeIs(igp.overR4, false);
  EXPECT_EQ(settledWay(kToR3), kOverR4);
}

TEST_P(TiLfaFailureTest, ADeferralThatEndsWithTheOldRouteGivesItOnly5sMore) {
  neighbourIs(false);
  // The route still points to the lost R2, so the end of the deferral brings no replacement. The 5
  // seconds count from that end: the route is there after 4.5 s and gone after 5.5 s.
  routeIs(igp.overR2, true);
  runFor(20);
  routeIs(igp.overR2, false);
  runFor(4.5);
  EXPECT_EQ(way(kToR3), kAroundR2);
  runFor(1);
  EXPECT_EQ(way(kToR3), "no route");
}

TEST_P(TiLfaFailureTest, AfterADeferralOfAlmost5sTheFibHasTimeForTheNewAdjacency) {
  neighbourIs(false);
  // The neighbour has been gone for 4.7 s when the deferral ends and for 5.7 s at the check. A
  // limit counted from the loss would have removed the route by then, although adjacency 45 is
  // merely late in the FIB.
  runFor(0.1);
  routeIs({45}, true);
  runFor(4.6);
  routeIs({45}, false);
  runFor(1);
  EXPECT_EQ(way(kToR3), kAroundR2);
  igp.fib.adjacencyIs({45}, {igp.toR4});
  EXPECT_EQ(settledWay(kToR3), kOverR4);
}

TEST_P(TiLfaFailureTest, OtherNewsOfARouteGiveItNoMoreThan5s) {
  neighbourIs(false);
  for (int second = 0; second < 6; ++second) {
    // Each round lasts 1.05 s, so the check in round 4 falls at 4.2 s and the one in round 5 at
    // 5.25 s. The new metrics and the changing block of R6 in between must not start the 5 seconds
    // afresh.
    EXPECT_EQ(way(kToR3) == "no route", second == 5) << second;
    for (auto route : igp.igp.tables->srRoute()) {
      ++route.metricPref.metric;
      igp.igp.tables->srRouteIs(route);
    }
    igp.igp.globalBlockIs(igp.router(6), {second % 2 ? 600000u : 610000u, 1000});
    runFor(1.05);
  }
}

TEST_P(TiLfaFailureTest, ARouteOutlastsTheAdjacencyThatItNames) {
  // An adjacency can vanish or stay without vias, and the route must outlast both. settle() takes
  // 6 s, so this is no matter of the 5 second limit: at first the neighbour is still known, and
  // later the deferral holds the route.
  for (const bool removed : {true, false}) {
    if (removed)
      igp.fib.adjacencyDel(igp.overR2);
    else
      igp.fib.adjacencyIs(igp.overR2, {});
    EXPECT_EQ(settledWay(kToR3), kAroundR2);
    neighbourIs(false);
    routeIs(igp.overR2, true);
    EXPECT_EQ(settledWay(kToR3), kAroundR2);
    routeIs(igp.overR2, false);
    // The adjacency returns under its old id but leads to R4, so the route has to follow the vias
    // and not just compare ids.
    igp.fib.adjacencyIs(igp.overR2, {igp.toR4});
    EXPECT_EQ(settledWay(kToR3), kOverR4);

    igp.fib.adjacencyIs(igp.overR2, {igp.toR2});
    neighbourIs(true);
    answerEach();
  }
}

TEST_P(TiLfaFailureTest, ARouteNamesNoAdjacencyThatIsNotThereYet) {
  igp.fastRerouteIs(false);
  igp.hardware->lfibOptimizationSupportedIs(true);
  // With R1's base at both R2 and R4, the label stays the same on either way, and the route can
  // name the adjacency instead of a swap.
  igp.igp.globalBlockIs(igp.router(2), {100000, 1000});
  igp.igp.globalBlockIs(igp.router(4), {100000, 1000});
  EXPECT_EQ(settledWay(kToR3), "forward over adjacency 41");
  for (auto route : igp.igp.tables->srRoute()) {
    // Adjacency 45 is not in the FIB yet. The route must go on naming 41, since one that names an
    // absent adjacency would lead nowhere.
    route.fecId = {45};
    route.metricPref.metric += 10;
    igp.igp.tables->srRouteIs(route);
  }
  runFor(4);
  EXPECT_EQ(way(kToR3), "forward over adjacency 41");
  igp.fib.adjacencyIs({45}, {igp.toR4});
  EXPECT_EQ(settledWay(kToR3), "forward over adjacency 45");
}

TEST_P(TiLfaFailureTest, ARouteOverAnRsvpTunnelNamesItsAdjacency) {
  igp.fastRerouteIs(false);
  igp.hardware->lfibOptimizationSupportedIs(true);
  igp.igp.globalBlockIs(igp.router(2), {100000, 1000});
  EXPECT_EQ(settledWay(kToR3), "forward over adjacency 41");
  // The via of adjacency 45 carries a label of its own, 777, as a tunnel does.
  igp.fib.adjacencyIs({.fecId = {45}, .via = {{igp.toR4.nextHop, igp.toR4.intf, Zonet::MplsLabel(777)}}});
  routeIs({45}, false);
  settle();
  // Removes the adjacency that the route named before, so that a route left on 41 cannot pass for
  // a good result. The two IGPs differ here: under OSPF the route names 45, under IS-IS it ends.
  igp.fib.adjacencyDel(igp.overR2);
  EXPECT_EQ(settledWay(kToR3), protocol == Mpls::Protocol::ospf ? "forward over adjacency 45" : "no route");
}

TEST_F(TiLfaTest, AnotherRoutersProtectedAdjacencyOutlastsTheNeighbourThatIsPassedBy) {
  constexpr uint32_t kRemote = 100336;
  const Mpls::SegmentRouting::AdjacencySegmentKey key{{336}};
  ring.igp.adjacencySegmentIs(
      key, {.owner = ring.router(3), .neighbour = ring.router(6), .fecId = ring.overR2, .protection = Mode::link});
  protectR3(ring);
  const std::string repaired = way(kRemote);
  ASSERT_TRUE(entrance(kRemote).first);

  const auto neighbours = ring.igp.status->nhIpTable();
  const auto leave = [&] {
    neighbours->fibViaToIdDel(ring.toR2);
    neighbours->intfIpToIdDel(ring.toR2.nextHop);
  };
  leave();
  // The path changes while the neighbour is unknown. The route must neither end nor take up the
  // new path through R6 alone, so its text stays as it was.
  ring.cspf.resultIs(ring.result(11, {6}));
  EXPECT_EQ(settledWay(kRemote), repaired);
  // An adjacency without vias. The segment has to outlast this as well as the deletion that
  // follows.
  ring.fib.adjacencyIs({.fecId = ring.overR2, .ucmpEligible = true});
  EXPECT_EQ(settledWay(kRemote), repaired);
  ring.fib.adjacencyDel(ring.overR2);
  EXPECT_EQ(settledWay(kRemote), repaired);

  const Mpls::FibVia neighbourOnTheLan{Zonet::IpGenAddr("198.51.100.3"), ring.toR2.intf};
  // The interface is still Ethernet1, but the router behind it is R4, which reads 400336. A route
  // that compared interfaces alone would go on sending R2's label.
  ring.igp.neighbourIs(neighbourOnTheLan, ring.router(4));
  ring.fib.adjacencyIs(ring.overR2, {neighbourOnTheLan});
  EXPECT_THAT(settledWay(kRemote), testing::HasSubstr("400336")) << "on the same interface, but to another router";

  ring.fib.adjacencyIs(ring.overR2, {ring.toR2});
  ring.igp.neighbourIs(ring.toR2, ring.router(2));
  ring.cspf.resultIs(ring.result(11));
  EXPECT_EQ(settledWay(kRemote), repaired);
  // Losing R2's block starts the same limit as in TiLfaFailureTest: there after 4.5 s, gone after
  // 5.5 s.
  ring.igp.tables->globalBlockDel(ring.router(2));
  runFor(4.5);
  EXPECT_EQ(way(kRemote), repaired);
  runFor(1);
  EXPECT_EQ(way(kRemote), "no route");
  ring.igp.globalBlockIs(ring.router(2), {200000, 1000});
  EXPECT_EQ(settledWay(kRemote), repaired);

  // What must go at once.
  ring.igp.tables->globalBlockDel(ring.router(2));
  runFor(0.1);
  // The block is back but has room for indexes 0 to 99 only, so 200336 lies outside it. That is
  // news about the label and not a mere absence, and the wait ends at once.
  ring.igp.globalBlockIs(ring.router(2), {200000, 100});
  runFor(0.1);
  EXPECT_EQ(way(kRemote), "no route") << "R2 has another use for the label";
  ring.igp.globalBlockIs(ring.router(2), {200000, 1000});
  EXPECT_EQ(settledWay(kRemote), repaired);
  leave();
  // The wait is for the sake of the backup path. Without fast reroute there is none, so the route
  // goes within 0.1 s.
  ring.fastRerouteIs(false);
  runFor(0.1);
  EXPECT_EQ(way(kRemote), "no route");
  ring.igp.neighbourIs(ring.toR2, ring.router(2));
  ring.fastRerouteIs(true);
  answer(ring);
  EXPECT_EQ(way(kRemote), repaired);
  leave();
  // The segment itself is withdrawn, so nothing is left to wait for, although the neighbour is
  // missing too.
  ring.igp.status->adjacencySegmentDel(key);
  runFor(0.1);
  EXPECT_EQ(way(kRemote), "no route");
}

TEST_F(TiLfaTest, AnAdjacencySegmentFollowsAnAdjacencyThatChangesWhileItsTunnelComes) {
  ring.igp.adjacencySegmentIs(
      {{336}}, {.owner = ring.router(3), .neighbour = ring.router(6), .fecId = ring.overR2, .protection = Mode::link});
  const Mpls::FibVia neighbourOnTheLan{Zonet::IpGenAddr("198.51.100.3"), ring.toR2.intf};
  ring.igp.neighbourIs(neighbourOnTheLan, ring.router(4));
  // The adjacency moves to the neighbour on the LAN just as the tunnel is written. The primary
  // label must follow to 400336, R4's label, or the new tunnel would hold that of a router which
  // is no longer the next hop.
  const auto reader = Testbed::onChange<Tunnel::TunnelTable::TiLfaTunnelTable::entryAttr>(
      backups, [&] { ring.fib.adjacencyIs(ring.overR2, {neighbourOnTheLan}); });
  protectR3(ring);
  EXPECT_EQ(way(100336), "pop, then 400336 on Ethernet1 or 400035/5056/600336 on Ethernet4");
}

// So many prefixes of R3, each with a request and a tunnel of its own. Collections of more than 1,000 members are
// destroyed in slices, when their successors are at work already.
struct TiLfaEndsTest : TiLfaTest, testing::WithParamInterface<uint32_t> {
  static constexpr uint32_t kFirstIndex = 100;

  TiLfaEndsTest() {
    protectR3(ring);
    // The highest index is 100 + 1099 = 1199, beyond a block of 1000 labels. So R1 and the blocks
    // of the six routers are widened to 2000.
    ring.igp.enable(ring.router(1), {100000, 2000});
    for (uint8_t n = 1; n <= 6; ++n) ring.igp.globalBlockIs(ring.router(n), {n * 100000u, 2000});
    ring.protectedAdjacencyIs(kLink);
    for (uint32_t i = 0; i < GetParam(); ++i) {
      ring.igp.prefixSegmentIs(prefix(i), {{kFirstIndex + i}, 0, ring.router(3), 2, true, Mode::link});
      ring.igp.routeIs(prefix(i), ring.overR2);
    }
    answer(ring);
  }
  static Mpls::SegmentRouting::PrefixAlgoKey prefix(uint32_t i) {
    return {Zonet::IpGenPrefix(text("10.0.", i / 256, '.', i % 256, "/32"))};
  }

  // In slices, and after each: whichever tunnel a route leads into has the labels of that route's prefix.
  void runAndCheckTunnels() {
    // With 1100 prefixes the slice is 551, so work on the whole collection is split and the states
    // in between show. Every 56th prefix is looked at, 20 in each turn; with 4 prefixes the step
    // is 1 and none is left out.
    host.scheduler()->sliceIs(1 + GetParam() / 2);
    while (runNext())
      for (uint32_t i = 0; i < GetParam(); i += 1 + GetParam() / 20)
        if (const auto tunnel = backups->entryFind(entrance(100000 + kFirstIndex + i).first)) {
          ASSERT_EQ(tunnel->via.labelOperation.labelStack.top(), 200000 + kFirstIndex + i);
        }
  }
  // Those from `first` on.
  void expectProtected(uint32_t first = 0) {
    // The turns are checked twice, before and after the answers, since tunnels are replaced in
    // both phases. The 70 s afterwards give the outputs time to let go of what is left over, so
    // that the exact counts below hold.
    runAndCheckTunnels();
    runFor(0.1);
    ring.answerAllWith(11);
    runAndCheckTunnels();
    runFor(70);
    for (uint32_t i = first, index = kFirstIndex + i; i < GetParam(); ++i, ++index)
      ASSERT_EQ(way(100000 + index),
                text("pop, then ", 200000 + index, " on Ethernet1 or 400035/5056/", 600000 + index, " on Ethernet4"));
    EXPECT_EQ(way(kLink), kLinkProtected);
    // The two extra ones are R3's node segment and the link to R2. With 1100 prefixes of which the
    // first is gone, that makes 1101.
    const uint32_t segments = GetParam() - first + 2;
    EXPECT_EQ(backups->entrys(), segments);
    EXPECT_EQ(ring.cspf.requests().size(), segments);
    EXPECT_EQ(Testbed::protectedSegments(*this).size(), segments);
  }
};
INSTANTIATE_TEST_SUITE_P(Prefixes, TiLfaEndsTest, testing::Values(4, 1100));

TEST_P(TiLfaEndsTest, ACrashWithdrawsNothing) {
  ASSERT_EQ(backups->entrys(), GetParam() + 2);
  const Lines before = published();
  crash();
  runFor(70);
  EXPECT_TRUE(published() == before);

  // Protection is switched off while no agent runs. The new one has not made the tunnels, requests
  // and segments that it finds, yet it has to remove them.
  ring.fastRerouteIs(false);
  start();
  runFor(70);
  EXPECT_EQ(way(kToR3), kPlain);
  EXPECT_EQ(backups->entrys(), 0u);
  EXPECT_THAT(Testbed::cspfRequests(*this), IsEmpty());
  EXPECT_THAT(Testbed::protectedSegments(*this), IsEmpty());
}

TEST_P(TiLfaEndsTest, NoRouteLosesItsTunnelWhileTheAgentIsAwayOrStarts) {
  for (const bool cleanly : {true, false}) {
    cleanly ? stop() : crash();
    runFor(70);
    EXPECT_EQ(way(kToR3), kProtected);
    EXPECT_EQ(way(kLink), kLinkProtected);
    host.scheduler()->sliceIs(1 + GetParam() / 2);
    start();
    // The first check comes before the first turn, and then there is one after each turn. The new
    // agent must not remove a tunnel of the former run while a route still leads into it.
    do {
      ASSERT_NE(way(kToR3), "missing tunnel");
      ASSERT_NE(way(kLink), "missing tunnel");
    } while (runNext());
    expectProtected();
  }
}

TEST_P(TiLfaEndsTest, ManyCrashesLeaveTheTunnelsOfOneRun) {
  for (int i = 0; i < 5; ++i) {
    crash();
    start();
    runFor(1);
    answer(ring);
    // At most the tunnels of the current run and of one before it, which is 12 with 4 prefixes.
    // Without cleaning up, each crash would add another set.
    EXPECT_LE(backups->entrys(), 2 * (GetParam() + 2));
  }
}

TEST_P(TiLfaEndsTest, AfterACrashNoRouteLeadsIntoAnothersTunnel) {
  crash();
  // The prefix goes while no agent runs, so its tunnel is left without an owner. If the new agent
  // gave that tunnel's id to another prefix too early, the old route would carry its packets
  // there; the checks in each slice look for this.
  ring.igp.prefixSegmentDel(prefix(0));
  start();
  expectProtected(1);
}

// The outputs trail the tunnels by a turn of the loop, and the crash comes in between.
TEST_P(TiLfaEndsTest, ARouteWhoseTunnelWentBeforeTheCrashLeadsIntoNoOther) {
  // Small slices make it possible to stop between the removal of the last tunnel and that of the
  // routes.
  host.scheduler()->sliceIs(1);
  ring.igp.disable();
  while (backups->entrys()) ASSERT_TRUE(runNext());
  // Confirms that the crash hits the intended moment: the routes still name tunnels that no longer
  // exist. The ids of those tunnels are taken from the routes alone, and the new run must not use
  // them for other prefixes.
  ASSERT_EQ(way(100000 + kFirstIndex + GetParam() - 1), "missing tunnel");
  crash();
  ring.igp.prefixSegmentDel(prefix(0));
  ring.igp.enable(ring.router(1), {100000, 2000});
  start();
  expectProtected(1);
}

TEST_P(TiLfaEndsTest, ThroughASwitchoverTheTunnelsStayAsLongAsTheirRoutes) {
  host.switchover();
  ring.igp.disable();
  const Testbed::Refill vpn(*lfibOf("bgpL3Vpn"));
  // The VPN source begins to refill and does not finish until complete(). Until then the label
  // routes stay although the IGP is off, so the tunnels that they lead into must stay for the
  // whole 200 s.
  vpn.begin();
  runFor(200);
  EXPECT_EQ(way(kToR3), kProtected);
  EXPECT_EQ(way(kLink), kLinkProtected);

  ring.igp.enable(ring.router(1), {100000, 2000});
  vpn.complete();
  expectProtected();
}

// The agent has protected the routes again when the IGP empties its tables to refill them.
TEST_P(TiLfaEndsTest, ThroughASwitchoverAlsoTheNewTunnelsStay) {
  host.switchover();
  const Testbed::Refill vpn(*lfibOf("bgpL3Vpn"));
  vpn.begin();
  // Each round takes the protection away and gives it back, so the new run makes its own tunnels.
  // Those of the former run must remain beside them while the refill goes on, which doubles the
  // count.
  for (int i = 0; i < 3; ++i) {
    answer(ring, 13);  // no such result
    answer(ring);
  }
  EXPECT_EQ(backups->entrys(), 2 * (GetParam() + 2)) << "those of both runs";
  ring.igp.disable();
  runFor(200);
  EXPECT_EQ(way(kToR3), kProtected);
  EXPECT_EQ(way(kLink), kLinkProtected);

  // Switching MPLS off ends the wait for the refill: the tunnels of both runs go, although the VPN
  // source has not completed.
  config->mplsRoutingIs(false);
  idle();
  EXPECT_EQ(backups->entrys(), 0u);
  config->mplsRoutingIs(true);
  ring.igp.enable(ring.router(1), {100000, 2000});
  vpn.complete();
  expectProtected();
}

TEST_P(TiLfaEndsTest, WhatEndsTakesNothingFromItsSuccessor) {
  // Off and on without a turn in between, so the old objects are still being taken down when the
  // new ones start. The same is done with the IGP and then with the whole agent; the exact counts
  // in expectProtected() show whether something was lost or left behind.
  ring.fastRerouteIs(false);
  ring.fastRerouteIs(true);
  expectProtected();
  ring.igp.disable();
  ring.igp.enable(ring.router(1), {100000, 2000});
  expectProtected();
  restart();
  expectProtected();
}

}  // namespace
}  // namespace MplsAgent
