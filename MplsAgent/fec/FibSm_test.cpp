/*
 * Runs FibSm and FibFecIdInfoSm on the same inputs and checks that a FEC gets the same vias from
 * both: from its FecConfig in one, from its adjacency's record in the other. A test first sets up
 * fib, which the machines copy in start(), then changes tables and lets the review queue run out
 * with settle(). Each test runs twice, with a single table of adjacencies and with one for each
 * family.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "MplsAgent/fec/FibFecIdInfoSm.h"
#include "platform/kiv/value/Text.h"
#include "platform/zok/Backlog.h"
#include "testbed/Vias.h"

namespace MplsAgent {
namespace {

using Memtab::Fib::FecId, Memtab::Fib::Via, Mpls::FwdEqvClass, Mpls::LFib::Source;
using testing::ElementsAre, testing::IsEmpty;

// kFlex shares its prefix with kFec, so that only the algorithm tells their routes apart.
const FwdEqvClass kFec("10.0.0.1/32"), kFec6("2001:db8::1/128"), kFlex("10.0.0.1/32 algorithm 128");
// kOfIpv6 equals kA but for bit 56, and is the one adjacency that tableOf looks for in the IPv6
// table.
constexpr FecId kA{7}, kB{8}, kOfIpv6{uint64_t{1} << 56 | 7};

Via via(int n) { return {Testbed::nextHop(n).nextHop, Testbed::nextHop(n).intf}; }

// Both machines side by side, each with its own records, on a FIB with one table of adjacencies or with two.
class FibSmTest : public testing::TestWithParam<bool> {
 protected:
  FibSmTest() {
    if (GetParam()) fib.adjacencies.forwardingGenStatus = both;
    if (!GetParam()) fib.adjacencies = {nullptr, ipv4, ipv6};
  }
  void start(Source source = Source::ospfSrV4Prefix) {
    // The FECs are there before the machines, which must find them in their first walk and not
    // through a notice.
    for (const auto& map : {perFec, perAdjacency}) {
      map->sourceIs(source);
      for (const auto& fec : {kFec, kFec6, kFlex}) map->fecConfigIs(fec);
    }
    // Only FibSm gets the scheduler of the backlog, so the backlog counts the work of that machine
    // alone.
    machines = {Kiv::machine<FibSm>(backlog->scheduler(), perFec, fib, index),
                Kiv::machine<FibFecIdInfoSm>(scheduler, perAdjacency, fib, records)};
    settle();
  }
  // Just longer than the 0.1 s that a FEC waits for its review.
  void settle() { scheduler->runFor(0.11); }
  Memtab::Fib::AdjacencyTable& tableOf(FecId id) {
    if (GetParam()) return *both;
    if (id == kOfIpv6) return *ipv6;
    return *ipv4;
  }
  void adjacencyIs(const Memtab::Fib::Fec& adjacency) {
    tableOf(adjacency.fecId).fecIs(adjacency);
    settle();
  }
  void routeIs(const Memtab::SegmentRouting::SrRoute& route) {
    sr->srRouteIs(route);
    settle();
  }
  // The last bytes of the next hops.
  static std::vector<int> numbers(const auto& vias) {
    std::vector<int> result;
    for (const Mpls::FibVia& hop : vias) result.push_back(hop.nextHop.bytes()[3]);
    return result;
  }
  // On which both machines must agree.
  std::vector<int> vias(const FwdEqvClass& fec) const {
    // There is no record for a FEC that is filed under no adjacency; its FecConfig must then have
    // no vias either.
    const auto record = records->fecIdInfo(records->fecId(fec));
    const auto result = numbers(perFec->fecConfig(fec)->viaAllIntf());
    EXPECT_EQ(result, record ? numbers(record->viaAllIntf()) : std::vector<int>());
    return result;
  }

  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<Memtab::SegmentRouting::Status> sr = Lumo::make<Memtab::SegmentRouting::Status>();
  const Ptr<Memtab::FibGen::ForwardingStatus> both = Lumo::make<Memtab::FibGen::ForwardingStatus>();
  const Ptr<Memtab::Fib::ForwardingStatus> ipv4 = Lumo::make<Memtab::Fib::ForwardingStatus>();
  const Ptr<Memtab::Fib6::ForwardingStatus> ipv6 = Lumo::make<Memtab::Fib6::ForwardingStatus>();
  FibReader fib{.srStatus = sr};
  const Ptr<FecConfigMap> perFec = Lumo::make<FecConfigMap>(), perAdjacency = Lumo::make<FecConfigMap>();
  const Ptr<FecIdInfoTable> index = Lumo::make<FecIdInfoTable>(), records = Lumo::make<FecIdInfoTable>();
  const Ptr<Zok::Backlog> backlog = Lumo::make<Zok::Backlog>(scheduler);
  std::vector<Ptr<FibSm>> machines;
};
INSTANTIATE_TEST_SUITE_P(OneTable, FibSmTest, testing::Bool());

TEST_P(FibSmTest, TakesTheValidPrimaryViasAndKeepsThemWhileThereAreNone) {
  start();
  routeIs({kFec.prefix(), kA});
  EXPECT_THAT(vias(kFec), IsEmpty());
  Via labelled = via(2), management = via(3), flagged = via(4);
  labelled.mplsLabel = Zonet::MplsLabel::ipv4ExplicitNull;
  management.intf = Zonet::IntfId("Management1");
  flagged.flags = 6;
  // The last number says that the first five vias are primary. Via 2 falls out for its label and 3
  // for its interface, the second 1 is a duplicate, and 5 is a backup; 1 and 4 remain.
  adjacencyIs({kA, {via(1), labelled, management, flagged, via(1), via(5)}, 5});
  EXPECT_THAT(vias(kFec), ElementsAre(1, 4));
  EXPECT_EQ(perFec->fecConfig(kFec)->viaAllIntf()[1].flag, 1);

  // With no valid via at all, not even a backup, the vias stay. The same holds when the adjacency
  // is removed. A valid backup, as in the last step, says that the primary vias are really gone,
  // and empties the set.
  adjacencyIs({kA, {labelled}});
  EXPECT_THAT(vias(kFec), ElementsAre(1, 4));
  tableOf(kA).fecDel(kA);
  settle();
  EXPECT_THAT(vias(kFec), ElementsAre(1, 4));
  adjacencyIs({kA, {labelled, via(5)}, 1});
  EXPECT_THAT(vias(kFec), IsEmpty());
}

TEST_P(FibSmTest, EachFamilyAndAlgorithmHasItsRoute) {
  start();
  adjacencyIs({kA, {via(1)}});
  adjacencyIs({kB, {via(2)}});
  adjacencyIs({kOfIpv6, {via(6)}});
  routeIs({kFec.prefix(), kA, {30, 115}});
  routeIs({kFec6.prefix(), kOfIpv6});
  EXPECT_THAT(vias(kFec), ElementsAre(1));
  EXPECT_THAT(vias(kFec6), ElementsAre(6));
  // A route of the plain prefix table does not serve algorithm 128.
  EXPECT_THAT(vias(kFlex), IsEmpty());
  EXPECT_EQ(perAdjacency->fecConfig(kFec)->metricPref(), (Routing::MetricPref{30, 115}));

  routeIs({kFec6.prefix(), kA});
  // kFec still has its plain route to kA, yet must end on kB: the entry for its prefix and
  // algorithm goes first.
  for (const uint8_t algorithm : {0, 128}) sr->srRouteForPfxAlgoIs({{kFec.prefix(), algorithm}, kB});
  settle();
  EXPECT_THAT(vias(kFec6), ElementsAre(1));
  EXPECT_THAT(vias(kFec), ElementsAre(2));
  EXPECT_THAT(vias(kFlex), ElementsAre(2));

  // The end of the paths is that of every algorithm.
  routeIs({.prefix = kFec.prefix(), .popAndLookup = true});
  EXPECT_TRUE(perFec->fecConfig(kFec)->popAndLookupRoute());
  EXPECT_TRUE(perAdjacency->fecConfig(kFlex)->popAndLookupRoute());
  // The route's last value comes with the notice, and shows that popAndLookup was set. Without it
  // kFlex would not be queued and would keep the flag.
  sr->srRouteDel(kFec.prefix());
  settle();
  EXPECT_FALSE(perFec->fecConfig(kFec)->popAndLookupRoute());
  EXPECT_FALSE(perAdjacency->fecConfig(kFlex)->popAndLookupRoute());
}

TEST_P(FibSmTest, ARouteOfIpv4FindsNoAdjacencyInTheTableOfIpv6) {
  start();
  adjacencyIs({kOfIpv6, {via(6)}});
  routeIs({kFec.prefix(), kOfIpv6});
  // A single table holds the adjacencies of both families, so there the route finds via 6.
  EXPECT_EQ(vias(kFec).size(), GetParam() ? 1u : 0u);
}

TEST_P(FibSmTest, SomeSourcesServeNoIpv6) {
  // Adjacency and routes exist before the machines start, so no notice announces them.
  adjacencyIs({kA, {via(1)}});
  for (const auto& fec : {kFec, kFec6}) routeIs({fec.prefix(), kA});
  start(Source::bgpLuToIsisSr);
  EXPECT_THAT(vias(kFec), ElementsAre(1));
  EXPECT_THAT(vias(kFec6), IsEmpty());
}

TEST_P(FibSmTest, FollowsTheRoutesOfTheFibAfterADelay) {
  const auto routes = Lumo::make<Memtab::Fib::RouteStatus>();
  // Must be cleared before routeStatus is set, or the constructor of FibSm would end the process.
  fib.srStatus = nullptr;
  fib.routeStatus = routes;
  adjacencyIs({kA, {via(1)}});
  start(Source::isisSrToLdp);
  EXPECT_TRUE(backlog->empty());
  routes->routeIs({kFec.prefix(), kA});
  EXPECT_FALSE(backlog->empty());
  // 0.09 s is short of the delay, and 0.02 s more passes it.
  scheduler->runFor(0.09);
  EXPECT_THAT(vias(kFec), IsEmpty());
  scheduler->runFor(0.02);
  // The FIB has no algorithms, so kFlex follows the same route as kFec.
  for (const auto& fec : {kFec, kFlex}) EXPECT_THAT(vias(fec), ElementsAre(1));
  EXPECT_TRUE(backlog->empty());
  routes->routeDel(kFec.prefix());
  settle();
  for (const auto& fec : {kFec, kFlex}) EXPECT_THAT(vias(fec), IsEmpty());
}

TEST_P(FibSmTest, ARouteThatIsHeldBackChangesNothingButItsFecMayGo) {
  start();
  adjacencyIs({kA, {via(1)}});
  adjacencyIs({kB, {via(2)}});
  routeIs({kFec.prefix(), kA});
  // The route already names kB, but the vias must stay those of kA until the route comes without
  // the mark.
  routeIs({.prefix = kFec.prefix(), .fecId = kB, .deferred = true});
  EXPECT_THAT(vias(kFec), ElementsAre(1));
  routeIs({kFec.prefix(), kB});
  EXPECT_THAT(vias(kFec), ElementsAre(2));

  routeIs({.prefix = kFec.prefix(), .fecId = kA, .deferred = true});
  perFec->fecConfigDel(kFec);
  settle();
  // kFec was the only FEC with a route, so once it is taken out neither FECs nor adjacency records
  // may remain.
  EXPECT_EQ(index->fecIds() + index->fecIdInfos(), 0u);
}

}  // namespace
}  // namespace MplsAgent
