/*
 * Drives the machine through its input tables and compares the LFIB it writes as one line of text.
 * Tests set segments, FIB adjacencies, SRGBs and repair paths in the fixture's tables; routes()
 * then lets the scheduler finish and prints each label with its action, outgoing labels and
 * interface. start() replaces the machine, the IGP context and the LFIBs but keeps the other
 * tables, so a second start meets the segments of the first. The SRGBs begin at 1000 for A, 2000
 * for B and 3000 for C, with 100 labels each, so index 7 is 1007, 2007 and 3007.
 */
#include "MplsAgent/sr/SrAdjacencyLfibGenSm.h"

#include <gtest/gtest.h>

#include "platform/kiv/value/Text.h"
#include "testbed/Igp.h"
#include "testbed/Observer.h"
#include "testbed/Vias.h"

namespace MplsAgent {
namespace {

using Mpls::RouterId;
using Testbed::adjacencyOver;
using Testbed::text;
using Zonet::AddressFamily;
using Key = Mpls::SegmentRouting::AdjacencySegmentKey;
using Segment = Mpls::SegmentRouting::AdjacencySegment;

Key byValue(uint32_t label) { return {{label, true}}; }
Key byIndex(uint32_t number) { return {{number, false}}; }
// The second argument is 9 for all routers made here. Some tests name Q with 0 in its place and
// still expect its labels to be found.
RouterId isis(uint8_t number) { return Testbed::Igp::isis(number, 9); }
Mpls::FibVia over(const char* address, const char* intf) { return {Zonet::IpGenAddr(address), Zonet::IntfId(intf)}; }

// This router is A, with the neighbours B and C. D is far, and Q is the Q node of a repair path over C.
struct SrAdjacencyLfibGenSmTest : testing::Test {
  SrAdjacencyLfibGenSmTest() {
    scheduler->sliceIs(1);
    context->dedupTiLfaTunnelTableIs(Lumo::make<TiLfa::DedupTunnelTable>(tunnels));
    context->lfibNumbersIs(Lumo::make<LfibNumbers>(std::initializer_list<Kiv::Ptr<Mpls::LfibStatus>>{}));
    status->routerIdIs(a);
    status->srgbIs({1000, 100});
    status->nhIpTableIs(neighbours);
    neighbours->fibViaToIdIs(toB, b);
    neighbours->fibViaToIdIs(toC, c);
    tables->globalBlockIs({b, {2000, 100}});
    tables->globalBlockIs({c, {3000, 100}});
    fecIs({toB, toC});
    start("isis");
  }

  void start(std::string_view igpName) {
    // The old machine ends before its context and LFIBs are replaced; otherwise two machines would
    // react to the same tables for a while.
    sm = nullptr;
    igp = Lumo::make<SrIgpContext>(*srIgpMplsSource(igpName), status);
    igp->srMemtabStatusIs(tables);
    igp->adjacenciesIs(adjacencies);
    igp->plbtIs(AddressFamily::ipv4, peers);
    for (const AddressFamily af : kSrFamilies) igp->adjLfibIs(af, Lumo::make<Mpls::LfibStatus>());
    sm = Kiv::machine<SrAdjacencyLfibGenSm>(scheduler, igp, hardware, context);
  }
  void fecIs(std::initializer_list<Mpls::FibVia> vias, bool ucmp = false) {
    fib->fecIs(adjacencyOver(fecId, vias, ucmp));
  }
  // A's link to B.
  Segment& own(const Key& key) {
    Segment& segment = *status->adjacencySegmentIs(key);
    segment.rtridIs(a);
    segment.flagsIs({.isLocal = true});
    // An own segment names its next hop itself. A remote one has none and depends on the FIB
    // adjacency `fecId`.
    segment.nexthopIs(toB);
    segment.ngbRtridIs(b);
    segment.initializedIs(true);
    return segment;
  }
  // A link of D.
  Segment& remote(const Key& key) {
    Segment& segment = *status->adjacencySegmentIs(key);
    segment.rtridIs(d);
    segment.fecIdIs(fecId);
    segment.initializedIs(true);
    return segment;
  }
  void repair(const Key& key, const RouterId& qNode) {
    igp->pqStatus(key.af())->repairViaIs({{11, 0}, toC.nextHop, toC.intf, {3050}, qNode});
    const auto chosen = igp->adjSegmentKeyRepairViaMap(key.af())->repairIdxIs(key);
    chosen->pqIdxIs(11);
    // Makes a repeated call with the same values a change too, which the test of the failing link
    // relies on.
    chosen->changeNumInc();
  }
  TiLfa::RouterToNodeSegment& nodeSegmentsOfB() {
    return *igp->routerToNodeSegmentMapPerAlgo(AddressFamily::ipv4)->routerToNodeSegmentMapIs(0)->prefixMapIs(b);
  }

