// Segment routing in the running agent: a router with 64 neighbours in a network of 2,000, which has 20,000 prefix
// segments and 2,000 adjacency segments. Every neighbour has a label for every prefix segment.
#include "bench/Fecs.h"
#include "bench/TimedRouter.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"

namespace {

using bench::whenFilled;

// The label ranges must not meet: the own block is 16,000 to 115,999, the other one 500,000 to
// 599,999, and the own adjacency labels start at 900,000. With 20,000 prefixes the highest segment
// index is 21,999, well within a block.
constexpr uint32_t kNeighbours = 64, kSrgbSize = 100'000, kOwnBase = 16'000, kOtherBase = 500'000;

// The first 64 are the neighbours.
Mpls::RouterId routerId(uint32_t n) {
  // The number fills the last two bytes, high byte first: 300 becomes 1, 44. The router itself
  // takes 0xffff, so the others must stay below that.
  return Mpls::RouterId::isis({{1, 0, 0, 0, static_cast<uint8_t>(n >> 8), static_cast<uint8_t>(n)}});
}
Mpls::FibVia viaTo(uint32_t n) { return {bench::address(1, n), Zonet::IntfId(Testbed::text("Ethernet", n + 1))}; }

// Sets up the neighbours and their adjacencies, then starts the agent and lets it settle for 60
// seconds, all before a case is measured. fill() brings the segments, and expect() compares the
// tables with what was filled in.
struct SrRouter : bench::TimedRouter {
  // Adjacency n + 1 of the FIB leads over neighbour n and the next.
  explicit SrRouter(const benchmark::State& state) : prefixes(bench::sizeOf(state)) {
    config->mplsRoutingIs(true);
    for (uint32_t n = 0; n < kNeighbours; ++n) {
      isis.neighbourIs(viaTo(n), routerId(n));
      // The last adjacency wraps around: number 64 leads over neighbours 63 and 0.
      fib.adjacencyIs({n + 1}, {viaTo(n), viaTo((n + 1) % kNeighbours)});
    }
    isis.enable(self, {kOwnBase, kSrgbSize});
    start();
    runFor(60);
  }

