/*
 * Drives LdpLfibNexthopSmManager by hand and checks both of its sides: the addresses it requests
 * from two resolvers, and the vias and metric it writes into the FecConfigs. Each test fills the
 * resolvers' tables, creates the machine with start(), and changes the tables further. Queued work
 * waits until the test runs the scheduler, so a test decides how much has been worked in before it
 * looks.
 */
#include "MplsAgent/sources/LdpLfibNexthopSmManager.h"

#include <gmock/gmock.h>

#include <set>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/value/Text.h"
#include "platform/zok/Backlog.h"
#include "testbed/Resolver.h"

namespace {
using namespace MplsAgent;
using Mpls::FibVia;
using Routing::NexthopResolverVia;
using testing::UnorderedElementsAre;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

struct Resolver : Testbed::Resolver {
  using Testbed::Resolver::Resolver;
  operator NexthopResolver() const { return {questions, answers, ways}; }
  void start() const {
    answers->vrfIs(L3::DEFAULT_NS);
    ways->vrfIs(L3::DEFAULT_NS);
  }
  // An absent VRF and an empty one both give an empty list, which is why the first test also asks
  // vrfHas() at its end.
  std::vector<std::string> requests() const {
    std::vector<std::string> result;
    if (auto vrf = questions->vrf(L3::DEFAULT_NS))
      for (const IpGenAddr& address : vrf->nexthop()) result.push_back(address.stringValue());
    return result;
  }
};

FibVia hop(std::string_view address, uint32_t weight = 1) {
  return {.nextHop = IpGenAddr(address), .intf = IntfId("Ethernet1"), .weight = weight};
}
NexthopResolverVia via(std::string_view address, uint32_t weight = 1) {
  return {.nextHop = IpGenAddr(address), .intf = IntfId("Ethernet1"), .weight = weight};
}

std::set<FibVia> hops(const FecConfig& fecConfig) { return Testbed::setOf<FibVia>(fecConfig.viaAllIntf()); }

// The machine alone, on the tables of a router whose agent doesn't run.
struct LdpLfibNexthop : testing::Test {
  const Testbed::Router router;
  const Ptr<FecConfigMap> fecs = Lumo::make<FecConfigMap>();
  const Ptr<Zok::TaskScheduler> scheduler = router.host.scheduler();
  const Ptr<Zok::Backlog> backlog = Lumo::make<Zok::Backlog>(scheduler);
  const Resolver ldp{router}, ldpOverRsvp{router, Resolver::kOverRsvp};
  Ptr<LdpLfibNexthopSmManager> manager;

