// What the merge of the sources' LFIBs costs, and how long it keeps the event loop to itself when a source with a
// million routes comes or goes.
#include "MplsAgent/merge/LfibMemtabMergeSm.h"
#include "bench/Bench.h"
#include "bench/Fecs.h"
#include "platform/mpls/writer/LfibWriter.h"

namespace {
using namespace Mpls;

const uint32_t kRoutes = bench::size(1'000'000);

// One merge with its input and output. The scheduler is declared before the machine and the turns,
// as both are built with it.
struct Merge {
  Merge() { scheduler->sliceTimeIs(0.01); }

  Lumo::Ptr<MplsAgent::LfibMemtabInput> input = Lumo::make<MplsAgent::LfibMemtabInput>("");
  Lumo::Ptr<LfibStatus> merged = Lumo::make<LfibStatus>();
  Lumo::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Lumo::Ptr<MplsAgent::LfibMemtabMergeSm> machine =
      Kiv::machine<MplsAgent::LfibMemtabMergeSm>(input, merged, Lumo::make<Config>(), scheduler);
  bench::Turns turns{scheduler};
};

// A route to a peer that has a label of its own for each FEC.
void add(LfibWriter& writer, uint32_t i) {
  // The routes carry no FEC, and their vias differ in nothing but the label, so no two routes have
  // the same via.
  ConsolidatedLfibRoute route{RouteKey::fromLabel(bench::label(i)), LFib::Source::ldp, {}, 1};
  route.mplsViaIs({.labelStack = {bench::label(i)}, .labelAction = Zonet::MplsLabelAction::swap});
  writer.lfibRouteIs(route);
}

// With argument 0 the merge never gets to know the LFIB, and the time is the writer's alone. With
// 1 the difference is what the merge adds.
void newRoutes(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    Merge merge;
    auto lfib = Lumo::make<LfibStatus>();
    if (state.range(0)) merge.input->lfibIs(LFib::Source::ldp, lfib);
    // Whatever the machine has to do at its start is done before the clock runs again.
    merge.turns.settle();
    state.ResumeTiming();
    auto writer = lfibWriterFactory(lfib);
    for (uint32_t i = 0; i < kRoutes; ++i) add(*writer, i);
    // No turn is run between the last write and this check, so the merge has to keep pace with the
    // writer, route by route.
    if (state.range(0) && merge.merged->lfibRoutes() != kRoutes) return state.SkipWithError("routes are missing");
  }
  state.SetItemsProcessed(state.iterations() * kRoutes);
}

// The LFIB is filled once, before the merge knows it, so the turns hold only the work of taking
// over a full table and of giving it up. Its routes stay when the source goes, and the next
// iteration can use them again.
void sourceComesAndGoes(benchmark::State& state) {
  Merge merge;
  auto lfib = Lumo::make<LfibStatus>();
  auto writer = lfibWriterFactory(lfib);
  for (uint32_t i = 0; i < kRoutes; ++i) add(*writer, i);
  for (auto _ : state) {
    merge.turns.once([&] { merge.input->lfibIs(LFib::Source::ldp, lfib); });
    if (merge.merged->lfibRoutes() != kRoutes) return state.SkipWithError("routes are missing");
    // Only the input is withdrawn. The merged table must be empty afterwards, which is also the
    // state from which the next iteration starts.
    merge.turns.once([&] { merge.input->lfibDel(LFib::Source::ldp); });
    if (merge.merged->lfibRoutes() != 0) return state.SkipWithError("routes are left");
  }
  merge.turns.report(state);
}

}  // namespace

BENCHMARK(newRoutes)->Name("new routes")->ArgName("merged")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(sourceComesAndGoes)->Name("a source comes and goes")->Unit(benchmark::kMillisecond);
