// What it costs to know the splits of every via: the machine that keeps them, with all its reactions, beside the same
// data in the standard library's tables without any. And what it costs to bring label routes to the output, beside the
// plain copy, and how long the event loop stands still while a million of them move. Traces are off.
#include <unordered_map>
#include <unordered_set>

#include "MplsAgent/split/LfibSplitMembershipSm.h"
#include "MplsAgent/split/LfibSplitSmManager.h"
#include "bench/Bench.h"
#include "bench/Fecs.h"

namespace {
using namespace MplsAgent;

// It is both the number of via sets and the modulus in viaKey(), so via ids stay in 1 to kViaSets
// and a via set shares its vias with others.
const uint32_t kViaSets = bench::size(500'000);

// Ids start at 1: index 0 becomes id 1, as in viaKey() and viaOf().
Mpls::LfibViaSetKey viaSetKey(uint32_t i) { return {.id = i + 1, .source = Mpls::LFib::Source::ldp}; }

// Each via set has two vias, each via belongs to two via sets or so.
Mpls::LfibViaKey viaKey(uint32_t viaSet, uint32_t place) {
  // The product wraps at 32 bits, which scatters neighbouring via sets over the ids. With 500,000
  // via sets, set 0 gets vias 1 and 40,504, and set 1 gets 435,762 and 476,265. The two places
  // must give different ids, because holds() counts exactly two links for each via set.
  return {Mpls::LFib::Source::ldp, Mpls::LfibViaType::mpls, (viaSet * 2654435761u + place * 40503u) % kViaSets + 1};
}

// Holds the same relations as Machine: via set to vias, via set to splits, and the joined result,
// from via over split to the via sets that need it.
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
    // The join is written out here, at the moment when both sides are known. A later change of
    // vias or splits would not reach the output.
    for (const auto& via : members) output[via][LfibSplitType::transit].insert(key);
  }
  // Counts via sets below each via, not vias: a via shared by two via sets adds two links. Three
  // via sets make six links.
  bool holds(uint32_t count) const {
    size_t links = 0;
    for (const auto& [via, bySplit] : output)
      for (const auto& [split, viaSets] : bySplit) links += viaSets.size();
    return links == 2 * count;
  }
};

// Members are built in the order of their declaration, so the machine must stay last: it takes the
// scheduler and the three collections, and it is destroyed before them.
struct Machine {
  Lumo::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Lumo::Ptr<LfibViaSetKeyViaKeyInfoColl> vias = Lumo::make<LfibViaSetKeyViaKeyInfoColl>("lvskvkic");
  Lumo::Ptr<LfibViaSetKeyLfibSplitInfoColl> splits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  Lumo::Ptr<LfibViaKeyLfibSplitInfoColl> output = Lumo::make<LfibViaKeyLfibSplitInfoColl>("lvklsic");
  Lumo::Ptr<ViaKeyLfibSplitSm> machine = Kiv::machine<ViaKeyLfibSplitSm>(vias, splits, output, scheduler);

  // Writes the two inputs only. The links that holds() counts in the output have to come from the
  // machine.
  void add(uint32_t i) {
    const auto key = viaSetKey(i);
    for (uint32_t place : {0, 1}) vias->linkIs(key, viaKey(i, place));
    splits->lfibSplitIs(key, LfibSplitType::transit);
  }
  bool holds(uint32_t count) const { return output->links().size() == 2 * count; }
};

BENCHMARK(bench::fillTables<StandardTables>)
    ->Name("splits of vias/plain tables")
    ->Arg(kViaSets)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(bench::fillTables<Machine>)->Name("splits of vias/machine")->Arg(kViaSets)->Unit(benchmark::kMillisecond);

const Zonet::IpGenAddr kNextHop("10.0.1.2");

// A label route with a via set and a via of its own, as most are.
Mpls::LfibMplsVia viaOf(uint32_t i) {
  return {.viaKey = {Mpls::LFib::Source::ldp, Mpls::LfibViaType::mpls, i + 1},
          .labelStack = {bench::label(i)},
          .intf = bench::kEthernet1,
          .nextHop = kNextHop,
          .labelAction = Zonet::MplsLabelAction::swap};
}
// Its only via has the key that viaOf(i) gives, so route i leads to via set i + 1 and from there
// to via i + 1.
Mpls::LfibViaSet viaSetOf(uint32_t i) {
  Mpls::LfibViaSet viaSet(viaSetKey(i));
  viaSet.viaKeyIs(0, {Mpls::LFib::Source::ldp, Mpls::LfibViaType::mpls, i + 1});
  return viaSet;
}
// The via set is a parameter of its own so that pauses() can put many routes on via set 0.
Mpls::LfibRoute routeOf(uint32_t i, uint32_t viaSet) {
  return {
      .routeKey = {bench::label(i)}, .viaSetKey = viaSetKey(viaSet), .source = Mpls::LFib::Source::ldp, .metric = 1};
}

