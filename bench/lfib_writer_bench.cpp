// What a label route costs its source: the writer of its LFIB, beside the same routes, via sets and vias put into the
// standard library's tables by who knows all their keys.
#include "bench/Bench.h"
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
  bool holds(uint32_t routes) const { return lfib->lfibRoutes() == routes && lfib->mplsVias() == routes; }
};

// Every route again, with the same via or, when it `changes`, with another.
template <bool changes>
void rewrite(benchmark::State& state) {
  const auto routes = bench::sizeOf(state);
  Writer tables;
  for (uint32_t i = 0; i < routes; ++i) tables.add(i);
  for (uint32_t version = 0; auto _ : state) {
    version += changes;
    for (uint32_t i = 0; i < routes; ++i) tables.add(i, version);
  }
  if (!tables.holds(routes)) state.SkipWithError("the number of routes or vias is wrong");
  state.SetItemsProcessed(state.iterations() * routes);
}

}  // namespace

BENCHMARK(bench::fillTables<bench::StandardTables>)->Name("plain tables")->Apply(bench::sizes<100'000, 1'000'000>);
BENCHMARK(bench::fillTables<Writer>)->Name("writer/new routes")->Apply(bench::sizes<100'000, 1'000'000>);
BENCHMARK(rewrite<true>)->Name("writer/other vias")->Arg(bench::size(1'000'000))->Unit(benchmark::kMillisecond);
BENCHMARK(rewrite<false>)->Name("writer/no change")->Arg(bench::size(1'000'000))->Unit(benchmark::kMillisecond);
