#pragma once
#include "bench/Bench.h"
#include "testbed/Router.h"

namespace bench {

// A router as the host runs it, with the trace file on (RINGLOG_DISABLE=1 leaves it out) and slices of 10 ms, whose
// turns are timed. What other agents publish at one time counts as a turn.
struct TimedRouter : Testbed::Router, Turns {
  static constexpr uint32_t kBatch = 1000;

  TimedRouter() : Router(TraceFile::on), Turns(host.scheduler()) { host.scheduler()->sliceTimeIs(0.01); }

  // f(0) to f(count - 1), a batch a turn.
  template <class F>
  void forEach(uint32_t count, F f) {
    for (uint32_t first = 0; first < count; first += kBatch)
      once([&] {
        for (uint32_t i = first; i < std::min(first + kBatch, count); ++i) f(i);
      });
  }

  // A new agent finds what the former one has published, and cleans up.
  void crashAndRecover() {
    crash();
    once([&] { start(); });
    wait(120);
  }

  void expectRoutes(benchmark::State& state, uint32_t routes) const {
    if (transit->lfibRoutes() != routes) state.SkipWithError("the number of routes is wrong");
  }
};

// A case: with all in place that the router's fill() publishes, something happens.
template <class Filled>
void whenFilled(benchmark::State& state, void (*event)(benchmark::State&, Filled&)) {
  Filled router(state);
  router.fill();
  router.report(state);
  for (auto _ : state) event(state, router);
  router.report(state);
}

}  // namespace bench
