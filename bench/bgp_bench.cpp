// The road of BGP's labels in the running agent, and what the sources between LDP and BGP add to it. road_bench has the
// same figures for LDP alone.
#include "bench/LdpRouter.h"
#include "testbed/Bgp.h"

namespace {

using bench::fec;
using bench::sizeOf;

// The prefixes of BGP labeled unicast lie on ten via sets. Each has a local label, and those of the two peers between
// which its via set can choose. 180 more peers have labels for a few prefixes each. LDP is off at first.
struct BgpRouter : bench::LdpRouter {
  static constexpr uint32_t kViaSets = 10, kPeers = 200;

  BgpRouter() {
    ldp.runningIs(false);
    for (uint32_t set = 1; set <= kViaSets; ++set) viaSetIs(set, 0);
    settle();
  }

  static Zonet::IpGenAddr peer(uint32_t number) { return bench::address(2, number); }
  static Zonet::IpGenAddr peerOf(uint32_t set, uint32_t choice) { return peer(2 * (set - 1) + choice); }
  void viaSetIs(uint32_t set, uint32_t choice) const {
    bgp.lu.viaSetIs(set, {{.nextHop = peerOf(set, choice), .intf = bench::kEthernet1}});
  }
  // Of FECs from `first` on; the label is that of the FEC's number.
  void fillBgp(uint32_t first, uint32_t prefixes) {
    forEach(prefixes, [&](uint32_t n) {
      const uint32_t i = first + n, set = n / (prefixes / kViaSets) + 1;
      bgp.lu.viaSetOfIs(fec(i), set);
      bgp.lu.localLabelIs(fec(i), bench::label(i));
      for (uint32_t choice : {0, 1}) bgp.peerLabelIs(peerOf(set, choice), fec(i), bench::label(i));
      if (n % 100 == 0)
        bgp.peerLabelIs(peer(2 * kViaSets + n / 100 % (kPeers - 2 * kViaSets)), fec(i), bench::label(i));
    });
  }

  const Testbed::Bgp bgp{*this};
};

void expectRoute(benchmark::State& state, const BgpRouter& router, uint32_t i, Mpls::LFib::Source source,
                 const Zonet::IpGenAddr& nextHop) {
  const auto route = router.transit->lfibRoute(Mpls::RouteKey::fromLabel(bench::label(i)));
  const auto viaSet = router.transit->viaSet(route.viaSetKey);
  if (route.source != source || viaSet.viaKeys() != 1 || router.transit->mplsVia(viaSet.viaKey()[0]).nextHop != nextHop)
    state.SkipWithError("a route is wrong");
}

void fill(benchmark::State& state) {
  const uint32_t prefixes = sizeOf(state);
  const double before = bench::bytesInUse();
  BgpRouter router;
  for (auto _ : state) router.fillBgp(0, prefixes);
  router.expectRoutes(state, prefixes);
  state.counters["bytes/prefix"] = (bench::bytesInUse() - before) / prefixes;
  router.report(state);
  state.SetItemsProcessed(prefixes);
}

// The routes of a tenth of the prefixes go over to another peer.
void otherViaSet(benchmark::State& state) {
  BgpRouter router;
  router.fillBgp(0, sizeOf(state));
  router.report(state);
  for (auto _ : state) router.once([&] { router.viaSetIs(1, 1); });
  router.expectRoutes(state, sizeOf(state));
  expectRoute(state, router, sizeOf(state) / 10 - 1, Mpls::LFib::Source::bgpLu, BgpRouter::peerOf(1, 1));
  router.report(state);
  state.SetItemsProcessed(sizeOf(state) / 10);
}

// The sources between the two protocols start on BGP's full tables. LDP has FECs of its own, and leads one label into
// each via set; there are only so many labels, so its own are a twenty-fifth of BGP's.
void ldpOnAndOff(benchmark::State& state) {
  const uint32_t prefixes = sizeOf(state), own = prefixes / 25, stitched = BgpRouter::kViaSets;
  BgpRouter router;
  router.fill(own);
  router.fillBgp(own + stitched, prefixes);
  router.forEach(stitched, [&](uint32_t n) {
    const Mpls::FwdEqvClass prefix = fec(own + stitched + n * (prefixes / stitched));
    router.ldp.localLabelIs(prefix, bench::label(own + n));
    router.ldp.bindings->localLbtFecLabelSetFlagsIs({prefix, {.fecSrcProtoBgpLu = true}});
  });
  router.report(state);
  for (auto _ : state) {
    router.once([&] { router.ldp.runningIs(true); });
    router.expectRoutes(state, prefixes + own + stitched);
    expectRoute(state, router, own + 1, Mpls::LFib::Source::ldpToBgpLu, BgpRouter::peerOf(2, 0));
    router.once([&] { router.ldp.runningIs(false); });
  }
  router.expectRoutes(state, prefixes);
  router.report(state);
}

// 200 prefixes on one via set with many vias, each to a peer of its own.
void wideViaSet(benchmark::State& state) {
  const uint32_t vias = sizeOf(state), prefixes = bench::size(200);
  BgpRouter router;
  std::vector<Mpls::FibVia> viaSet;
  for (uint32_t n = 0; n < vias; ++n) viaSet.push_back({.nextHop = BgpRouter::peer(n), .intf = bench::kEthernet1});
  router.forEach(prefixes, [&](uint32_t i) {
    router.bgp.lu.viaSetOfIs(fec(i), 99);
    router.bgp.lu.localLabelIs(fec(i), bench::label(i));
    for (const Mpls::FibVia& via : viaSet) router.bgp.peerLabelIs(via.nextHop, fec(i), bench::label(i));
  });
  for (auto _ : state) router.once([&] { router.bgp.lu.viaSetIs(99, viaSet); });
  router.expectRoutes(state, prefixes);
  state.SetItemsProcessed(int64_t{prefixes} * vias);
}

void sizes(benchmark::internal::Benchmark* cases) { cases->Apply(bench::sizes<100'000, 1'000'000>)->Iterations(1); }

}  // namespace

BENCHMARK(fill)->Name("new prefixes")->Apply(sizes);
BENCHMARK(otherViaSet)->Name("a via set changes")->Apply(sizes);
BENCHMARK(ldpOnAndOff)->Name("LDP on and off")->Apply(sizes);
BENCHMARK(wideViaSet)->Name("vias of a FEC")->Arg(6)->Arg(60)->Arg(599)->Apply(bench::once);