  void fill() {
    // A small case can have fewer adjacency segments than neighbours, and still each neighbour
    // needs a label block.
    const uint32_t routers = std::max(adjacencies, kNeighbours);
    // Each router has another base, so one index has another label at each neighbour: index 0 is
    // 200,000 at neighbour 0 and 200,001 at neighbour 1.
    forEach(routers, [&](uint32_t n) { isis.globalBlockIs(routerId(n), {200'000 + n, kSrgbSize}); });
    forEach(prefixes, [&](uint32_t i) {
      isis.prefixSegmentIs({bench::fec(i).prefix()}, {.sid = {i}, .routerId = routerId(i % routers)});
      isis.routeIs({bench::fec(i).prefix()}, {i % kNeighbours + 1});
    });
    // The first 64 belong to this router and have labels of their own. The others belong to remote
    // routers and take the indexes after the prefix segments: with 20,000 prefixes, i = 64 gets
    // index 20,064.
    forEach(adjacencies, [&](uint32_t i) {
      const uint32_t n = i % kNeighbours;
      if (i < kNeighbours)
        isis.adjacencySegmentIs({{900'000 + i, true}}, {self, true, {viaTo(n)}, routerId(n)});
      else
        isis.adjacencySegmentIs({{prefixes + i}}, {.owner = routerId(i), .fecId = {n + 1}});
    });
    wait(10);
  }

  // All is published, and the first segment goes from this label to that one of the first neighbour.
  void expect(benchmark::State& state, uint32_t in = kOwnBase, uint32_t out = 200'000) const {
    // A prefix segment makes a route, a tunnel and a binding for each neighbour; an adjacency
    // segment makes a route only. With 20,000 prefixes that is 22,000 routes, 20,000 tunnels and
    // 1,280,000 bindings.
    if (transit->lfibRoutes() != prefixes + adjacencies || tunnels->entrys() != prefixes ||
        bindings->peerLbtLabels() != prefixes * kNeighbours)
      state.SkipWithError("the number of routes, tunnels or bindings is wrong");
    const auto viaSet = transit->viaSet(transit->lfibRoute(Mpls::RouteKey::fromLabel(in)).viaSetKey);
    // Prefix 0 goes over adjacency 1, so over neighbours 0 and 1 with different labels. One via
    // with the label of neighbour 0 is enough.
    if (std::ranges::none_of(viaSet.viaKey(), [&](auto key) { return transit->mplsVia(key).labelStack.top() == out; }))
      state.SkipWithError("the route is wrong");
  }

  // Must stay before adjacencies, which is computed from it.
  const uint32_t prefixes, adjacencies = prefixes / 10;
  const Mpls::RouterId self = routerId(0xffff);
  const Testbed::Igp isis{*this};
  const Testbed::Fib fib{*this};
  const Kiv::Ptr<const Tunnel::TunnelTable::SrTunnelTableBase> tunnels =
      shared<Tunnel::TunnelTable::SrTunnelTableBase>("tunnel/tunnelTable/isisSr");
  const Kiv::Ptr<const CommonLibMemtab::LabelBindingTable> bindings =
      shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/isisV4");
};

void fill(benchmark::State& state) {
  // Taken before the router exists, so the bytes per binding include the whole agent.
  const double before = bench::bytesInUse();
  SrRouter router(state);
  for (auto _ : state) router.fill();
  router.expect(state);
  state.counters["bytes/binding"] = (bench::bytesInUse() - before) / (router.prefixes * kNeighbours);
  router.report(state);
}

// The incoming label stays, and only the label towards neighbour 0 changes. In ownSrgb() it is the
// other way round.
void neighboursSrgb(benchmark::State& state, SrRouter& router) {
  router.once([&] { router.isis.globalBlockIs(routerId(0), {kOtherBase, kSrgbSize}); });
  router.wait(10);
  router.expect(state, kOwnBase, kOtherBase);
}

void ownSrgb(benchmark::State& state, SrRouter& router) {
  router.once([&] { router.isis.status->srgbIs({kOtherBase, kSrgbSize}); });
  router.wait(10);
  router.expect(state, kOtherBase);
}

// The adjacency segments stay, and so must their routes.
void segmentsGo(benchmark::State& state, SrRouter& router) {
  router.forEach(router.prefixes, [&](uint32_t i) { router.isis.prefixSegmentDel({bench::fec(i).prefix()}); });
  router.wait(10);
  if (router.transit->lfibRoutes() != router.adjacencies || router.tunnels->entrys() ||
      router.bindings->peerLbtLabels())
    state.SkipWithError("something is left");
}

void off(benchmark::State& state, SrRouter& router) {
  router.once([&] { router.isis.disable(); });
  router.wait(10);
  if (router.transit->lfibRoutes() || router.tunnels->entrys() || router.bindings->peerLbtLabels())
    state.SkipWithError("something is left");
}

// Nothing is filled in again: expect() wants the full tables back from the segments that were
// given before.
void offAndOn(benchmark::State& state, SrRouter& router) {
  off(state, router);
  router.once([&] { router.isis.enable(router.self, {kOwnBase, kSrgbSize}); });
  router.wait(10);
  router.expect(state);
}

void restart(benchmark::State& state, SrRouter& router) {
  router.crashAndRecover();
  router.expect(state);
}

// One iteration only, since a case changes the router and does not put it back.
void sizes(benchmark::internal::Benchmark* cases) { cases->Apply(bench::sizes<5'000, 20'000>)->Iterations(1); }

}  // namespace

BENCHMARK(fill)->Name("new segments")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , neighboursSrgb)->Name("a neighbour's SRGB changes")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , ownSrgb)->Name("the own SRGB changes")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , segmentsGo)->Name("the prefix segments go")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , off)->Name("segment routing off")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , offAndOn)->Name("off and on")->Apply(sizes);
BENCHMARK_CAPTURE(whenFilled, , restart)->Name("restart")->Apply(sizes);
