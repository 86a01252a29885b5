// Static configuration in the running agent: a controller's routes over a few next hops and 1,000 BGP peers, multicast
// labels, and tunnels. Every case comes in two sizes, to show that it is linear.
#include "bench/Fecs.h"
#include "bench/TimedRouter.h"
#include "testbed/Fib.h"
#include "testbed/FibResolver.h"
#include "testbed/Links.h"
#include "testbed/StaticConfig.h"

namespace {

using bench::address;
using bench::label;
using bench::whenFilled;
using Testbed::StaticConfig;
using Zonet::IpGenAddr;

// 1,000 is a multiple of 4, so all routes of one peer go over the same next hop.
constexpr uint32_t kHops = 4, kPeers = 1000;

// Gives every route what it depends on before the agent starts: BGP sessions that are up, next
// hops that are resolved, and adjacencies. The cases then take one of these away or change it, and
// count the routes in the output.
struct StaticRouter : bench::TimedRouter {
  explicit StaticRouter(const benchmark::State& state) : size(bench::sizeOf(state)) {
    config->mplsRoutingIs(true);
    for (uint32_t i = 0; i < kPeers; ++i) links.sessionIs(peer(i), true);
    for (uint32_t i = 0; i < kHops; ++i) {
      // All four adjacencies lead to neighbour 1 at first, so nextHopChanges() can tell the moved
      // vias by the address of neighbour 2.
      adjacencyIs(i, 1);
      resolver.answerIs(hop(i), Zonet::IpGenPrefix(hop(i)), i + 1);
      multicastResolver.answerIs(hop(i), Zonet::IpGenPrefix(hop(i)), i + 1);
    }
    start();
    runFor(60);
  }

  static IpGenAddr hop(uint32_t i) { return address(1, i % kHops); }
  static IpGenAddr peer(uint32_t i) { return address(2, i % kPeers); }
  // Takes the index of the hop, not its address. Adjacency hop + 1 is the one that the resolvers
  // answer with for this hop.
  void adjacencyIs(uint32_t hop, uint32_t neighbour) {
    fib.adjacencyIs({{hop + 1}, {{address(3, neighbour), bench::kEthernet1}}});
  }
  // The input is a parameter because it may be a controller's, already published, or one that
  // inputComes() fills in private. Route i swaps its label for the same label and depends on peer
  // i % 1000 as well as on hop i % 4.
  static void routeIs(const Kiv::Ptr<Mpls::RouteConfigInput>& input, uint32_t i) {
    const Mpls::Via via{.nextHop = hop(i), .trackBgpPeer = true, .bgpPeer = peer(i)};
    StaticConfig::routeIs(input, StaticConfig::rkm(label(i), 1), {StaticConfig::swap(label(i), via)});
  }
  void fill() {
    const auto controller = statics.controller("te");
    forEach(size, [&](uint32_t i) { routeIs(controller, i); });
    wait(1);
  }
  // One turn, and what follows from it after the machines' delays.
  template <class F>
  void happens(F f) {
    once(f);
    wait(1);
  }

