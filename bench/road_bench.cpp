// The whole road of LDP labels in the running agent, from the bindings that LDP publishes to the label routes that the
// hardware is given, beside the same routes put into the standard library's tables by who knows all of them.
#include "bench/LdpRouter.h"
#include "bench/StandardTables.h"
#include "testbed/Hardware.h"
#include "testbed/LfibProducer.h"
#include "testbed/Observer.h"
#include "testbed/Published.h"
#include "testbed/Refill.h"
#include "testbed/Vrfs.h"

namespace {

using bench::LdpRouter;
using bench::sizeOf;

// The first FEC's way in the hardware.
Zonet::IpGenAddr firstNextHop(const Mpls::LfibStatus& lfib) {
  const auto route = lfib.lfibRoute(Mpls::RouteKey::fromLabel(bench::label(0)));
  const auto viaSet = lfib.viaSet(route.viaSetKey);
  return viaSet.viaKey().empty() ? Zonet::IpGenAddr() : lfib.mplsVia(viaSet.viaKey()[0]).nextHop;
}

void plainTables(benchmark::State& state) {
  const uint32_t fecs = sizeOf(state);
  for (auto _ : state) {
    const double before = bench::bytesInUse();
    bench::StandardTables tables;
    for (uint32_t i = 0; i < fecs; ++i) tables.add(i);
    state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  }
  state.SetItemsProcessed(state.iterations() * fecs);
}

double bytesOfOthers(uint32_t fecs) {
  const double before = bench::bytesInUse();
  LdpRouter router(false);
  router.fill(fecs);
  return bench::bytesInUse() - before;
}

void fill(benchmark::State& state, bool ipv6) {
  const uint32_t fecs = sizeOf(state);
  state.counters["of others"] = bytesOfOthers(fecs) / fecs;
  const double before = bench::bytesInUse();
  LdpRouter router;
  router.ipv6 = ipv6;
  for (auto _ : state) router.fill(fecs);
  router.expectRoutes(state, fecs);
  state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  router.report(state);
  state.SetItemsProcessed(fecs);
}

// The hardware reports each batch of labels as soon as it has them. Unless the agent hears of it, that shows what the
// hardware's own share is.
void fillAndReport(benchmark::State& state, bool heard) {
  const uint32_t fecs = sizeOf(state);
  const double before = bench::bytesInUse();
  LdpRouter router;
  const auto status = heard ? Testbed::Hardware(router).status : Lumo::make<Mpls::LfibHwStatus>();
  for (auto _ : state)
    for (uint32_t first = 0; first < fecs; first += LdpRouter::kBatch) {
      router.forEach(LdpRouter::kBatch, [&](uint32_t i) { router.fecIs(first + i); });
      router.forEach(LdpRouter::kBatch, [&](uint32_t i) {
        const Mpls::RouteKey key{bench::label(first + i)};
        status->viaSetIs({router.transit->lfibRoute(key).viaSetKey, true});
        status->unprogrammedRouteIs({key});
      });
    }
  const auto system = router.shared<Mpls::LfibHwStatus>("mpls/systemLfibHwStatus");
  if (heard && (system->unprogrammedRoutes() != fecs || system->viaSets() != fecs))
    state.SkipWithError("the system status is wrong");
  state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  router.report(state);
  state.SetItemsProcessed(fecs);
}

// All routes share a via set. The hardware reports them as not programmed, then as programmed, then takes that back.
void oneViaSet(benchmark::State& state) {
  const uint32_t routes = sizeOf(state);
  LdpRouter router;
  const Testbed::Hardware hardware(router);
  const Testbed::LfibProducer rsvp(router, "rsvp", Mpls::LFib::Source::rsvp);
  const auto system = router.shared<Mpls::LfibHwStatus>("mpls/systemLfibHwStatus");
  const auto viaSet = rsvp.viaSetIs(1, {rsvp.viaIs(Mpls::LfibViaType::mpls, 1, bench::via(0))});
  hardware.status->viaSetIs({viaSet, true});
  for (auto _ : state) {
    router.forEach(routes, [&](uint32_t i) { rsvp.routeIs(bench::label(i), viaSet); });
    for (const bool programmed : {false, true, false}) {
      router.forEach(routes, [&](uint32_t i) { hardware.routeIs(bench::label(i), programmed); });
      if (system->programmed(viaSet) != programmed) state.SkipWithError("the system status is wrong");
    }
  }
  router.expectRoutes(state, routes);
  router.report(state);
  state.SetItemsProcessed(routes);
}

// A tenth of the labels end here, on one via. Its VRF gets another VLAN, it leads to another VRF, the agent restarts.
void labelsThatEndHere(benchmark::State& state) {
  const uint32_t labels = sizeOf(state) / 10;
  LdpRouter router;
  const Testbed::Vrfs vrfs(router);
  const Testbed::LfibProducer bgp(router, "bgpL3Vpn", Mpls::LFib::Source::bgpL3Vpn);
  const auto lookUpIn = [&](const char* vrf) {
    return bgp.viaIs(Mpls::LfibViaType::ipLookup, 1, Mpls::LfibIpLookupVia{{}, vrf, Mpls::PayloadType::ipv4_});
  };
  const auto expectVlan = [&](const std::string& vlan) {
    const auto maps = [&](const std::string& command) { return command.ends_with(" " + vlan + " 0 0 0 0 0 1"); };
    if (std::ranges::count_if(router.host.driver()->takeCommands(), maps) != labels)
      state.SkipWithError("the driver's commands are wrong");
  };
  Testbed::Hardware(router).capability->mplsDmaLabelToVlanMappingRequiredIs(true);
  vrfs.vlansAre("red", 10, 0);
  vrfs.vlansAre("blue", 20, 0);
  for (auto _ : state) {
    router.forEach(labels, [&](uint32_t i) { bgp.routeIs(bench::label(i), bgp.viaSetIs(i + 1, {lookUpIn("red")})); });
    expectVlan("10");
    router.once([&] { vrfs.vlansAre("red", 11, 0); });
    expectVlan("11");
    router.once([&] { lookUpIn("blue"); });
    expectVlan("20");
    router.crashAndRecover();
    expectVlan("20");
  }
  router.report(state);
  state.SetItemsProcessed(labels);
}

// With all FECs in place, something happens.
void withAllFecs(benchmark::State& state, void (*event)(benchmark::State&, LdpRouter&)) {
  LdpRouter router;
  router.fill(sizeOf(state));
  router.report(state);
  for (auto _ : state) event(state, router);
  router.expectRoutes(state, sizeOf(state));
  router.report(state);
}

// The routes of up to 100,000 FECs go over to another router.
void otherNextHop(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.nextHopIs(1, 2); });
  if (firstNextHop(*router.transit) != LdpRouter::nextHop(1, 2)) state.SkipWithError("the route is wrong");
}