// Writes each route, via set and via twice, into merged and into output, as Split has them in its
// input and in the transit table.
struct StandardCopy {
  struct Lfib {
    std::unordered_map<Mpls::RouteKey, Mpls::LfibRoute> routes;
    std::unordered_map<Mpls::LfibViaSetKey, Mpls::LfibViaSet> viaSets;
    std::unordered_map<Mpls::LfibViaKey, Mpls::LfibMplsVia> vias;
  };
  Lfib merged, output;

  void add(uint32_t i) {
    for (Lfib* lfib : {&merged, &output}) {
      const auto via = viaOf(i);
      lfib->vias.emplace(via.viaKey, via);
      lfib->viaSets.emplace(viaSetKey(i), viaSetOf(i));
      lfib->routes.emplace(Mpls::RouteKey{bench::label(i)}, routeOf(i, i));
    }
  }
  bool holds(uint32_t count) const { return output.routes.size() == count; }
};

struct Split {
  // The body runs after the member initializers below, so the scheduler, config and tables exist
  // already. The manager comes last because it takes them all.
  Split() {
    scheduler->sliceTimeIs(0.01);
    config->mplsRoutingIs(true);
    const auto other = Lumo::make<Mpls::LfibStatus>();
    const auto silent = Lumo::make<Mpls::LfibHwStatus>();
    const auto status = Lumo::make<Status>("status");
    // Only the second place gets a table that is looked at; the other three share one.
    status->lfibOutputIs(Lumo::make<LfibOutput>("output", LfibOutput::Lfibs{other, transit, other, other}));
    manager = Kiv::machine<LfibSplitSmManager>(
        LfibSplitSmManager::Inputs{merged, config, silent, silent, Lumo::make<Zok::Backlog>(scheduler)}, status,
        scheduler);
  }
  Lumo::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Lumo::Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  Lumo::Ptr<Mpls::LfibStatus> merged = Lumo::make<Mpls::LfibStatus>(), transit = Lumo::make<Mpls::LfibStatus>();
  Lumo::Ptr<LfibSplitSmManager> manager;

  // The via comes before the via set that names it, and the via set before its route.
  void add(uint32_t i) {
    merged->mplsViaIs(viaOf(i));
    merged->viaSetIs(viaSetOf(i));
    merged->lfibRouteIs(routeOf(i, i));
    // The machines get their turn after 1,000 routes, at i = 999, 1999 and so on. Routes after the
    // last full thousand wait until somebody else runs the scheduler.
    if (i % 1000 == 999) scheduler->runUntilIdle();
  }
  bool holds(uint32_t count) const { return transit->lfibRoutes() == count; }
};
BENCHMARK(bench::fillTables<StandardCopy>)->Name("routes/plain copy")->Arg(kViaSets)->Unit(benchmark::kMillisecond);
BENCHMARK(bench::fillTables<Split>)->Name("routes/machines")->Arg(kViaSets)->Unit(benchmark::kMillisecond);

// The longest time, in ms, that the event loop spends in one piece.
void pauses(benchmark::State& state) {
  const uint32_t kRoutes = bench::size(1'000'000);
  Split split;
  split.merged->mplsViaIs(viaOf(0));
  for (uint32_t i = 0; i < kRoutes; ++i) {
    split.add(i);
    // The route key stays the same, so this moves route i from its own via set to via set 0.
    if (i % 2) split.merged->lfibRouteIs(routeOf(i, 0));  // one via set for half of them
  }
  // Works off what the filling left behind before the turns are watched, or the first measurement
  // would include it.
  split.scheduler->runFor(5);
  bench::Turns turns(split.scheduler);
  // Makes the change, reports the turns under this name, then checks the count in transit. The
  // four calls below build on each other, and the last one leaves all routes in place for another
  // iteration.
  const auto measure = [&](const char* name, uint32_t inTransit, auto change) {
    turns.once(change);
    turns.report(state, name);
    if (!split.holds(inTransit)) state.SkipWithError("the number of routes is wrong");
  };
  auto viaSet = viaSetOf(0);
  for (auto _ : state) {
    // Another via type at place 0 takes all users of via set 0 out of transit: the odd routes and
    // route 0. Of 1,000,000 routes 500,001 leave and 499,999 stay, which is kRoutes / 2 - 1 for an
    // even kRoutes.
    viaSet.viaKeyIs(0, {Mpls::LFib::Source::ldp, Mpls::LfibViaType::pw, 1});
    measure("viaSetLeaves", kRoutes / 2 - 1, [&] { split.merged->viaSetIs(viaSet); });
    measure("viaSetReturns", kRoutes, [&] { split.merged->viaSetIs(viaSetOf(0)); });
    measure("routingOff", 0, [&] { split.config->mplsRoutingIs(false); });
    measure("routingOn", kRoutes, [&] { split.config->mplsRoutingIs(true); });
  }
}
BENCHMARK(pauses)->Apply(bench::once);

}  // namespace