  // An interface, or what the tunnel behind it does.
  std::string way(Zonet::IntfId intf) const {
    const Tunnel::TunnelTable::TunnelId id{Zonet::DynamicTunnelIntfId::tunnelId(intf)};
    // An ordinary interface prints as "Et2". A tunnel prints its primary and backup vias, as in
    // "(Et2 3 or Et3 3050/5002)", where 3 is the implicit null label, so nothing is pushed.
    if (!id) return intf.shortName();
    const auto entry = tunnels->entry(id);
    return text('(', entry.via.intf.shortName(), ' ', entry.via.labelOperation.labelStack, " or ",
                entry.backupVia.intf.shortName(), ' ', entry.backupVia.labelOperation.labelStack, ')');
  }
  std::string way(Memtab::Fib::FecId id) const {
    // A FEC id can stand for a tunnel. The conversion is tried on each tunnel id, so a match
    // prints the tunnel's ways, and an id without a match prints as its number, such as "fec81".
    for (const auto& entry : tunnels->entry())
      if (id == Memtab::Fib::FecId::tunnelIdToFecId(entry.tunnelId.value))
        return "fec" + way(Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(entry.tunnelId.value));
    return "fec" + std::to_string(id.value);
  }
  // The LFIB when all work is done.
  std::string routes(AddressFamily af = AddressFamily::ipv4) {
    // Reviews are queued, so without this run the text could show routes from before the last
    // change.
    scheduler->runUntilIdle();
    const auto lfib = igp->adjLfib(af);
    Testbed::Lines lines;
    for (const Mpls::LfibRoute& route : lfib->lfibRoute()) {
      std::string line = text(route.routeKey, route.ucmp ? " ucmp:" : ":");
      const Mpls::LfibViaSet viaSet = lfib->viaSet(route.viaSetKey);
      for (const Mpls::LfibViaKey& key : viaSet.viaKey()) {
        // A key without an MPLS via belongs to a via that points to a FEC, which has an action but
        // no label stack of its own to print.
        if (const auto via = lfib->mplsViaFind(key))
          line += text(' ', via->labelAction, ' ', via->labelStack, ' ', way(via->intf));
        else
          line += text(' ', lfib->extFecVia(key).labelAction, ' ', way(lfib->extFecVia(key).fecId));
      }
      // The expected texts are in text order, not by number: 1007 stands before 500.
      lines.insert(line);
    }
    return Testbed::listed(lines);
  }

