#include "platform/resolver/ResolverIdMonitorHelperSm.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "platform/kiv/Kiv.h"

namespace {
using namespace Routing;
using Zonet::IpGenAddr;

IpGenAddr address(uint32_t number) {
  return {Zonet::AddressFamily::ipv4, {10, uint8_t(number >> 16), uint8_t(number >> 8), uint8_t(number)}};
}

// A client that remembers where each address led when it was last in the backlog.
struct Client {
  Client() { scheduler->sliceIs(10); }

  void drain() {
    for (const IpGenAddr& a : backlog->backlog()) {
      backlog->backlogDel(a);
      ++reports;
      known[a] = leadsTo(a);
    }
  }
  NexthopResolverIdVia leadsTo(const IpGenAddr& a) const {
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
  constexpr uint32_t kAddresses = 240;  // an id has now few users, now many
  const auto seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  auto upTo = [&](uint32_t n) { return uint32_t(random() % n); };
  Client client;
  auto monitor = client.monitor();
  for (int round = 0; round < 20'000; ++round) {
    const IpGenAddr a = address(upTo(kAddresses));
    const ResolverId id{upTo(5)};
    switch (upTo(6)) {
      case 0:
      case 1:
        client.status->nexthopIs(a, {.resolverId = id, .metricPref = {.metric = upTo(2)}});
        break;
      case 2:
        client.status->nexthopDel(a);
        break;
      case 3:
        if (id) client.forwarding->nexthopResolverIdViaIs(id, {{.nextHop = address(upTo(3))}, {.weight = 2}});
        break;
      case 4:
        client.forwarding->nexthopResolverIdViaDel(id);
        break;
      case 5:
        client.scheduler->runNext();
        break;
    }
    if (upTo(100) == 0) {
      monitor = client.monitor();
      for (uint32_t i = 0; i < kAddresses; ++i) client.known[address(i)] = client.leadsTo(address(i));
    }
    if (upTo(3) == 0) client.drain();
    if (upTo(50) != 0) continue;
    client.scheduler->runUntilIdle();
    client.drain();
    for (uint32_t i = 0; i < kAddresses; ++i) ASSERT_EQ(client.known[address(i)], client.leadsTo(address(i))) << i;
  }
}

}  // namespace
