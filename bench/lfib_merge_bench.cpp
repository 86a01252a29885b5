// What the merge of the sources' LFIBs costs, and how long it keeps the event loop to itself when a source with a
// million routes comes or goes.
#include <benchmark/benchmark.h>

#include <chrono>

#include "MplsAgent/merge/LfibMemtabMergeSm.h"
#include "bench/Fecs.h"
#include "platform/mpls/writer/LfibWriter.h"

namespace {
using namespace Mpls;
using Clock = std::chrono::steady_clock;

const uint32_t kRoutes = bench::size(1'000'000);

struct Merge {
  Merge() { scheduler->sliceTimeIs(0.01); }

  Lumo::Ptr<MplsAgent::LfibMemtabInput> input = Lumo::make<MplsAgent::LfibMemtabInput>("");
  Lumo::Ptr<LfibStatus> merged = Lumo::make<LfibStatus>();
  Lumo::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Lumo::Ptr<MplsAgent::LfibMemtabMergeSm> machine =
      Kiv::machine<MplsAgent::LfibMemtabMergeSm>(input, merged, Lumo::make<Config>(), scheduler);

  // Runs the event loop until it is idle; returns its longest task in milliseconds.
  double longestPause() const {
    double longest = 0;
    for (auto begin = Clock::now(); scheduler->runNext(); begin = Clock::now())
      longest = std::max(longest, std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
    return longest;
  }
};

// A route to a peer that has a label of its own for each FEC.
void add(LfibWriter& writer, uint32_t i) {
  ConsolidatedLfibRoute route{RouteKey::fromLabel(16 + i), LFib::Source::ldp, {}, 1};
  route.mplsViaIs({.labelStack = {16 + i}, .labelAction = Zonet::MplsLabelAction::swap});
  writer.lfibRouteIs(route);
}

void newRoutes(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    Merge merge;
    auto lfib = Lumo::make<LfibStatus>();
    if (state.range(0)) merge.input->lfibIs(LFib::Source::ldp, lfib);
    merge.longestPause();
    state.ResumeTiming();
    auto writer = lfibWriterFactory(lfib);
    for (uint32_t i = 0; i < kRoutes; ++i) add(*writer, i);
    state.PauseTiming();
    benchmark::DoNotOptimize(merge.merged->lfibRoutes());
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * kRoutes);
}

void sourceComesAndGoes(benchmark::State& state) {
  Merge merge;
  auto lfib = Lumo::make<LfibStatus>();
  auto writer = lfibWriterFactory(lfib);
  for (uint32_t i = 0; i < kRoutes; ++i) add(*writer, i);
  double longest = 0;
  for (auto _ : state) {
    merge.input->lfibIs(LFib::Source::ldp, lfib);
    longest = std::max(longest, merge.longestPause());
    if (merge.merged->lfibRoutes() != kRoutes) return state.SkipWithError("routes are missing");
    merge.input->lfibDel(LFib::Source::ldp);
    longest = std::max(longest, merge.longestPause());
    if (merge.merged->lfibRoutes() != 0) return state.SkipWithError("routes are left");
  }
  state.counters["longest pause, ms"] = longest;
}

}  // namespace

BENCHMARK(newRoutes)->Name("new routes")->ArgName("merged")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(sourceComesAndGoes)->Name("a source comes and goes")->Unit(benchmark::kMillisecond);
