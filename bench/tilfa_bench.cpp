// TI-LFA in the running agent: from the answers of the CSPF service to the last backup in the tables.
//
// A router has ten prefix segments, all protected against the failure of the next router, and so two requests. Every
// tenth router is a Q node, with three results. No two SRGBs are equal, so each prefix gets a tunnel of its own; and
// each Q node a table with a label for every prefix, so those bindings grow with the square of the network.
#include "bench/Fecs.h"
#include "bench/TimedRouter.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "testbed/CspfService.h"
#include "testbed/Fib.h"
#include "testbed/Hardware.h"
#include "testbed/Igp.h"

namespace {

using Cspf::Lfa::PqIdx;
using Memtab::SegmentRouting::PrefixSegmentInfo;

// The routers are numbered from 0, the neighbours first. This one is behind the last.
class Network : public bench::TimedRouter {
 public:
  static constexpr uint32_t kPrefixesOfARouter = 10, kNeighbours = 16, kResultsOfAQNode = 3;

  Network(uint32_t routerCount, uint32_t qNodeCount)
      : routers(routerCount), prefixes(routers * kPrefixesOfARouter), results(qNodeCount * kResultsOfAQNode) {
    config->mplsRoutingIs(true);
    Testbed::Hardware(*this).features->nexthopGroupMplsLabelStackSizeIs(6);
    igp_.enable(router(routers), srgb(routers));
    fastRerouteIs(true);
    for (uint32_t n = 0; n < kNeighbours; ++n) {
      igp_.neighbourIs(nextHop(n), router(n));
      fib_.adjacencyIs({1 + n}, {nextHop(n)});
    }
    for (uint32_t n = 0; n < routers; ++n) routerIs(n);
    start();
    wait(60);
  }

  // From a neighbour to the router before the Q node, and over one link.
  Cspf::Lfa::PqInfo result(PqIdx index, uint32_t firstHop) const {
    const uint32_t q = qNode(index);
    return {index,
            nextHop(firstHop).nextHop,
            nextHop(firstHop).intf,
            {Cspf::IgpSource::isis, 0, 2},
            {vertex(q - 1), vertex(q)},
            {link(q - 1)}};
  }
  // The routers take the results in turn.
  void answer(uint32_t resultsUsed) {
    const std::vector<Cspf::PathConfig> requests = cspf.requests();
    forEach(resultsUsed, [&](PqIdx index) { cspf.resultIs(result(index, index % kNeighbours)); });
    forEach(requests.size(), [&](uint32_t i) {
      const auto& id = requests[i].pathKey.dst.systemId.bytes;
      cspf.answerIs(requests[i], (id[4] << 8 | id[5]) % resultsUsed);
    });
    wait(1);
  }

  void fastRerouteIs(bool on) const { igp_.status->v4FrrEnabledIs(on); }

  // Each prefix leads into a tunnel of its own, whose backup has the labels of its result.
  void expectBackups(benchmark::State& state, uint32_t resultsUsed, uint32_t firstHopShift = 0) const {
    if (tunnels->entrys() != prefixes) state.SkipWithError("the number of tunnels is wrong");
    for (uint32_t i = 0; i < prefixes; ++i) {
      const PqIdx index = i / kPrefixesOfARouter % resultsUsed;
      const uint32_t q = qNode(index), firstHop = (index + firstHopShift) % kNeighbours;
      const Zonet::DynamicMplsLabelStack expected{srgb(q).label(i), kAdjacencyLabel,
                                                  srgb(firstHop).label((q - 1) * kPrefixesOfARouter)};
      const auto viaSet = transit->viaSet(transit->lfibRoute({srgb(routers).label(i)}).viaSetKey);
      const auto intf = viaSet.viaKeys() == 1 ? transit->mplsVia(viaSet.viaKey()[0]).intf : Zonet::IntfId();
      if (tunnels->entry({Zonet::DynamicTunnelIntfId::tunnelId(intf)}).backupVia.labelOperation.labelStack != expected)
        return state.SkipWithError("a backup is wrong");
    }
  }

  const uint32_t routers, prefixes, results;
  const Testbed::CspfService cspf{*this};
  const Kiv::Ptr<const Tunnel::TunnelTable::TiLfaTunnelTable> tunnels =
      shared<Tunnel::TunnelTable::TiLfaTunnelTable>("tunnel/tunnelTable/tiLfa");

