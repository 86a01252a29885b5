// What a label route costs its source: the writer of its LFIB, beside the same routes, via sets and vias put into the
// standard library's tables by who knows all their keys.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <unordered_map>

#include "platform/mpls/writer/LfibWriter.h"

namespace {
using namespace Mpls;
using Zonet::MplsLabelAction;

constexpr uint32_t kFirstLabel = 16;
constexpr uint32_t kNextHops = 8;

Zonet::IpGenAddr address(uint8_t net, uint32_t host) {
  return {Zonet::AddressFamily::ipv4,
          {net, static_cast<uint8_t>(host >> 16), static_cast<uint8_t>(host >> 8), static_cast<uint8_t>(host)}};
}
const Zonet::IntfId ethernet1("Ethernet1");
FwdEqvClass fecOf(uint32_t i) { return Zonet::IpGenPrefix(address(10, i)); }

// As from a label distribution protocol, which knows another outgoing label for each FEC.
LfibMplsVia viaOf(uint32_t i) {
  return {.labelStack = {kFirstLabel + i / 2},
          .intf = ethernet1,
          .nextHop = address(1, i % kNextHops),
          .labelAction = MplsLabelAction::swap,
          .payloadType = PayloadType::automatic,
          .code = 2};
}

struct StandardTables {
  std::unordered_map<RouteKey, LfibRoute> routes;
  std::unordered_map<LfibViaSetKey, LfibViaSet> viaSets;
  std::unordered_map<LfibViaKey, LfibMplsVia> vias;

  void add(uint32_t i) {
    LfibMplsVia via = viaOf(i);
    via.viaKey = {LFib::Source::ldp, LfibViaType::mpls, i + 1};
    LfibViaSet viaSet(LfibViaSetKey{i + 1, LFib::Source::ldp});
    viaSet.viaKeyIs(0, via.viaKey);
    const RouteKey key = RouteKey::fromLabel(kFirstLabel + i);
    vias.emplace(via.viaKey, via);
    routes.emplace(key, LfibRoute{key, viaSet.key(), LFib::Source::ldp, fecOf(i), 1});
    viaSets.emplace(viaSet.key(), std::move(viaSet));
  }
};

struct Writer {
  Lumo::Ptr<LfibStatus> lfib = Lumo::make<LfibStatus>();
  Lumo::Ptr<LfibWriter> writer = lfibWriterFactory(lfib);

  void add(uint32_t i, uint32_t version = 0) {
    ConsolidatedLfibRoute route{RouteKey::fromLabel(kFirstLabel + i), LFib::Source::ldp, fecOf(i), 1};
    LfibMplsVia via = viaOf(i);
    via.weight += version;
    route.mplsViaIs(std::move(via));
    writer->lfibRouteIs(route);
  }
};

size_t bytesInUse() {
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

template <class Tables>
void fill(benchmark::State& state) {
  const auto routes = static_cast<uint32_t>(state.range(0));
  size_t bytes = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const size_t before = bytesInUse();
    auto tables = std::make_unique<Tables>();
    state.ResumeTiming();
    for (uint32_t i = 0; i < routes; ++i) tables->add(i);
    state.PauseTiming();
    bytes = bytesInUse() - before;
    tables.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * routes);
  state.counters["bytes/route"] = static_cast<double>(bytes) / routes;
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

BENCHMARK(fill<StandardTables>)->Name("plain tables")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(fill<Writer>)->Name("writer/new routes")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(rewrite<true>)->Name("writer/other vias")->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(rewrite<false>)->Name("writer/no change")->Arg(1'000'000)->Unit(benchmark::kMillisecond);