void fecsGoAndCome(benchmark::State& state, LdpRouter& router) {
  const uint32_t some = bench::size(10'000);
  router.forEach(some, [&](uint32_t i) { router.fecDel(i); });
  router.expectRoutes(state, sizeOf(state) - some);
  router.fill(some);
}

void ldpOffAndOn(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.ldp.runningIs(false); });
  router.expectRoutes(state, 0);
  router.once([&] { router.ldp.runningIs(true); });
}

void mplsOffAndOn(benchmark::State& state, LdpRouter& router) {
  router.once([&] { router.config->mplsRoutingIs(false); });
  router.expectRoutes(state, 0);
  router.once([&] { router.config->mplsRoutingIs(true); });
}

void restart(benchmark::State&, LdpRouter& router) { router.crashAndRecover(); }

// A restart in stages. LDP's table is complete from the start, or is empty for 70 s and then filled again, which adds
// LDP's own time.
template <bool ldpIsLate>
void switchover(benchmark::State& state, LdpRouter& router) {
  uint32_t removed = 0;
  const auto observer = Kiv::machine<Testbed::Observer>();
  observer->watch<Mpls::LfibStatus::lfibRouteAttr>(
      router.transit, [&](const auto& key) { removed += !router.transit->lfibRouteHas(key); });
  const Testbed::Refill refill(*router.ldp.bindings);
  router.host.switchover();  // the machines start with the first turn
  refill.begin();
  if (ldpIsLate) {
    router.ldp.bindings->localLbtLabelDelAll();
    router.ldp.bindings->peerLbtLabelDelAll();
  } else {
    refill.complete();
  }
  router.settle();
  if (ldpIsLate) {
    router.wait(70);
    if (Testbed::stages(router).size() != 1) state.SkipWithError("a stage is complete too early");
    router.fill(sizeOf(state));
    router.once([&] { refill.complete(); });
  }
  router.wait(120);
  state.counters["live routes removed"] = removed;
  if (removed) state.SkipWithError("live routes were removed");
  if (Testbed::stages(router).size() != 3) state.SkipWithError("a stage is not complete");
}

constexpr auto sizes = bench::sizes<100'000, 1'000'000>;
void once(benchmark::internal::Benchmark* cases) { cases->Apply(sizes)->Iterations(1); }

}  // namespace

BENCHMARK(plainTables)->Name("plain tables")->Apply(sizes);
BENCHMARK_CAPTURE(fill, , false)->Name("new FECs")->Apply(once);
BENCHMARK_CAPTURE(fill, , true)->Name("new IPv6 FECs")->Apply(once);
BENCHMARK_CAPTURE(fillAndReport, , false)->Name("new FECs, reported to nobody")->Apply(once);
BENCHMARK_CAPTURE(fillAndReport, , true)->Name("new FECs, reported")->Apply(once);
BENCHMARK(oneViaSet)->Name("one via set, reported")->Apply(once);
BENCHMARK(labelsThatEndHere)->Name("a tenth end here")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , otherNextHop)->Name("other next hop")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , fecsGoAndCome)->Name("FECs go and come")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , ldpOffAndOn)->Name("LDP off and on")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , mplsOffAndOn)->Name("MPLS off and on")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , restart)->Name("restart")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , switchover<false>)->Name("switchover")->Apply(once);
BENCHMARK_CAPTURE(withAllFecs, , switchover<true>)->Name("switchover, LDP is late")->Apply(once);
