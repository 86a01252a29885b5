// What a label route costs its source: the writer of its LFIB, beside the same routes, via sets and vias put into the
// standard library's tables by who knows all their keys.
#include <benchmark/benchmark.h>

#include "bench/StandardTables.h"
#include "platform/mpls/writer/LfibWriter.h"

namespace {
using namespace Mpls;

struct Writer {
  Lumo::Ptr<LfibStatus> lfib = Lumo::make<LfibStatus>();
  Lumo::Ptr<LfibWriter> writer = lfibWriterFactory(lfib);

  void add(uint32_t i, uint32_t version = 0) {
    ConsolidatedLfibRoute route{RouteKey::fromLabel(bench::label(i)), LFib::Source::ldp, bench::fec(i), 1};
    LfibMplsVia via = bench::via(i);
    via.weight += version;
    route.mplsViaIs(std::move(via));
    writer->lfibRouteIs(route);
  }
};

template <class Tables>
void fill(benchmark::State& state) {
  const auto routes = static_cast<uint32_t>(state.range(0));
  double bytes = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const double before = bench::bytesInUse();
    auto tables = std::make_unique<Tables>();
    state.ResumeTiming();
    for (uint32_t i = 0; i < routes; ++i) tables->add(i);
    state.PauseTiming();
    bytes = bench::bytesInUse() - before;
    tables.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * routes);
  state.counters["bytes/route"] = bytes / routes;
}

// Every route again, with the same via or, when it `changes`, with another.
template <bool changes>
void rewrite(benchmark::State& state) {
  const auto routes = static_cast<uint32_t>(state.range(0));
  Writer tables;
  for (uint32_t i = 0; i < routes; ++i) tables.add(i);
  for (uint32_t version = 0; auto _ : state) {
    version += changes;
    for (uint32_t i = 0; i < routes; ++i) tables.add(i, version);
  }
  state.SetItemsProcessed(state.iterations() * routes);
}

}  // namespace

BENCHMARK(fill<bench::StandardTables>)
    ->Name("plain tables")
    ->Arg(bench::size(100'000))
    ->Arg(bench::size(1'000'000))
    ->Unit(benchmark::kMillisecond);
BENCHMARK(fill<Writer>)
    ->Name("writer/new routes")
    ->Arg(bench::size(100'000))
    ->Arg(bench::size(1'000'000))
    ->Unit(benchmark::kMillisecond);
BENCHMARK(rewrite<true>)->Name("writer/other vias")->Arg(bench::size(1'000'000))->Unit(benchmark::kMillisecond);
BENCHMARK(rewrite<false>)->Name("writer/no change")->Arg(bench::size(1'000'000))->Unit(benchmark::kMillisecond);
