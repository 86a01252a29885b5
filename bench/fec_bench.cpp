// What a FEC of a label source costs from its binding to its next hops, and what one change costs that concerns many.
#include "MplsAgent/fec/DownstreamMappingAvailSm.h"
#include "MplsAgent/fec/EntropyLabelSm.h"
#include "MplsAgent/fec/FecConfigSm.h"
#include "MplsAgent/fec/FecForwardingInfoSm.h"
#include "bench/Bench.h"
#include "bench/Fecs.h"

namespace {
using namespace MplsAgent;

constexpr uint32_t kPeers = 2;

// Even numbers give the first router and odd ones the second: peer(0) and peer(2) have label space
// 1, peer(1) has 2.
Mpls::RouterId peer(uint32_t i) { return {.lblSpaceValue = static_cast<uint16_t>(1 + i % kPeers)}; }

// A label source with its machines and without its LDP agent. The add methods fill the inputs in
// stages, so that each stage can be timed alone.
struct Source {
  Source(uint32_t fecCount, uint32_t nextHopCount) : fecs(fecCount), nextHops(nextHopCount) {
    config->localLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTable>());
    config->peerLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTableColl>());
    config->intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
    // Next hop i lies behind router i % 2, so with ten next hops each router is behind five. With
    // only one, nothing lies behind the second router until the last step of the benchmark.
    for (uint32_t i = 0; i < nextHops; ++i) config->intfIpToId()->intfIpToIdIs(bench::address(1, i), peer(i));
    machines.run<FecForwardingInfoSm>(map, forwardingInfo, scheduler);
    // The table is handed over as it is in the config at this moment, so it has to be set before
    // the machines run.
    machines.run<EntropyLabelSm>(map, config->peerLabelBindingTable(), forwardingInfo);
    machines.run<FecConfigSm>(config, map, Lumo::make<Mpls::RoutingInfo>(), scheduler);
    machines.run<DownstreamMappingAvailSm>(sources, published, scheduler);
  }

  // Both routers bind the same label to a FEC, 21 to FEC 5 for example. That makes two bindings
  // for each FEC that the step counts.
  void addPeerBindings() const {
    for (uint32_t p = 0; p < kPeers; ++p) {
      const auto table = config->peerLabelBindingTable()->bindingTableIs(peer(p));
      for (uint32_t i = 0; i < fecs; ++i) table->bindingIs(bench::fec(i))->mplsLsIs({bench::label(i)});
    }
  }
  void addFecs() const {
    for (uint32_t i = 0; i < fecs; ++i)
      config->localLabelBindingTable()->bindingIs(bench::fec(i))->mplsLsIs({bench::label(i)});
  }
  // The FEC's config is looked up here and not created, so addFecs() has to come first. The next
  // hops take turns: of ten, FEC 13 gets the one numbered 3.
  void addNextHops() const {
    for (uint32_t i = 0; i < fecs; ++i)
      map->fecConfig(bench::fec(i))
          ->viaAllIntfIs({.nextHop = bench::address(1, i % nextHops), .intf = bench::kEthernet1});
  }

  // The order of the members matters: bundle is made from sources, and config and map from bundle.
  // The machines come last and so are destroyed first, while what they work on still exists.
  const uint32_t fecs, nextHops;
  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<LfibGenSourceColl> sources = Lumo::make<LfibGenSourceColl>("");
  const Ptr<LfibGenSource> bundle = sources->lfibGenIs(Mpls::LFib::Source::ldp);
  const Ptr<LfibGenConfig> config = bundle->lfibGenConfig();
  const Ptr<FecConfigMap> map = bundle->fecConfigMap();
  const Ptr<Mpls::ExtraForwardingInfo> forwardingInfo = Lumo::make<Mpls::ExtraForwardingInfo>(Mpls::LFib::Source::ldp);
  const Ptr<Mpls::DownstreamMappingSourceColl> published = Lumo::make<Mpls::DownstreamMappingSourceColl>();
  Kiv::Machines machines;
};

// The router behind the first next hop changes last.
void fec(benchmark::State& state) {
  const auto fecs = bench::sizeOf(state), nextHops = static_cast<uint32_t>(state.range(1));
  for (auto _ : state) {
    // Each iteration needs empty tables, or the steps would find their bindings already in place.
    const Source source(fecs, nextHops);
    bench::step(state, "peers", fecs, [&] { source.addPeerBindings(); });
    bench::step(state, "local", fecs, [&] { source.addFecs(); });
    bench::step(state, "nexthop", fecs, [&] { source.addNextHops(); });
    // Only FECs whose number is a multiple of nextHops are concerned: 0, 10, 20 and so on with ten
    // next hops, a tenth of them all.
    bench::step(state, "router", fecs / nextHops, [&] {
      source.config->intfIpToId()->intfIpToIdIs(bench::address(1, 0), peer(1));
      // Work that the machines leave to the scheduler belongs to the step, and the check below
      // needs its result.
      source.scheduler->runUntilIdle();
    });
    // FEC 0 has next hop 0 in every case, so it must have moved from peer(0) to peer(1).
    if (source.published->dsMappingSources() != fecs || !source.map->fecConfig(bench::fec(0))->mappedLsrHas(peer(1)))
      state.SkipWithError("the records are wrong");
  }
}
BENCHMARK(fec)
    ->ArgNames({"fecs", "nexthops"})
    ->Args({bench::size(100'000), 1})
    ->Args({bench::size(1'000'000), 10})
    ->Args({bench::size(1'000'000), bench::size(1'000'000)})
    ->Apply(bench::once);

}  // namespace