 private:
  static constexpr uint32_t kAdjacencyLabel = 5000;

  static Routing::Isis::SystemId systemId(uint32_t n) {
    return {{1, 0, 0, 0, static_cast<uint8_t>(n >> 8), static_cast<uint8_t>(n)}};
  }
  static Mpls::RouterId router(uint32_t n) { return Mpls::RouterId::isis(systemId(n)); }
  static Cspf::IgpRouterId vertex(uint32_t n) { return Cspf::IgpRouterId::of(systemId(n)); }
  static Cspf::LinkKey link(uint32_t from) { return {vertex(from), Cspf::LinkKey::kPointToPoint, vertex(from + 1), 1}; }
  static Mpls::FibVia nextHop(uint32_t n) {
    return {bench::address(1, n), Zonet::IntfId(Testbed::text("Ethernet", n))};
  }
  Mpls::LabelRange srgb(uint32_t n) const { return {16000 + 100 * n, prefixes}; }
  static uint32_t qNode(PqIdx index) { return kNeighbours + 1 + index / kResultsOfAQNode; }

  void routerIs(uint32_t n) const {
    using Memtab::SegmentRouting::AdjacencySegment;
    igp_.globalBlockIs(router(n), srgb(n));
    igp_.tables->v4AdjSegmentIs(
        {{{kAdjacencyLabel, true}, router(n)}, AdjacencySegment::kLocal, {{link(n), router(n + 1), 10, 2}}});
    for (uint32_t i = n * kPrefixesOfARouter; i < (n + 1) * kPrefixesOfARouter; ++i) {
      igp_.prefixSegmentIs({bench::fec(i).prefix()}, {{i}, PrefixSegmentInfo::kNode, router(n), 2, true});
      igp_.routeIs({bench::fec(i).prefix()}, {1 + (n + kNeighbours / 2) % kNeighbours});
    }
  }

  const Testbed::Igp igp_{*this};
  const Testbed::Fib fib_{*this};
};

void answers(benchmark::State& state) {
  const double before = bench::bytesInUse();
  Network network(state.range(0), state.range(1));
  network.report(state);
  for (auto _ : state) network.answer(network.results);
  network.expectBackups(state, network.results);
  network.report(state);
  state.counters["MB"] = (bench::bytesInUse() - before) / 1e6;
  state.SetItemsProcessed(network.prefixes * state.range(1));  // labels of Q nodes
}

// It goes over another neighbour.
void oneResultChanges(benchmark::State& state) {
  Network network(state.range(0), 1);
  network.answer(1);
  network.report(state);
  for (auto _ : state) {
    network.once([&] { network.cspf.resultIs(network.result(0, 1)); });
    network.wait(1);
  }
  network.expectBackups(state, 1, 1);
  network.report(state);
  state.SetItemsProcessed(network.prefixes);
}

// All requests, backups and tables of Q nodes go.
void fastRerouteGoesOff(benchmark::State& state) {
  Network network(state.range(0), state.range(1));
  network.answer(network.results);
  network.report(state);
  for (auto _ : state) {
    network.once([&] { network.fastRerouteIs(false); });
    network.wait(1);
  }
  if (network.tunnels->entrys() || network.cspf.config->pathConfigs()) state.SkipWithError("something is left");
  network.report(state);
}

// Enough for the neighbours and the Q nodes.
int64_t routers(uint32_t full) { return std::max(bench::size(full), 2 * Network::kNeighbours); }

}  // namespace

BENCHMARK(answers)
    ->Name("answers to backups")
    ->ArgNames({"routers", "Q nodes"})
    ->Args({routers(250), bench::size(100)})
    ->Args({routers(1000), bench::size(25)})
    ->Args({routers(1000), bench::size(100)})
    ->Apply(bench::once);
BENCHMARK(oneResultChanges)
    ->Name("one result changes")
    ->ArgName("routers")
    ->Arg(routers(1000))
    ->Arg(routers(4000))
    ->Apply(bench::once);
BENCHMARK(fastRerouteGoesOff)
    ->Name("fast reroute goes off")
    ->ArgNames({"routers", "Q nodes"})
    ->Args({routers(1000), bench::size(100)})
    ->Apply(bench::once);
