// The whole road of LDP labels in the running agent, from the bindings that LDP publishes to the label routes that the
// hardware is given, beside the same routes put into the standard library's tables by who knows all of them.
//
// Each FEC has a local label, two peers' labels, and one next hop that it shares with 100,000 others. Beside the time
// of it all there is the longest that the event loop was kept busy by one task.
//
// The agent's trace file costs a good part; RINGLOG_DISABLE=1 leaves it out.
#include <benchmark/benchmark.h>
#include <chrono>
#include <filesystem>

#include "bench/StandardTables.h"
#include "platform/host/Host.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/protocols/LdpStatusColl.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"

namespace {
using Kiv::Access;
using Kiv::Ptr;

constexpr uint32_t kBatch = 1000;  // of what other agents publish in one turn of the event loop
constexpr uint32_t kFecsOfANextHop = 100'000;

const auto folder = std::filesystem::canonical("/proc/self/exe").parent_path();

double milliseconds(std::chrono::steady_clock::duration time) {
  return std::chrono::duration<double, std::milli>(time).count();
}

// What the agents around the MPLS agent publish.
class Network {
 public:
  explicit Network(const AgentBase::Host& host) : host_(host) {
    mplsRoutingIs(true);
    ldpIs(true);
    for (uint8_t net = 1; net <= 10; ++net) nextHopIs(net, 1);
  }

  void mplsRoutingIs(bool on) { config_->mplsRoutingIs(on); }
  // LDP forgets its neighbours when it goes off, but not its bindings.
  void ldpIs(bool on) {
    if (!on) return void(ldpStatus_->grStatusDel(L3::DEFAULT_NS));
    const auto neighbours = Lumo::make<Ldp::LdpIdIntfIpMappingTable>();
    for (uint8_t net = 1; net <= 10; ++net)
      for (uint8_t peer : {1, 2})
        neighbours->intfIpToLdpIdIs(nextHop(net, peer), Ldp::LdpIdentifier{.lsrId = {peer, peer, peer, peer}});
    ldpStatus_->grStatusIs(L3::DEFAULT_NS)->mappingTableIs(neighbours);
  }

  // Where packets go that the resolver sends by way of this network: to the first or to the second of its routers.
  void nextHopIs(uint8_t net, uint8_t peer) {
    ways_->vrfIs(L3::DEFAULT_NS)
        ->nexthopResolverIdViaIs({net}, {{.nextHop = nextHop(net, peer), .intf = Zonet::IntfId("Ethernet1")}});
  }

  void fecIs(uint32_t i) {
    answers_->vrfIs(L3::DEFAULT_NS)
        ->nexthopIs(bench::fecAddress(i),
                    {.resolverId = {i / kFecsOfANextHop + 1}, .metricPref = {.metric = 10, .preference = 110}});
    bindings_->localLbtLabelIs({bench::fec(i), {bench::label(i)}});
    for (uint8_t peer : {1, 2}) bindings_->peerLbtLabelIs(peerLabel(i, peer));
  }
  void fecDel(uint32_t i) {
    for (uint8_t peer : {1, 2}) bindings_->peerLbtLabelDel(peerLabel(i, peer));
    bindings_->localLbtLabelDel({bench::fec(i), {bench::label(i)}});
    answers_->vrfIs(L3::DEFAULT_NS)->nexthopDel(bench::fecAddress(i));
  }

  static Zonet::IpGenAddr nextHop(uint8_t net, uint8_t peer) { return bench::address(1, net * 256u + peer); }

 private:
  static CommonLibMemtab::PeerLbtLabelKey peerLabel(uint32_t i, uint8_t peer) {
    return {{.rtrIdValue = {peer, peer, peer, peer}}, bench::fec(i), {bench::label(i)}};
  }
  template <class T>
  Ptr<T> output(const Ptr<Kiv::EntityManager>& store, const std::string& path) {
    return store->mount<T>(path, Access::write);
  }

  const AgentBase::Host& host_;
  const Ptr<Mpls::Config> config_ = output<Mpls::Config>(host_.corestore(), "routing/mpls/config");
  const Ptr<Ldp::LdpStatusColl> ldpStatus_ = output<Ldp::LdpStatusColl>(host_.corestore(), "mpls/ldp/ldpStatusColl");
  const Ptr<CommonLibMemtab::LabelBindingTable> bindings_ =
      output<CommonLibMemtab::LabelBindingTable>(host_.sharedMemory(), "mpls/labelBindingTables/ldp");
  const Ptr<Routing::NexthopStatus> answers_ =
      output<Routing::NexthopStatus>(host_.corestore(), "l3/nexthop-resolver/status/mplsLfibLdp");
  const Ptr<Routing::NexthopResolverForwardingStatus> ways_ =
      output<Routing::NexthopResolverForwardingStatus>(host_.corestore(), "l3/nexthop-resolver/forwardingStatus");
};

class Road {
 public:
  // Without the agent there is only what the network publishes.
  explicit Road(bool withAgent) {
    host_.scheduler()->sliceTimeIs(0.01);
    if (withAgent) host_.load(folder / "libMplsAgent.so") && host_.start("Mpls", "MplsAgent::Agent");
    host_.scheduler()->runFor(60);
  }

  // Does something for each FEC, batch after batch, as long as the event loop has time for it.
  template <class F>
  void forEach(uint32_t fecs, F f) {
    for (uint32_t i = 0; i < fecs;) {
      turn([&] {
        for (const uint32_t end = std::min(i + kBatch, fecs); i < end; ++i) f(network_, i);
      });
      settle();
    }
  }
  template <class F>
  void once(F f) {
    turn([&] { f(network_); });
    settle();
  }
  void settle() {
    for (bool busy = true; busy;) turn([&] { busy = host_.scheduler()->runNext(); });
  }
  void letTimePass() { host_.scheduler()->runFor(60); }
  // The agent crashes and starts again, and cleans up.
  void restart() {
    host_.crash("Mpls");
    longestTurn_ = 0;
    turn([&] { host_.start("Mpls"); });
    settle();
    for (int minutes = 0; minutes < 2; ++minutes) {
      host_.scheduler()->currentTimeIs(host_.scheduler()->currentTime() + 60);
      settle();
    }
  }

