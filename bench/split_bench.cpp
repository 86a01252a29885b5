// What it costs to know the splits of every via: the machine that keeps them, with all its reactions, beside the same
// data in the standard library's tables without any.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <unordered_map>
#include <unordered_set>

#include "MplsAgent/split/LfibSplitMembershipSm.h"

namespace {
using namespace MplsAgent;

constexpr uint32_t kViaSets = 500'000;

Mpls::LfibViaSetKey viaSetKey(uint32_t i) { return {.id = i + 1, .source = Mpls::LFib::Source::ldp}; }

// Each via set has two vias, each via belongs to two via sets or so.
Mpls::LfibViaKey viaKey(uint32_t viaSet, uint32_t place) {
  return {Mpls::LFib::Source::ldp, Mpls::LfibViaType::mpls, (viaSet * 2654435761u + place * 40503u) % kViaSets + 1};
}

struct StandardTables {
  std::unordered_map<Mpls::LfibViaSetKey, std::unordered_set<Mpls::LfibViaKey>> vias;
  std::unordered_map<Mpls::LfibViaSetKey, std::unordered_set<LfibSplitType>> splits;
  std::unordered_map<Mpls::LfibViaKey, std::unordered_map<LfibSplitType, std::unordered_set<Mpls::LfibViaSetKey>>>
      output;

  void add(uint32_t i) {
    const auto key = viaSetKey(i);
    auto& members = vias[key];
    for (uint32_t place : {0, 1}) members.insert(viaKey(i, place));
    splits[key].insert(LfibSplitType::transit);
    for (const auto& via : members) output[via][LfibSplitType::transit].insert(key);
  }
  size_t links() const {
    size_t count = 0;
    for (const auto& [via, bySplit] : output)
      for (const auto& [split, viaSets] : bySplit) count += viaSets.size();
    return count;
  }
};

struct Machine {
  Lumo::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Lumo::Ptr<LfibViaSetKeyViaKeyInfoColl> vias = Lumo::make<LfibViaSetKeyViaKeyInfoColl>("lvskvkic");
  Lumo::Ptr<LfibViaSetKeyLfibSplitInfoColl> splits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  Lumo::Ptr<LfibViaKeyLfibSplitInfoColl> output = Lumo::make<LfibViaKeyLfibSplitInfoColl>("lvklsic");
  Lumo::Ptr<ViaKeyLfibSplitSm> machine = Kiv::machine<ViaKeyLfibSplitSm>(vias, splits, output, scheduler);

  void add(uint32_t i) {
    const auto key = viaSetKey(i);
    for (uint32_t place : {0, 1}) vias->linkIs(key, viaKey(i, place));
    splits->lfibSplitIs(key, LfibSplitType::transit);
  }
  size_t links() const { return output->links().size(); }
};

size_t bytesInUse() {
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

template <class Tables>
void fill(benchmark::State& state) {
  size_t bytes = 0, links = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const size_t before = bytesInUse();
    auto tables = std::make_unique<Tables>();
    state.ResumeTiming();
    for (uint32_t i = 0; i < kViaSets; ++i) tables->add(i);
    state.PauseTiming();
    bytes = bytesInUse() - before;
    links = tables->links();
    tables.reset();
    state.ResumeTiming();
  }
  state.counters["bytes/viaSet"] = static_cast<double>(bytes) / kViaSets;
  state.counters["links"] = static_cast<double>(links);
}
BENCHMARK(fill<StandardTables>)->Unit(benchmark::kMillisecond);
BENCHMARK(fill<Machine>)->Unit(benchmark::kMillisecond);

}  // namespace
