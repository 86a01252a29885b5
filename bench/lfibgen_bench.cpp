// What a FEC of a label source costs from its next hops to its label route and its tunnel, and how long the event loop
// waits meanwhile.
#include <benchmark/benchmark.h>

#include <ctime>

#include "MplsAgent/lfibgen/LfibGenSm.h"
#include "bench/Fecs.h"

namespace {
using namespace MplsAgent;

const uint32_t kSharing = bench::size(100'000);  // FECs with the same next hop

Mpls::RouterId peer(uint32_t number) { return {.lblSpaceValue = static_cast<uint16_t>(1 + number)}; }

struct Source {
  explicit Source(uint32_t fecCount) : fecs(fecCount) {
    scheduler->sliceTimeIs(0.005);
    map->sourceIs(Mpls::LFib::Source::ldp);
    config->localLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTable>());
    config->peerLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTableColl>());
    for (uint32_t p = 0; p < 2; ++p)
      for (uint32_t i = 0; i < fecs; ++i)
        config->peerLabelBindingTable()->bindingTableIs(peer(p))->bindingIs(bench::fec(i))->mplsLsIs({16 + i});
    for (uint32_t i = 0; i < fecs; ++i) {
      const auto fecConfig = map->fecConfigIs(bench::fec(i));
      fecConfig->mplsLsIs({{16 + i}});
      fecConfig->downstreamLsrMappingAvailIs(true);
      routerIs(i, peer(0));
    }
  }
  void routerIs(uint32_t i, const Mpls::RouterId& router) const {
    const auto fecConfig = map->fecConfig(bench::fec(i));
    fecConfig->viaIs({.nextHop = bench::address(1, i / kSharing), .intf = ethernet1}, router);
    fecConfig->downstreamLsrMappingAvailIs(static_cast<bool>(router));
    fecConfig->changeNumInc(1);
  }
  void start() {
    generator = Kiv::machine<LfibGenSm>(config, map, forwardingInfo, hardware, scheduler, Mpls::lfibWriterFactory(lfib),
                                        fecTunnelsFactory(map->source(), *config, tunnels, scheduler), nullptr);
  }

  const uint32_t fecs;
  const Zonet::IntfId ethernet1{"Ethernet1"};
  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<LfibGenConfig> config = Lumo::make<LfibGenConfig>();
  const Ptr<FecConfigMap> map = Lumo::make<FecConfigMap>();
  const Ptr<Mpls::ExtraForwardingInfo> forwardingInfo = Lumo::make<Mpls::ExtraForwardingInfo>(Mpls::LFib::Source::ldp);
  const Ptr<Routing::Hardware::Status> hardware = Lumo::make<Routing::Hardware::Status>();
  Ptr<Mpls::LfibStatus> lfib = Lumo::make<Mpls::LfibStatus>();
  const Ptr<Tunnel::TunnelTable::LdpTunnelTable> tunnels = Lumo::make<Tunnel::TunnelTable::LdpTunnelTable>();
  Ptr<LfibGenSm> generator;
};

// Reports the processor's time and the memory that one step takes for each FEC, and the longest turn of the event loop.
void measure(benchmark::State& state, const std::string& name, uint32_t fecs, Zok::TaskScheduler& scheduler) {
  const double bytes = bench::bytesInUse();
  const std::clock_t start = std::clock();
  std::clock_t longest = 0;
  for (std::clock_t turn = start; scheduler.runNext();) {
    const std::clock_t now = std::clock();
    longest = std::max(longest, now - std::exchange(turn, now));
  }
  state.counters[name + "_ns"] = 1e9 / CLOCKS_PER_SEC * static_cast<double>(std::clock() - start) / fecs;
  state.counters[name + "_B"] = (bench::bytesInUse() - bytes) / fecs;
  state.counters[name + "_turn_ms"] = 1e3 / CLOCKS_PER_SEC * static_cast<double>(longest);
}

void lfibGen(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  for (auto _ : state) {
    Source source(fecs);
    source.start();
    measure(state, "new", fecs, *source.scheduler);
    for (uint32_t i = 0; i < kSharing; ++i) source.routerIs(i, peer(1));
    measure(state, "router", kSharing, *source.scheduler);
    for (uint32_t i = 0; i < kSharing; ++i) source.routerIs(i, {});
    measure(state, "lost", kSharing, *source.scheduler);
    source.scheduler->currentTimeIs(6);
    measure(state, "removed", kSharing, *source.scheduler);
    // After a crash of the agent, only the tunnels are left.
    Kiv::abandon(std::exchange(source.generator, nullptr));
    source.lfib = Lumo::make<Mpls::LfibStatus>();
    source.start();
    measure(state, "restart", fecs, *source.scheduler);
  }
}
BENCHMARK(lfibGen)
    ->Arg(bench::size(100'000))
    ->Arg(bench::size(1'000'000))
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