  const RouterId a = isis(1), b = isis(2), c = isis(3), d = isis(4), q = isis(5);
  const Mpls::FibVia toB = over("10.0.2.2", "Ethernet2"), toC = over("10.0.3.2", "Ethernet3");
  const Zonet::IpGenPrefix loopbackOfB{"192.0.2.2/32"};
  const Memtab::Fib::FecId fecId{81};
  const Kiv::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Kiv::Ptr<Mpls::SegmentRouting::Status> status = Lumo::make<Mpls::SegmentRouting::Status>();
  const Kiv::Ptr<Memtab::SegmentRouting::Status> tables = Lumo::make<Memtab::SegmentRouting::Status>();
  const Kiv::Ptr<Mpls::IntfIpToRouterIdMappingTable> neighbours = Lumo::make<Mpls::IntfIpToRouterIdMappingTable>();
  const Kiv::Ptr<Mpls::LabelBindingTableColl> peers = Lumo::make<Mpls::LabelBindingTableColl>();
  const Kiv::Ptr<Memtab::FibGen::ForwardingStatus> fib = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  Memtab::Fib::Adjacencies adjacencies{.forwardingGenStatus = fib};
  const Kiv::Ptr<Routing::Hardware::Status> hardware = Lumo::make<Routing::Hardware::Status>();
  const Kiv::Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnels = Lumo::make<Tunnel::TunnelTable::TiLfaTunnelTable>();
  const Kiv::Ptr<SrContext> context = Lumo::make<SrContext>();
  Kiv::Ptr<SrIgpContext> igp;
  Kiv::Ptr<SrAdjacencyLfibGenSm> sm;
};

TEST_F(SrAdjacencyLfibGenSmTest, TheOwnerPopsAndOthersSendTheNeighboursLabel) {
  // A label has 20 bits. 0x300000 lies wholly above them, so the route is expected at label 500.
  own(byValue(0x300000 + 500));
  own({{501, true}, true});
  remote(byIndex(7));
  remote(byValue(600));
  // A's SRGB holds the indexes 0 to 99, so index 100 gets no route.
  remote(byIndex(100));
  EXPECT_EQ(routes(), "1007: swap 2007 Et2 swap 3007 Et3; 500: pop 3 Et2; 600: swap 600 Et2 swap 600 Et3");
  EXPECT_EQ(routes(AddressFamily::ipv6), "501: pop 3 Et2");
  EXPECT_EQ(igp->adjLfib(AddressFamily::ipv6)->lfibRoute({501}).source, Mpls::LFib::Source::isisSrV6Adjacency);

  // Seven labels cover the indexes 0 to 6. Index 7 loses the way over B but keeps the one over C,
  // while label 600 is a value and does not depend on an SRGB.
  tables->globalBlockIs({b, {2000, 7}});
  EXPECT_EQ(routes(), "1007: swap 3007 Et3; 500: pop 3 Et2; 600: swap 600 Et2 swap 600 Et3");
  // In 32 bits 0xfffffffa + 7 wraps to 1. That must not be taken for a label, so index 7 has no
  // next hop left and its route goes.
  tables->globalBlockIs({c, {0xfffffffa, 100}});
  status->adjacencySegmentDel(byValue(600));
  EXPECT_EQ(routes(), "500: pop 3 Et2");

  start("ospf");
  // Read without running the scheduler, since the routes are written within the start.
  EXPECT_EQ(igp->adjLfib(AddressFamily::ipv4)->lfibRoute({500}).source, Mpls::LFib::Source::ospfSrV4Adjacency);
  // The IPv6 segment 501 is still in the status and the context has an IPv6 LFIB, yet the machine
  // for ospf leaves that LFIB empty.
  EXPECT_EQ(routes(AddressFamily::ipv6), "");
}

TEST_F(SrAdjacencyLfibGenSmTest, PointsToTheFibOnlyWhereAllNextHopsDoTheSame) {
  fecIs({toB, toC}, true);
  // With a FEC the own segment pops towards both next hops of the adjacency. Segment 501 has none
  // and keeps to its single next hop.
  own(byValue(500)).fecIdIs(fecId);
  own(byValue(501));
  remote(byIndex(7));
  EXPECT_EQ(routes(), "1007 ucmp: swap 2007 Et2 swap 3007 Et3; 500 ucmp: pop 3 Et2 pop 3 Et3; 501: pop 3 Et2");
  hardware->lfibOptimizationSupportedIs(true);
  // B now has the same label as A for index 7, but C has none. The FEC would also send to C, so
  // 1007 keeps its own via, while 500 pops whatever the next hop and can point to the FEC.
  tables->globalBlockIs({b, {1000, 100}});
  tables->globalBlockDel(c);
  EXPECT_EQ(routes(), "1007 ucmp: swap 1007 Et2; 500: pop fec81; 501: pop 3 Et2");
  // With all three SRGBs alike, 1007 stays 1007 on both ways, so the route can forward to the FEC
  // without touching the label.
  tables->globalBlockIs({c, {1000, 100}});
  EXPECT_EQ(routes(), "1007: forward fec81; 500: pop fec81; 501: pop 3 Et2");
}

TEST_F(SrAdjacencyLfibGenSmTest, ARouteStaysWhileItsSegmentOrAdjacencyIsUnfinished) {
  Segment& segment = remote(byIndex(7));
  const std::string before = routes();
  fib->fecDel(fecId);
  EXPECT_EQ(routes(), before);
  // An adjacency that exists but has no vias counts as unfinished, just like a missing one.
  fecIs({});
  EXPECT_EQ(routes(), before);
  segment.initializedIs(false);
  // The adjacency is usable again, but the segment is not initialized, so the new via must wait
  // until it is.
  fecIs({toB});
  EXPECT_EQ(routes(), before);
  segment.initializedIs(true);
  EXPECT_EQ(routes(), "1007: swap 2007 Et2");
}

TEST_F(SrAdjacencyLfibGenSmTest, InTheFibsTablesByFamilyOnlyPlainAdjacenciesCount) {
  const auto v4 = Lumo::make<Memtab::Fib::ForwardingStatus>();
  // The same number converted for use by a tunnel is a different FEC id. Index 8 refers to it and
  // gets no route, although the table has an entry for it.
  const auto other = Memtab::Fib::FecId::convertFecIdForUseByTunnel(fecId);
  for (const auto id : {fecId, other}) v4->fecIs(adjacencyOver(id, {toB}, /*ucmp=*/true));
  adjacencies = {.forwardingStatus = v4};
  // The context receives `adjacencies` in start(), so the new tables need a new start. Both
  // entries are marked ucmp, but the route is expected without it.
  start("isis");
  remote(byIndex(7));
  remote(byIndex(8)).fecIdIs(other);
  EXPECT_EQ(routes(), "1007: swap 2007 Et2");
}

TEST_F(SrAdjacencyLfibGenSmTest, ANewSrgbLeavesNoOldLabelBehind) {
  for (const Key& key : {byIndex(1), byIndex(2), byIndex(3), byIndex(50), byValue(500)}) own(key);
  routes();
  status->adjacencySegmentDel(byIndex(3));  // its review still waits
  // Label 1001 belonged to index 1 and now belongs to index 2, so an old route would send packets
  // the wrong way. The next line checks, before the scheduler runs, that only the route by value
  // is left; even the route of the deleted index 3 is gone.
  status->srgbIs({999, 10});
  EXPECT_EQ(igp->adjLfib(AddressFamily::ipv4)->lfibRoutes(), 1u);
  // From base 999, index 1 gives 1000 and index 2 gives 1001. Index 50 lies outside the ten
  // labels.
  EXPECT_EQ(routes(), "1000: pop 3 Et2; 1001: pop 3 Et2; 500: pop 3 Et2");
}

TEST_F(SrAdjacencyLfibGenSmTest, LearnsLateWhoOwnsASegment) {
  // While A's router id is unknown, the segment is not recognised as its own and is treated as
  // another router's: the label is swapped for itself instead of popped.
  status->routerIdDel(a);
  Segment& segment = own(byValue(500));
  EXPECT_EQ(routes(), "500: swap 500 Et2");
  status->routerIdIs(a);
  EXPECT_EQ(routes(), "500: pop 3 Et2");
  // The segment is still marked local, so its route does without an entry for the next hop.
  neighbours->fibViaToIdDel(toB);
  segment.rtridIs(d);
  EXPECT_EQ(routes(), "500: swap 500 Et2");
  segment.flagsIs({});  // a global one is only sent to known routers
  EXPECT_EQ(routes(), "");
  neighbours->fibViaToIdIs(toB, b);
  EXPECT_EQ(routes(), "500: swap 500 Et2");
}

TEST_F(SrAdjacencyLfibGenSmTest, LearnsLateWhoIsBehindANextHop) {
  // An index needs the neighbour's SRGB, and that is found through the router behind the next hop.
  // Without the table there is no route.
  status->nhIpTableIs(nullptr);
  remote(byIndex(7));
  EXPECT_EQ(routes(), "");
  status->nhIpTableIs(neighbours);
  EXPECT_EQ(routes(), "1007: swap 2007 Et2 swap 3007 Et3");

  // The via has B's address but a tunnel as its interface, so it does not equal the table's entry
  // `toB`. The change of that entry to C must still reach the route, which then takes 3007 from
  // C's SRGB.
  const Mpls::FibVia overTunnel{toB.nextHop, Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(77)};
  fecIs({overTunnel});
  routes();
  neighbours->fibViaToIdIs(toB, c);
  EXPECT_TRUE(routes().starts_with("1007: swap 3007 ")) << routes();
}

TEST_F(SrAdjacencyLfibGenSmTest, ALaterLfibNumbersItsViasOn) {
  own(byValue(500));
  routes();
  const Mpls::LfibViaSetKey before = igp->adjLfib(AddressFamily::ipv4)->lfibRoute({500}).viaSetKey;
  // The new LFIB starts empty, but the numbers come from the shared context. The via set must
  // therefore get a higher id than the one in the old LFIB.
  start("isis");
  EXPECT_GT(igp->adjLfib(AddressFamily::ipv4)->lfibRoute({500}).viaSetKey.id, before.id);
}

TEST_F(SrAdjacencyLfibGenSmTest, TheBackupOfAnOwnSegmentEndsInTheNeighboursNodeSegment) {
  own(byValue(500));
  own(byValue(501));
  // Q is named with 0 here, while its bindings below are entered under `q`. Segment 501 has no
  // repair path and stays plain throughout this part.
  repair(byValue(500), RouterId::isis(q.isisSystemId(), 0));
  const std::string plain = "500: pop 3 Et2; 501: pop 3 Et2";
  const auto ending = [](const std::string& label) {
    return "500: pop 3 (Et2 3 or Et3 3050/" + label + "); 501: pop 3 Et2";
  };
  EXPECT_EQ(routes(), plain);
  // Each step adds one more piece: B's node segments, a prefix in them, Q's binding for it, and at
  // last the binding's label. Until the label is there, the route must stay without a backup.
  nodeSegmentsOfB();
  EXPECT_EQ(routes(), plain);
  nodeSegmentsOfB().prefixIs(loopbackOfB);
  EXPECT_EQ(routes(), plain);
  const auto binding = peers->bindingTableIs(q)->bindingIs(loopbackOfB);
  EXPECT_EQ(routes(), plain);
  binding->mplsLsIs({5002});
  EXPECT_EQ(routes(), ending("5002"));

  const Zonet::IpGenPrefix lower("192.0.1.2/32");
  peers->bindingTable(q)->bindingIs(lower)->mplsLsIs({5001});
  EXPECT_EQ(scheduler->nextDue(), Kiv::kNever) << "a binding that no backup uses has woken the machine";
  nodeSegmentsOfB().prefixIs(lower);
  EXPECT_EQ(routes(), ending("5001"));

  // Both routes now have the same primary and backup, so they share one tunnel. It must outlast
  // the loss of one of its users.
  repair(byValue(501), q);
  routes();
  EXPECT_EQ(tunnels->entrys(), 1u);
  igp->adjSegmentKeyRepairViaMap(AddressFamily::ipv4)->repairIdxDel(byValue(501));
  EXPECT_EQ(routes(), ending("5001"));
  peers->bindingTableDel(q);
  EXPECT_EQ(routes(), plain);
  EXPECT_EQ(tunnels->entrys(), 0u);
}

TEST_F(SrAdjacencyLfibGenSmTest, TheBackupOfARemoteSegmentEndsInItsOwnLabel) {
  const RouterId ospfQ = RouterId::ospf(Zonet::IpGenAddr("192.0.2.5"));
  remote(byIndex(7));
  repair(byIndex(7), ospfQ);
  tables->globalBlockIs({ospfQ, {5000, 100}});
  EXPECT_EQ(routes(), "1007: swap 2007 Et2 swap 3007 Et3");
  // One next hop is left, so a backup is possible. B needs 2007 and Q needs 5007, so the route
  // pops and the tunnel puts on the label for the way taken.
  fecIs({toB}, true);
  EXPECT_EQ(routes(), "1007: pop 3 (Et2 2007 or Et3 3050/5007)");
  // Now B and Q both expect 2007. The route can swap to it before the tunnel, which adds nothing
  // on the primary way and just 3050 on the backup.
  tables->globalBlockIs({ospfQ, {2000, 100}});
  EXPECT_EQ(routes(), "1007: swap 2007 (Et2 3 or Et3 3050)");
  hardware->lfibOptimizationSupportedIs(true);
  // A's own label becomes 2007 as well, so nothing is left to swap and the route forwards to the
  // tunnel's FEC.
  status->srgbIs({2000, 100});
  EXPECT_EQ(routes(), "2007: forward fec(Et2 3 or Et3 3050)");
  EXPECT_EQ(tunnels->entrys(), 1u);
  sm = nullptr;
  EXPECT_EQ(tunnels->entrys(), 0u);
}

TEST_F(SrAdjacencyLfibGenSmTest, TheSrgbChangesWhileATunnelIsWritten) {
  // Changes the SRGB from within the write of the tunnel, so the machine is called again in the
  // middle of its own work. The final route must be at 4007, with none left at 1007.
  const auto reader = Testbed::onChange<Tunnel::TunnelTable::TiLfaTunnelTable::entryAttr>(tunnels, [&] {
    status->srgbIs({4000, 100});
  });
  fecIs({toB});
  tables->globalBlockIs({q, {5000, 100}});
  remote(byIndex(7));
  repair(byIndex(7), RouterId::isis(q.isisSystemId(), 0));
  EXPECT_EQ(routes(), "4007: pop 3 (Et2 2007 or Et3 3050/5007)");
}

TEST_F(SrAdjacencyLfibGenSmTest, AChangeWhileItsTunnelsGoNoLongerReachesIt) {
  fecIs({toB});
  tables->globalBlockIs({q, {5000, 100}});
  remote(byIndex(7));
  repair(byIndex(7), RouterId::isis(q.isisSystemId(), 0));
  routes();
  ASSERT_EQ(tunnels->entrys(), 1u);
  // Set up after the tunnel exists, so that its removal is what triggers the change. The ending
  // machine must not queue a review for it.
  const auto reader = Testbed::onChange<Tunnel::TunnelTable::TiLfaTunnelTable::entryAttr>(
      tunnels, [&] { igp->adjSegmentKeyRepairViaMap(AddressFamily::ipv4)->repairIdxDelAll(); });
  sm = nullptr;
  EXPECT_EQ(scheduler->nextDue(), Kiv::kNever);
}

TEST_F(SrAdjacencyLfibGenSmTest, ARouteKeepsItsTunnelWhenTheLinkFails) {
  fecIs({toB});
  remote(byIndex(7));
  repair(byIndex(7), q);
  tables->globalBlockIs({q, {5000, 100}});
  const std::string backedUp = "1007: pop 3 (Et2 2007 or Et3 3050/5007)";
  EXPECT_EQ(routes(), backedUp);
  // The adjacency goes and the repair path is announced again. The review this causes must not
  // take away the route, whose backup is now in use.
  fib->fecDel(fecId);
  repair(byIndex(7), q);
  EXPECT_EQ(routes(), backedUp);
  // Two next hops need no backup, so the route is rewritten and its tunnel removed.
  fecIs({toB, toC});
  EXPECT_EQ(routes(), "1007: swap 2007 Et2 swap 3007 Et3");
  EXPECT_EQ(tunnels->entrys(), 0u);
}

}  // namespace
}  // namespace MplsAgent
