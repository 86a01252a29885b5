/*
 * Runs the monitor against a client that reads answer and vias afresh for each address it takes
 * from the backlog. The first test checks that a change of vias reaches exactly the users of that
 * id, a slice at a time. The second makes random changes, lets the scheduler run in between, and
 * compares what the client knows with the tables whenever the work has been finished.
 */
#include "platform/resolver/ResolverIdMonitorHelperSm.h"

#include <gtest/gtest.h>

#include <map>

#include "platform/kiv/Kiv.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace {
using namespace Routing;
using Zonet::IpGenAddr;

// Spreads the low 24 bits over the last three bytes: 258 gives 10.0.1.2.
IpGenAddr address(uint32_t number) {
  return {Zonet::AddressFamily::ipv4, {10, uint8_t(number >> 16), uint8_t(number >> 8), uint8_t(number)}};
}

// A client that remembers where each address led when it was last in the backlog.
struct Client {
  // A short slice makes work stop midway often, even with few addresses.
  Client() { scheduler->sliceIs(10); }

  void drain() {
    for (const IpGenAddr& a : backlog->backlog()) {
      backlog->backlogDel(a);
      ++reports;
      known[a] = leadsTo(a);
    }
  }
  NexthopResolverIdVia leadsTo(const IpGenAddr& a) const {
    // An address without an answer reads as the default one, whose id has no vias, so the result
    // is empty.
    return forwarding->nexthopResolverIdVia(status->nexthop(a).resolverId);
  }

  Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<NexthopVrfStatus> status = Lumo::make<NexthopVrfStatus>(L3::DEFAULT_NS);
  Ptr<NexthopResolverVrfForwardingStatus> forwarding = Lumo::make<NexthopResolverVrfForwardingStatus>(L3::DEFAULT_NS);
  Ptr<NexthopBacklog> backlog = Lumo::make<NexthopBacklog>();
  std::map<IpGenAddr, NexthopResolverIdVia> known;
  uint32_t reports = 0;

  Ptr<ResolverIdMonitorHelperSm> monitor() {
    return Kiv::machine<ResolverIdMonitorHelperSm>("ldp", status, backlog, forwarding, scheduler);
  }
};

TEST(ResolverIdMonitorHelperSm, ReportsTheUsersOfAResolverIdInSlices) {
  constexpr uint32_t kUsers = 100'000;
  Client client;
  // Address 5 alone gets id 8; a change of id 7 must therefore report 99,999 addresses and leave
  // this one out.
  for (uint32_t i = 0; i < kUsers; ++i) client.status->nexthopIs(address(i), {.resolverId = {i == 5 ? 8u : 7u}});
  auto monitor = client.monitor();
  client.scheduler->runUntilIdle();
  EXPECT_EQ(client.backlog->backlogs(), 0u);

  client.forwarding->nexthopResolverIdViaIs({7}, {{.nextHop = address(1)}});
  EXPECT_TRUE(client.scheduler->runNext());
  EXPECT_LE(client.backlog->backlogs(), 10u);
  client.scheduler->runUntilIdle();
  EXPECT_EQ(client.backlog->backlogs(), kUsers - 1);
  EXPECT_FALSE(client.backlog->backlogHas(address(5)));
}

// Whatever changes, and wherever a slice ends, the client finally knows where each address leads.
TEST(ResolverIdMonitorHelperSm, NoChangeIsMissed) {
  static constexpr uint32_t kAddresses = 240;  // an id has now few users, now many
  Testbed::forEachSeed(2, [](std::mt19937& random) {
    const Testbed::Dice dice{random};
    Client client;
    auto monitor = client.monitor();
    for (int round = 0; round < 10'000; ++round) {
      const IpGenAddr a = address(dice.below(kAddresses));
      const ResolverId id{dice.below(5)};
      switch (dice.below(6)) {
        case 0:
        case 1:
          // The metric varies apart from the id, so that some answers change while their vias stay
          // the same.
          client.status->nexthopIs(a, {.resolverId = id, .metricPref = {.metric = dice.below(2)}});
          break;
        case 2:
          client.status->nexthopDel(a);
          break;
        case 3:
          if (id) client.forwarding->nexthopResolverIdViaIs(id, {{.nextHop = address(dice.below(3))}, {.weight = 2}});
          break;
        case 4:
          client.forwarding->nexthopResolverIdViaDel(id);
          break;
        case 5:
          // Runs a single task, so the next changes can fall into the middle of a walk or a
          // report.
          client.scheduler->runNext();
          break;
      }
      if (dice.below(100) == 0) {
        monitor = client.monitor();
        // A new monitor does not report the answers it finds at its start, so the client has to
        // read them itself.
        for (uint32_t i = 0; i < kAddresses; ++i) client.known[address(i)] = client.leadsTo(address(i));
      }
      // Work may still be pending here, so what the client knows can be out of date until the
      // scheduler is idle.
      if (dice.below(3) == 0) client.drain();
      if (dice.below(50) != 0) continue;
      client.scheduler->runUntilIdle();
      client.drain();
      for (uint32_t i = 0; i < kAddresses; ++i) ASSERT_EQ(client.known[address(i)], client.leadsTo(address(i))) << i;
    }
  });
}

}  // namespace