  const Ptr<const Mpls::LfibStatus>& transitLfib() const { return transitLfib_; }
  double longestTurn() const { return longestTurn_; }

 private:
  template <class F>
  void turn(F f) {
    const auto start = std::chrono::steady_clock::now();
    f();
    longestTurn_ = std::max(longestTurn_, milliseconds(std::chrono::steady_clock::now() - start));
  }

  AgentBase::Host host_;
  Network network_{host_};
  const Ptr<const Mpls::LfibStatus> transitLfib_ =
      host_.sharedMemory()->mount<Mpls::LfibStatus>("mpls/transitLfib", Access::read);
  double longestTurn_ = 0;
};

void newFecs(Road& road, uint32_t fecs) {
  road.forEach(fecs, [](Network& network, uint32_t i) { network.fecIs(i); });
}

// The first FEC's way in the hardware.
Zonet::IpGenAddr firstNextHop(const Mpls::LfibStatus& lfib) {
  const auto route = lfib.lfibRoute(Mpls::RouteKey::fromLabel(bench::label(0)));
  const auto viaSet = lfib.viaSet(route.viaSetKey);
  return viaSet.viaKey().empty() ? Zonet::IpGenAddr() : lfib.mplsVia(viaSet.viaKey()[0]).nextHop;
}

void plainTables(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  for (auto _ : state) {
    const double before = bench::bytesInUse();
    bench::StandardTables tables;
    for (uint32_t i = 0; i < fecs; ++i) tables.add(i);
    state.counters["bytes/FEC"] = (bench::bytesInUse() - before) / fecs;
  }
  state.SetItemsProcessed(state.iterations() * fecs);
}

void fill(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  double published = 0;
  {
    const double before = bench::bytesInUse();
    Road road(false);
    newFecs(road, fecs);
    published = bench::bytesInUse() - before;
  }
  for (auto _ : state) {
    state.PauseTiming();
    const double before = bench::bytesInUse();
    {
      Road road(true);
      state.ResumeTiming();
      newFecs(road, fecs);
      state.PauseTiming();
      if (road.transitLfib()->lfibRoutes() != fecs) return state.SkipWithError("routes are missing");
      const double all = bench::bytesInUse() - before;
      state.counters["bytes/FEC"] = all / fecs;
      state.counters["of others"] = published / fecs;
      state.counters["longest turn, ms"] = road.longestTurn();
    }
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * fecs);
}

// The routes of 100,000 FECs go over to another router.
void otherNextHop(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  Road road(true);
  newFecs(road, fecs);
  for (uint8_t peer = 1; auto _ : state) {
    peer = peer == 1 ? 2 : 1;
    road.once([&](Network& network) { network.nextHopIs(1, peer); });
    if (firstNextHop(*road.transitLfib()) != Network::nextHop(1, peer)) state.SkipWithError("the route is wrong");
    state.PauseTiming();
    road.letTimePass();
    state.ResumeTiming();
  }
  state.counters["longest turn, ms"] = road.longestTurn();
}

// With all others in place, 10,000 FECs go and come back.
void fecsGoAndCome(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  Road road(true);
  newFecs(road, fecs);
  for (auto _ : state) {
    road.forEach(10'000, [](Network& network, uint32_t i) { network.fecDel(i); });
    if (road.transitLfib()->lfibRoutes() != fecs - 10'000) state.SkipWithError("routes stay");
    road.forEach(10'000, [](Network& network, uint32_t i) { network.fecIs(i); });
    if (road.transitLfib()->lfibRoutes() != fecs) state.SkipWithError("routes are missing");
  }
  state.counters["longest turn, ms"] = road.longestTurn();
}

// With all FECs in place, something that they all need goes off and on again.
void offAndOn(benchmark::State& state, void (Network::*turnedIs)(bool)) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  Road road(true);
  newFecs(road, fecs);
  for (auto _ : state) {
    road.once([&](Network& network) { (network.*turnedIs)(false); });
    if (road.transitLfib()->lfibRoutes() != 0) state.SkipWithError("routes stay");
    road.once([&](Network& network) { (network.*turnedIs)(true); });
    if (road.transitLfib()->lfibRoutes() != fecs) state.SkipWithError("routes are missing");
  }
  state.counters["longest turn, ms"] = road.longestTurn();
}
void ldpOffAndOn(benchmark::State& state) { offAndOn(state, &Network::ldpIs); }
void mplsOffAndOn(benchmark::State& state) { offAndOn(state, &Network::mplsRoutingIs); }

// A new agent finds all FECs in place, and what the former one has published.
void restart(benchmark::State& state) {
  const auto fecs = static_cast<uint32_t>(state.range(0));
  Road road(true);
  newFecs(road, fecs);
  for (auto _ : state) {
    road.restart();
    if (road.transitLfib()->lfibRoutes() != fecs) state.SkipWithError("routes are missing");
  }
  state.counters["longest turn, ms"] = road.longestTurn();
}

}  // namespace

BENCHMARK(plainTables)->Name("plain tables")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(fill)->Name("new FECs")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(otherNextHop)->Name("other next hop")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(fecsGoAndCome)->Name("FECs go and come")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(ldpOffAndOn)->Name("LDP off and on")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(mplsOffAndOn)->Name("MPLS off and on")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK(restart)->Name("restart")->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
