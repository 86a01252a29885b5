// What a FEC of a label source costs from its next hops to its label route and its tunnel, and how long the event loop
// waits meanwhile.
#include "bench/Bench.h"
#include "bench/Fecs.h"
#include "testbed/TestLfibGen.h"

namespace {

const uint32_t kSharing = bench::size(100'000);  // FECs with the same next hop

// Two routers have a label for each FEC. The first is behind all next hops.
struct Generator : MplsAgent::TestLfibGen {
  explicit Generator(uint32_t fecs) {
    scheduler->sliceTimeIs(0.005);
    for (const uint8_t peer : {1, 2})
      for (uint32_t i = 0; i < fecs; ++i) peerLabelIs(peer, bench::fec(i), {bench::label(i)});
    for (uint32_t i = 0; i < fecs; ++i) {
      fecConfigMap->fecConfigIs(bench::fec(i))->mplsLsIs({{bench::label(i)}});
      routerIs(i, router(1));
    }
  }
  void routerIs(uint32_t i, const Mpls::RouterId& id) const {
    const auto fecConfig = fecConfigMap->fecConfig(bench::fec(i));
    fecConfig->viaIs({.nextHop = bench::address(1, i / kSharing), .intf = bench::kEthernet1}, id);
    fecConfig->downstreamLsrMappingAvailIs(static_cast<bool>(id));
    fecConfig->changeNumInc(1);
  }
};

void lfibGen(benchmark::State& state) {
  const uint32_t fecs = bench::sizeOf(state);
  for (auto _ : state) {
    Generator gen(fecs);
    bench::Turns turns(gen.scheduler);
    const auto measure = [&](const std::string& name, uint32_t concerned, uint32_t routes) {
      bench::step(state, name, concerned, [&] { turns.settle(); });
      turns.report(state, name + "_turn_ms");
      if (gen.lfib->lfibRoutes() != routes || gen.tunnelTable->entrys() != routes)
        state.SkipWithError("the number of routes or tunnels is wrong");
    };
    gen.start();
    measure("new", fecs, fecs);

    for (uint32_t i = 0; i < kSharing; ++i) gen.routerIs(i, gen.router(2));
    measure("router", kSharing, fecs);
    for (uint32_t i = 0; i < kSharing; ++i) gen.routerIs(i, {});
    measure("lost", kSharing, fecs);
    gen.scheduler->currentTimeIs(6);
    measure("removed", kSharing, fecs - kSharing);

    // After a crash of the agent, only the tunnels are left.
    gen.crash();
    gen.lfib = Lumo::make<Mpls::LfibStatus>();
    gen.start();
    measure("restart", fecs, fecs - kSharing);
  }
}
BENCHMARK(lfibGen)->Apply(bench::sizes<100'000, 1'000'000>)->Iterations(1);

}  // namespace
