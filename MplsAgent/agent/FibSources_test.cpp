/*
 * Drives one router per test case and reads its label routes as text. The fixture sets up the
 * segment routing side, with the IGP's prefix and neighbour; the tests then add LDP, FIB or IPv6
 * state and compare what route() describes. The cases combine the IGP with a toggle that says
 * whether the FIB uses one table.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/protocols/FlexAlgoConfig.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/Ldp.h"
#include "testbed/Published.h"

// The label sources whose next hops come from the FIB, in the running agent: for either IGP, and wherever the FIB
// publishes its adjacencies.
namespace {

using Mpls::Protocol, Testbed::Igp, Zonet::IpGenPrefix;

const IpGenPrefix kPrefix("10.0.0.9/32"), kPrefix6("2001:db8::9/128");
const Mpls::FibVia kByIgp{Zonet::IpGenAddr("10.0.1.2"), Zonet::IntfId("Ethernet1")};
const Mpls::FibVia kByIgp6{Zonet::IpGenAddr("fe80::2"), Zonet::IntfId("Ethernet1")};
const Mpls::FibVia kByFib{Zonet::IpGenAddr("10.0.2.2"), Zonet::IntfId("Ethernet2")};

// The IGP's routes lead to a neighbour that does segment routing, the FIB's to one that does LDP.
struct FibSources : testing::TestWithParam<std::tuple<Protocol, bool>> {
  FibSources() {
    router.start();
    router.config->mplsRoutingIs(true);
    igp.enable(id(1), {40000, 1000});
    igp.globalBlockIs(id(2), {52000, 1000});
    igp.neighbourIs(kByIgp, id(2));
    fib.adjacencyIs(Testbed::adjacencyOver({81}, {kByIgp}, /*ucmp=*/true));
    // Index 9 is added to the start of a block: packets come in with 40000 + 9 = 40009 and leave
    // to router 2 with 52000 + 9 = 52009.
    igp.prefixSegmentIs({kPrefix}, {.sid = {9}, .routerId = id(9)});
    igp.routeIs({kPrefix}, {81});
  }
  Mpls::RouterId id(uint8_t n) const { return isis ? Igp::isis(n) : Igp::ospf(n); }
  std::string route(uint32_t label) {
    router.runFor(6);
    return Testbed::describe(*router.transit, label);
  }

  // Members are initialised in this order: the toggle reads oneTable, and it must hold before the
  // router is made.
  const bool isis = std::get<0>(GetParam()) == Protocol::isis, oneTable = std::get<1>(GetParam());
  const Kiv::ToggleHeld toggle{"FibGenMountPath", "RoutingLib.json", oneTable};
  Testbed::Router router;
  Igp igp{router, std::get<0>(GetParam())};
  Testbed::Fib fib{router};
  Testbed::Ldp ldp{router};
};
INSTANTIATE_TEST_SUITE_P(IgpAndOneTable, FibSources,
                         testing::Combine(testing::Values(Protocol::isis, Protocol::ospf), testing::Bool()));

TEST_P(FibSources, SegmentsAndLdpLeadIntoEachOther) {
  using testing::HasSubstr;
  EXPECT_THAT(route(40009), HasSubstr("swap 52009 to 10.0.1.2 on Ethernet1"));
  // The adjacency was published with ucmp set; the flag is expected on the route just when the FIB
  // uses one table.
  EXPECT_EQ(router.transit->lfibRoute({40009}).ucmp, oneTable);

  ldp.runningIs(true);
  ldp.localLabelIs(kPrefix, 100);
  ldp.localLabelIs(kPrefix6, 106);
  igp.routeIs({kPrefix6}, fib.ipv6Id(81));
  EXPECT_THAT(route(100), HasSubstr("swap 52009 to 10.0.1.2 on Ethernet1"));
  EXPECT_EQ(route(106), "no route");

  ldp.neighbourIs(kByFib.nextHop, ldp.peer(3));
  ldp.peerLabelIs(ldp.peer(3), kPrefix, 300);
  fib.adjacencyIs({82}, {kByFib});
  fib.routeIs(kPrefix, {82});
  // Without the IGP's route, the segment's label must follow the FIB's route to the LDP neighbour,
  // and LDP's own label 100 has no segment left to lead into.
  igp.routeDel({kPrefix});
  EXPECT_THAT(route(40009), HasSubstr("swap 300 to 10.0.2.2 on Ethernet2"));
  EXPECT_EQ(route(100), "no route");
}

using IsisFibSources = FibSources;
// The alias gives the suite a name of its own, so that it can be run for IS-IS alone.
INSTANTIATE_TEST_SUITE_P(OneTable, IsisFibSources, testing::Combine(testing::Values(Protocol::isis), testing::Bool()));

TEST_P(IsisFibSources, AlsoServeIpv6AndFlexibleAlgorithms) {
  igp.neighbourIs(kByIgp6, id(2));
  fib.adjacencyIs(fib.ipv6Id(81), {kByIgp6});
  // 128 is the first number that the standard leaves to flexible algorithms.
  igp.prefixSegmentIs({kPrefix6, 128}, {.sid = {6}, .routerId = id(9)});
  igp.routeIs({kPrefix6, 128}, fib.ipv6Id(81));
  EXPECT_THAT(route(40006), testing::HasSubstr("swap 52006 to fe80::2 on Ethernet1"));

  router.central<FlexAlgo::Config>("te/flexalgo/config")->definitionIs(128)->colorIs(7);
  router.idle();
  const auto tunnels = router.shared<Tunnel::TunnelTable::FlexAlgoTunnelTable>("tunnel/tunnelTable/isisFlexAlgo");
  ASSERT_EQ(tunnels->entrys(), 1u);
  EXPECT_EQ((*tunnels->entry().begin()).color, 7u);
}

}  // namespace
