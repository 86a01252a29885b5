// The whole road of LDP labels in the running agent, from the bindings that LDP publishes to the label routes that the
// hardware is given, beside the same routes put into the standard library's tables by who knows all of them.
#include "bench/LdpRouter.h"

namespace {

using bench::LdpRouter;

uint32_t fecsOf(const benchmark::State& state) { return static_cast<uint32_t>(state.range(0)); }

void expectRoutes(benchmark::State& state, const LdpRouter& router, uint32_t routes) {
  if (router.transit->lfibRoutes() != routes) state.SkipWithError("the number of routes is wrong");
}

// The first FEC's way in the hardware.
Zonet::IpGenAddr firstNextHop(const Mpls::LfibStatus& lfib) {
  const auto route = lfib.lfibRoute(Mpls::RouteKey::fromLabel(bench::label(0)));
  const auto viaSet = lfib.viaSet(route.viaSetKey);
  return viaSet.viaKey().empty() ? Zonet::IpGenAddr() : lfib.mplsVia(viaSet.viaKey()[0]).nextHop;
}

void plainTables(benchmark::State& state) {
  const uint32_t fecs = fecsOf(state);
  for (auto _ : state) {
    const double before = bench::bytesInUse();
    bench::StandardTables tables;
    for (uint32_t i = 0; i < fecs; ++i) tables.add(i);
    state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  }
  state.SetItemsProcessed(state.iterations() * fecs);
}

double bytesOfOthers(uint32_t fecs) {
  const double before = bench::bytesInUse();
  LdpRouter router(false);
  router.fill(fecs);
  return bench::bytesInUse() - before;
}

void fill(benchmark::State& state) {
  const uint32_t fecs = fecsOf(state);
  state.counters["of others"] = bytesOfOthers(fecs) / fecs;
  const double before = bench::bytesInUse();
  LdpRouter router;
  for (auto _ : state) router.fill(fecs);
  expectRoutes(state, router, fecs);
  state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  router.report(state);
  state.SetItemsProcessed(fecs);
}

// With all FECs in place, something happens.
void withAllFecs(benchmark::State& state, void (*event)(benchmark::State&, LdpRouter&)) {
  LdpRouter router;
  router.fill(fecsOf(state));
  router.report(state);
  for (auto _ : state) event(state, router);
  expectRoutes(state, router, fecsOf(state));
  router.report(state);
}

// The routes of up to 100,000 FECs go over to another router.
void otherNextHop(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.nextHopIs(1, 2); });
  if (firstNextHop(*router.transit) != LdpRouter::nextHop(1, 2)) state.SkipWithError("the route is wrong");
}

void fecsGoAndCome(benchmark::State& state, LdpRouter& router) {
  const uint32_t some = bench::size(10'000);
  router.forEach(some, [&](uint32_t i) { router.fecDel(i); });
  expectRoutes(state, router, fecsOf(state) - some);
  router.fill(some);
}

void ldpOffAndOn(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.ldp.runningIs(false); });
  expectRoutes(state, router, 0);
  router.once([&] { router.ldp.runningIs(true); });
}

void mplsOffAndOn(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.config->mplsRoutingIs(false); });
  expectRoutes(state, router, 0);
  router.once([&] { router.config->mplsRoutingIs(true); });
}

// A new agent finds what the former one has published, and cleans up.
void restart(benchmark::State&, LdpRouter& router) {
  router.crash();
  router.once([&] { router.start(); });
  router.wait(120);
}

void sizes(benchmark::internal::Benchmark* cases) {
  cases->Arg(bench::size(100'000))->Arg(bench::size(1'000'000))->Unit(benchmark::kMillisecond);
}
void once(benchmark::internal::Benchmark* cases) { cases->Apply(sizes)->Iterations(1); }

}  // namespace

BENCHMARK(plainTables)->Name("plain tables")->Apply(sizes);
BENCHMARK(fill)->Name("new FECs")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , otherNextHop)->Name("other next hop")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , fecsGoAndCome)->Name("FECs go and come")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , ldpOffAndOn)->Name("LDP off and on")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , mplsOffAndOn)->Name("MPLS off and on")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , restart)->Name("restart")->Apply(once);