  // Set first, from the benchmark's argument. The helpers below need only the base class, which is
  // complete by then.
  const uint32_t size;
  const StaticConfig statics{*this};
  const Testbed::FibResolver resolver{*this}, multicastResolver{*this, Testbed::FibResolver::kMulticast};
  const Testbed::Links links{*this};
  const Testbed::Fib fib{*this};
};

void fill(benchmark::State& state) {
  StaticRouter router(state);
  // Taken after the router is built, so the bytes per route leave out the agent itself.
  const double before = bench::bytesInUse();
  for (auto _ : state) router.fill();
  router.expectRoutes(state, router.size);
  state.counters["bytes/route"] = (bench::bytesInUse() - before) / router.size;
  router.report(state);
}

// A controller publishes an input that it has filled before.
void inputComes(benchmark::State& state) {
  StaticRouter router(state);
  const auto input = Lumo::make<Mpls::RouteConfigInput>();
  // No controller has this input yet, so the routes reach the agent all at once when it is
  // published below.
  for (uint32_t i = 0; i < router.size; ++i) router.routeIs(input, i);
  for (auto _ : state) router.happens([&] { router.statics.controllers->entityPtrIs("te", input); });
  router.expectRoutes(state, router.size);
  router.report(state);
}

void peerFlaps(benchmark::State& state, StaticRouter& router) {
  router.happens([&] { router.links.sessionIs(router.peer(0), false); });
  // Peer 0 has routes 0, 1000, 2000 and so on, hence the division rounds up. Of 100,000 routes 100
  // go and 99,900 stay; of 1,500 it would be two that go, 0 and 1000.
  router.expectRoutes(state, router.size - (router.size + kPeers - 1) / kPeers);
  router.happens([&] { router.links.sessionIs(router.peer(0), true); });
  router.expectRoutes(state, router.size);
}

void bgpGoes(benchmark::State& state, StaticRouter& router) {
  // Each route tracks a BGP peer, so none may stay without the VRF.
  router.happens([&] { router.links.bgpVrfs->deleteEntity(L3::DEFAULT_NS); });
  router.expectRoutes(state, 0);
}

// That of a quarter of the routes.
void nextHopChanges(benchmark::State& state, StaticRouter& router) {
  router.happens([&] { router.adjacencyIs(0, 2); });
  uint32_t moved = 0;
  // Counts vias, not routes, and so relies on each route having a via of its own in the output.
  // Hop 0 has every fourth route, rounded up: 25,000 of 100,000.
  Mpls::LfibStatus::mplsViaAttr::forEach(*router.transit, [&](auto& via) { moved += via.nextHop == address(3, 2); });
  if (moved != (router.size + kHops - 1) / kHops) state.SkipWithError("the routes are wrong");
  router.expectRoutes(state, router.size);
}

void routesGo(benchmark::State& state, StaticRouter& router) {
  const auto controller = router.statics.controller("te");
  // The key must be the one routeIs() used, label and 1. The routes go one by one and the
  // controller stays, while controllerGoes() drops it with all its routes in one turn.
  router.forEach(router.size, [&](uint32_t i) { controller->routeDel(StaticConfig::rkm(label(i), 1)); });
  router.wait(1);
  router.expectRoutes(state, 0);
}

void controllerGoes(benchmark::State& state, StaticRouter& router) {
  router.happens([&] { router.statics.controllers->deleteEntity("te"); });
  router.expectRoutes(state, 0);
}

void mplsGoesAndComes(benchmark::State& state, StaticRouter& router) {
  router.happens([&] { router.config->mplsRoutingIs(false); });
  router.expectRoutes(state, 0);
  router.happens([&] { router.config->mplsRoutingIs(true); });
  // The routes get another 60 seconds here, beyond the one in happens(), before they are counted.
  router.wait(60);
  router.expectRoutes(state, router.size);
}

// They are configured, then their one next hop fails.
void multicastLabels(benchmark::State& state) {
  // All labels use hop 0, so one lost answer must empty the table. The full count is checked
  // first, inside the loop; otherwise routes that never came would pass as routes that went.
  StaticRouter router(state);
  for (auto _ : state) {
    router.forEach(router.size, [&](uint32_t i) {
      router.statics.multicastRouteIs(label(i), {{router.hop(0), label(i)}});
    });
    router.wait(1);
    router.expectRoutes(state, router.size);
    router.happens([&] { router.multicastResolver.answerDel(router.hop(0)); });
  }
  router.expectRoutes(state, 0);
  router.report(state);
}

// They are configured, then their one interface comes up.
void tunnels(benchmark::State& state) {
  // The constructor does not switch routing on for this interface, so the entries are there before
  // it comes up, and one event has to bring all tunnels.
  StaticRouter router(state);
  for (auto _ : state) {
    router.forEach(router.size, [&](uint32_t i) {
      router.statics.tunnels->entryIs({"tunnel" + std::to_string(i),
                                       bench::fec(i).prefix(),
                                       {StaticConfig::push(label(i), router.hop(0), bench::kEthernet1)}});
    });
    router.happens([&] { router.links.routingIs(bench::kEthernet1, Zonet::AddressFamily::ipv4, true); });
  }
  if (router.shared<Tunnel::TunnelTable::StaticTunnelTable>("tunnel/tunnelTable/static")->entrys() != router.size)
    state.SkipWithError("the number of tunnels is wrong");
  router.report(state);
}

template <uint32_t full>
void sizes(benchmark::internal::Benchmark* cases) {
  // The second size is four times the first, so a linear case takes about four times as long:
  // 25,000 and 100,000 routes, or 2,500 and 10,000.
  cases->Apply(bench::sizes<full / 4, full>)->Iterations(1);
}

}  // namespace

BENCHMARK(fill)->Name("new routes")->Apply(sizes<100'000>);
BENCHMARK(inputComes)->Name("a filled input comes")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , peerFlaps)->Name("a BGP peer flaps")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , bgpGoes)->Name("BGP goes")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , nextHopChanges)->Name("a next hop changes")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , routesGo)->Name("the routes go")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , controllerGoes)->Name("the controller goes")->Apply(sizes<100'000>);
BENCHMARK_CAPTURE(whenFilled, , mplsGoesAndComes)->Name("MPLS off and on")->Apply(sizes<100'000>);
BENCHMARK(multicastLabels)->Name("multicast labels")->Apply(sizes<10'000>);
BENCHMARK(tunnels)->Name("tunnels")->Apply(sizes<10'000>);