  void start() {
    manager = Kiv::machine<LdpLfibNexthopSmManager>(fecs, ldp, ldpOverRsvp, backlog->scheduler(), scheduler, nullptr);
  }
  Ptr<FecConfig> fec(std::string_view prefix) const { return fecs->fecConfigIs(IpGenPrefix(prefix)); }
};

TEST_F(LdpLfibNexthop, EachAddressIsAskedForWhileAFecHasIt) {
  fec("10.0.0.0/24");
  // This request has no FEC, as if a predecessor had left it. It outlasts runFor(59) and goes with
  // the one more, at 60 in all.
  ldp.questions->vrfIs(L3::DEFAULT_NS)->nexthopIs(IpGenAddr("10.9.9.9"));
  start();
  scheduler->runFor(59);
  EXPECT_THAT(ldp.requests(), UnorderedElementsAre("10.0.0.0", "10.9.9.9"));
  scheduler->runFor(1);
  EXPECT_THAT(ldp.requests(), UnorderedElementsAre("10.0.0.0"));
  fec("10.0.0.0/32");
  fec("10.0.0.0/16");
  fec("2001:db8::1/128");
  EXPECT_THAT(ldpOverRsvp.requests(), UnorderedElementsAre("10.0.0.0", "2001:db8::1"));
  for (const char* prefix : {"10.0.0.0/24", "10.0.0.0/32"}) fecs->fecConfigDel(IpGenPrefix(prefix));
  EXPECT_THAT(ldp.requests(), UnorderedElementsAre("10.0.0.0", "2001:db8::1"));
  fecs->fecConfigDel(IpGenPrefix("10.0.0.0/16"));
  EXPECT_THAT(ldp.requests(), UnorderedElementsAre("2001:db8::1"));
  manager = nullptr;
  EXPECT_FALSE(ldp.questions->vrfHas(L3::DEFAULT_NS));
  EXPECT_FALSE(ldpOverRsvp.questions->vrfHas(L3::DEFAULT_NS));
}

TEST_F(LdpLfibNexthop, OnlyViasThatLabelledPacketsCanTakeAreUsed) {
  ldp.start();
  start();
  const auto host = fec("10.0.0.1/32"), network = fec("10.0.0.2/31");
  NexthopResolverVia labelled = via("10.0.1.3"), explicitNull = via("10.0.1.4"), backup = via("10.0.1.5"),
                     management = via("10.0.1.6"), implicitNull = via("10.0.1.7");
  implicitNull.mplsLabel = 3;
  labelled.mplsLabel = 100;
  explicitNull.mplsLabel = 0;
  backup.backup = true;
  management.intf = IntfId("Management1");
  // Of seven vias two remain. A via with an MPLS label drops out whatever the label is, 0 and 3
  // included, and so do the backup and the one on Management1. The weight 5 comes through
  // unchanged.
  ldp.wayIs(7, {via("10.0.1.1"), via("10.0.1.2", 5), labelled, explicitNull, implicitNull, backup, management});
  ldp.answerIs(IpGenAddr("10.0.0.1"), 7);
  ldp.answerIs(IpGenAddr("10.0.0.2"), 7);
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.1"), hop("10.0.1.2", 5)}));
  EXPECT_EQ(host->metricPref(), (Routing::MetricPref{10, 110}));
  // The /31 has an answer for its address too, but only a host prefix gets next hops.
  EXPECT_TRUE(network->viaAllIntf().empty());

  // The way still exists but has no usable via left, so the vias go while the metric of the answer
  // stays.
  ldp.wayIs(7, {labelled});
  scheduler->runUntilIdle();
  EXPECT_TRUE(host->viaAllIntf().empty());
  EXPECT_EQ(host->metricPref(), (Routing::MetricPref{10, 110}));
}

TEST_F(LdpLfibNexthop, ATunnelWinsAndTheOtherWayReturnsWhenItGoes) {
  ldp.start();
  start();
  const auto host = fec("10.0.0.1/32");
  ldp.wayIs(1, {via("10.0.1.1"), via("10.0.1.2")});
  ldp.answerIs(IpGenAddr("10.0.0.1"), 1, {10, 110});
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.1"), hop("10.0.1.2")}));

  ldpOverRsvp.start();
  ldpOverRsvp.answerIs(IpGenAddr("10.0.0.1"), 1, {20, 7});
  // A tunnel whose way is known to be empty doesn't win: the metric remains LDP's 10, not 20.
  ldpOverRsvp.wayIs(1, {});
  scheduler->runUntilIdle();
  EXPECT_EQ(host->metricPref(), (Routing::MetricPref{10, 110}));
  ldpOverRsvp.wayIs(1, {via("10.0.1.2"), via("10.0.1.3")});
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.2"), hop("10.0.1.3")}));
  EXPECT_EQ(host->metricPref(), (Routing::MetricPref{20, 7}));

  ldpOverRsvp.answers->vrfDel(L3::DEFAULT_NS);
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.1"), hop("10.0.1.2")}));
  ldp.answers->vrf(L3::DEFAULT_NS)->nexthopDel(IpGenAddr("10.0.0.1"));
  scheduler->runUntilIdle();
  EXPECT_TRUE(host->viaAllIntf().empty());
  EXPECT_EQ(host->metricPref(), Routing::MetricPref());
}

TEST_F(LdpLfibNexthop, TheLastWayStaysUntilTheViasOfANewAnswerCome) {
  ldp.start();
  start();
  const auto host = fec("10.0.0.1/32");
  ldp.wayIs(1, {via("10.0.1.1")});
  ldp.answerIs(IpGenAddr("10.0.0.1"), 1);
  scheduler->runUntilIdle();
  // Way 2 isn't published yet, which differs from an empty way: the old via and the old metric 10
  // both stay, so the new metric isn't paired with old vias.
  ldp.answerIs(IpGenAddr("10.0.0.1"), 2, {20, 110});
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.1")}));
  EXPECT_EQ(host->metricPref(), (Routing::MetricPref{10, 110}));
  ldp.wayIs(2, {via("10.0.1.2")});
  scheduler->runUntilIdle();
  EXPECT_EQ(hops(*host), (std::set{hop("10.0.1.2")}));
}

// A restart waits for these, but not for RSVP.
TEST_F(LdpLfibNexthop, SaysWhenAllAnswersAreWorkedIn) {
  // One item per turn, so that after runNext() below some of the work for the two FECs is still
  // left.
  scheduler->sliceIs(1);
  fec("10.0.0.1/32");
  fec("10.0.0.2/32");
  start();
  scheduler->runUntilIdle();
  ldpOverRsvp.start();
  EXPECT_TRUE(backlog->empty());
  scheduler->runUntilIdle();
  ldp.start();
  scheduler->runNext();
  EXPECT_FALSE(backlog->empty());
  scheduler->runUntilIdle();
  EXPECT_TRUE(backlog->empty());
  // No turn runs between the new FEC and the check, so the Backlog must become busy inside the
  // notice itself.
  fec("10.0.0.3/32");
  EXPECT_FALSE(backlog->empty());
  scheduler->runUntilIdle();
  EXPECT_TRUE(backlog->empty());
}

}  // namespace
