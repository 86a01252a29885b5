#include <gtest/gtest.h>

#include <algorithm>

#include "testbed/Seeds.h"
#include "testbed/network/PacketWatch.h"
#include "testbed/network/RandomTopology.h"
#include "testbed/network/RepairJudge.h"
#include "testbed/random/Dice.h"

// From a failure to the converged network, and back. A link or a neighbour of one router fails. The router's IGP, FIB
// and CSPF service tell of it one kind of news at a time, in any order that independent agents could produce. After
// each, packets are sent:
// - Where a backup delivered them at the moment of the failure, they are delivered all the time. So are those that a
//   new way has delivered once.
// - Where the failure was not on their way, they keep that way.
// In the end all must be as in a network at rest.
//
// The other routers are told nothing at first: the backups are there for just that case. Then they converge, before the
// router hears of anything that may give it a new way, which could loop with routers that send by the old ones.
//
// A failed link then comes back. That takes packets to other ways, but none may be lost. Here the other routers come
// last: those behind the link never sent back over it.
//
// The players keep to what the agent may count on. A route whose next hop has lost its router stands for 5 s: by then
// the IGP has another way, or has said that it defers it. After a deferral the FIB has as long again. And a route over
// the FIB's adjacency trails it by 0.1 s, so with optimised routes nothing is judged earlier.
namespace {
using namespace Testbed;
using Cases = RepairJudge::Cases;
using Kiv::Seconds;

constexpr Node kJudged = 0;
constexpr Seconds kPatience = 4.8, kTrail = 0.15;

constexpr const char* kCases[] = {
    "a link fails",
    "a neighbour fails",
    "the IGP defers routes",
    "the FIB loses next hops",
    "a backup of a prefix's label",
    "a backup of a tunnel",
    "a backup of an adjacency's label",
    "a way without the failure",
    "IS-IS",
    "OSPF",
    "optimised routes",
    "explicit routes",
    "adjacencies change in place",
    "adjacencies get new ids",
};

// Plays the agents around the judged router, and the rest of the network.
class Trial : Dice {
 public:
  Trial(std::mt19937& numbers, Cases& met) : Dice{numbers}, met_(met) {
    for (Node node = 0; node < network_.size(); ++node) {
      network_.topology.routers[node].fastReroute = node == kJudged;
      network_.topology.routers[node].inFlexAlgo = true;
    }
    // No route says that the path of a flexible algorithm ends here, so no router could take its own label off.
    for (auto& segment : network_.topology.prefixSegments)
      for (auto& [node, flags] : segment.originators) flags.explicitNull |= segment.key.algorithm != 0;
    judged_.hardware->nexthopGroupMplsLabelStackSizeIs(6);
    judged_.hardware->lfibOptimizationSupportedIs(optimized_);
    judged_.fecIds.changeInPlace = inPlace_;
    defineFlexAlgo(judged_, network_.topology);
    network_.start();
    ++met_[variety_.igp == Mpls::Protocol::isis ? "IS-IS" : "OSPF"];
    ++met_[optimized_ ? "optimised routes" : "explicit routes"];
    ++met_[inPlace_ ? "adjacencies change in place" : "adjacencies get new ids"];
  }

  void convergeAndCheck() {
    network_.converge(random);
    settleAndCheck();
  }

  void failAndRecover() {
    const Topology whole = network_.topology;
    const bool onlyLink = oneIn(2);
    PacketWatch watch(network_, kJudged);
    onlyLink ? failLink() : failNeighbour();
    watch.handleFailure(met_);
    tellAll(failure(whole), watch);
    if (!testing::Test::HasFailure()) settleAndCheck();

    if (onlyLink && !testing::Test::HasFailure()) {
      told_.emplace_back("the link is back");
      PacketWatch watchAgain(network_, kJudged);
      network_.topology = whole;
      tellAll(recovery(), watchAgain);
    }
    if (testing::Test::HasFailure()) ADD_FAILURE() << listed(told_) << "\n" << whole;
    network_.topology = whole;
    convergeAndCheck();
  }

 private:
  enum Stage { kNoticed, kOthersConverged, kRerouted };
  struct Event {
    std::string name;
    Stage stage;
    std::function<void()> happen;
  };
  using AllNews = std::map<News, std::vector<Step>>;

  void settleAndCheck() {
    network_.runFor(0.3);
    answer(network_.topology);
    network_.runFor(6);
    Cases met;
    RepairJudge(network_, kJudged, met).checkAll();
  }

  // The service sees this topology.
  void answer(const Topology& topology) {
    std::vector<Step> writes = answers(judged_, topology, kJudged);
    std::ranges::shuffle(writes, random);
    for (const Step& write : writes) write();
  }

  void failLink() {
    const Hop hop = any(network_.topology.hopsFrom(kJudged));
    ++met_["a link fails"];
    told_ = {text(hop.intf(), " fails")};
    network_.topology.links[hop.link].up = false;
  }
  void failNeighbour() {
    Topology& topology = network_.topology;
    const Node neighbour = any(topology.hopsFrom(kJudged)).to;
    ++met_["a neighbour fails"];
    told_ = {text("R", neighbour, " fails")};
    for (Topology::Link& link : topology.links) link.up &= link.a != neighbour && link.b != neighbour;
    topology.routers[neighbour].srgb = {};
    // A prefix that others have too keeps its adjacency where those change in place: no route moves to one of which the
    // FIB has yet to take the failed link.
    for (auto& segment : topology.prefixSegments)
      if (!inPlace_ || segment.originators.size() == 1) segment.originators.erase(neighbour);
  }

  // What the router hears of a failure, in this order.
  std::vector<Event> failure(const Topology& whole) {
    const IgpView view(network_.topology, kJudged, judged_.fecIds);
    const AllNews news = newsOf(view, judged_.igp, judged_.fib);
    const auto upTo = [this](Stage last) { return static_cast<Stage>(below(last + 1)); };
    const bool defers = oneIn(2);
    std::vector<Event> events{
        // It has long gone when a deferral ends.
        {"neighbours", upTo(defers ? kOthersConverged : kRerouted), tell(news, News::neighbours)},
        {"SRGBs", upTo(kRerouted), tell(news, News::globalBlocks)},
        {"prefix segments", upTo(kRerouted), tell(news, News::prefixSegments)},
        {"CSPF answers as before", kNoticed, [this, whole] { answer(whole); }},
        {"CSPF answers", kOthersConverged, [this] { answer(network_.topology); }},
    };
    if (oneIn(2)) events.push_back({"the FIB loses next hops", upTo(kOthersConverged), [this] { loseNextHops(); }});
    if (defers) events.push_back({"deferral", kNoticed, [this, routes = deferredRoutes(view)] { defer(routes); }});
    return withNewWays(std::move(events), kRerouted, news);
  }
  // The IGP has found the neighbour before anything else follows from it.
  std::vector<Event> recovery() {
    const AllNews news = newsOf(IgpView(network_.topology, kJudged, judged_.fecIds), judged_.igp, judged_.fib);
    std::vector<Event> events =
        withNewWays({{"prefix segments", kNoticed, tell(news, News::prefixSegments)}}, kNoticed, news);
    events.insert(events.begin(), {"neighbours", kNoticed, tell(news, News::neighbours)});
    return events;
  }
  // Adds all from which the router's new ways follow.
  std::vector<Event> withNewWays(std::vector<Event> events, Stage stage, const AllNews& news) {
    events.push_back({"routes", stage, tell(news, News::routes)});
    events.push_back({"adjacency segments", stage, tell(news, News::adjacencySegments)});
    events.push_back({"CSPF answers", stage, [this] { answer(network_.topology); }});
    events.push_back({"the FIB's adjacencies", stage, tell(news, News::adjacencies)});
    std::ranges::shuffle(events, random);
    // The FIB makes adjacencies before it takes others away. Those of optimised routes have to be there to the end.
    const auto made = std::ranges::find(events, "the FIB's adjacencies", &Event::name) + 1;
    const auto gone = optimized_ ? events.end() : made + below(static_cast<size_t>(events.end() - made) + 1);
    events.insert(gone, {"old adjacencies go", stage, tell(news, News::goneAdjacencies)});
    std::ranges::stable_sort(events, {}, &Event::stage);
    return events;
  }

  std::function<void()> tell(const AllNews& news, News kind) {
    return [this, steps = news.at(kind)] { write(steps); };
  }
  void write(std::vector<Step> steps) {
    std::ranges::shuffle(steps, random);
    for (const Step& step : steps) {
      step();
      if (oneIn(8)) judged_.router.runNext();
    }
  }

  // Of the routes that are protected now, those that will change.
  std::map<Igp::PrefixAlgoKey, IgpView::Route> deferredRoutes(const IgpView& view) const {
    std::map<Igp::PrefixAlgoKey, IgpView::Route> deferred;
    for (auto [key, route] : view.routes) {
      const auto present = judged_.igp.tables->route(key);
      if (!route.fecId || !present || !judged_.igp.protectedSegments->protectedPfxSegmentHas(key)) continue;
      if (present->fecId == route.fecId && present->metricPref.metric == route.metric) continue;
      if (oneIn(2)) route.fecId = present->fecId;
      route.deferred = true;
      deferred[key] = route;
    }
    return deferred;
  }
  void defer(const std::map<Igp::PrefixAlgoKey, IgpView::Route>& routes) {
    met_["the IGP defers routes"] += !routes.empty();
    deferring_ = true;
    for (const auto& [key, route] : routes) judged_.igp.routeIs(key, route.fecId, route.metric, route.deferred);
  }

  // The FIB hears by itself that interfaces are down.
  void loseNextHops() {
    ++met_["the FIB loses next hops"];
    const auto isUp = [this](const Memtab::Fib::Via& via) {
      return network_.topology.links[network_.topology.hopOver(kJudged, via.intf)->link].up;
    };
    std::vector<Memtab::Fib::Fec> changed;
    for (const Fib::FecId ofFamily : {Fib::FecId{1}, Fib::ipv6Id(1)})
      for (const Memtab::Fib::Fec& fec : judged_.fib.tableOf(ofFamily).fec()) {
        Memtab::Fib::Fec left{fec.fecId};
        for (const Memtab::Fib::Via& via : fec.via)
          if (isUp(via)) left.via.push_back(via);
        if (left != fec) changed.push_back(left);
      }
    for (const Memtab::Fib::Fec& fec : changed)
      fec.via.empty() && oneIn(2) ? judged_.fib.adjacencyDel(fec.fecId) : judged_.fib.adjacencyIs(fec);
  }

  void tellAll(const std::vector<Event>& events, PacketWatch& watch) {
    const Seconds start = judged_.router.now();
    Seconds end = start + kPatience;
    Stage stage = kNoticed;
    deferring_ = false;
    for (const Event& event : events) {
      if (stage == kNoticed && event.stage > stage) convergeOthers();
      if (stage < kRerouted && event.stage == kRerouted && deferring_ && oneIn(2)) {
        pauseAndCheck(5 + below(6), watch);
        end = judged_.router.now() + kPatience;
      }
      stage = event.stage;
      told_.push_back(text(judged_.router.now() - start, " s: ", event.name));
      event.happen();
      const Seconds rest = std::max(0.01, end - judged_.router.now());
      pauseAndCheck(std::min(rest, any(std::vector<Seconds>{0.01, 0.03, 0.2, 0.5, 1})), watch);
      if (testing::Test::HasFailure()) return;
    }
  }
  void pauseAndCheck(Seconds pause, PacketWatch& watch) {
    judged_.router.runFor(pause);
    if (!optimized_ || pause > kTrail) watch.check();
  }

  void convergeOthers() {
    told_.emplace_back("the other routers converge");
    for (Node node = 0; node < network_.size(); ++node) {
      if (node == kJudged) continue;
      network_.converge(node, random);
      network_.runFor(node, 1);
    }
  }

  const Variety variety_{.maxRouters = 7,
                         .igp = oneIn(2) ? Mpls::Protocol::ospf : Mpls::Protocol::isis,
                         .ipv6 = oneIn(3),
                         .flexAlgo = oneIn(2),
                         .missingLabels = false,
                         .protection = true};
  const bool optimized_ = oneIn(2), inPlace_ = oneIn(2);
  Network network_{randomTopology(random, variety_)};
  Network::Member& judged_ = network_[kJudged];
  bool deferring_ = false;
  std::vector<std::string> told_;
  Cases& met_;
};

TEST(TiLfaFailure, NoProtectedPacketIsLostUntilTheNetworkHasConverged) {
  Cases met;
  forEachSeed(100, [&](std::mt19937& random) {
    Trial trial(random, met);
    trial.convergeAndCheck();
    for (int round = 0; round < 3 && !testing::Test::HasFailure(); ++round) trial.failAndRecover();
  });
  if (!usualSeeds()) return;
  for (const char* each : kCases) EXPECT_GT(met[each], 0u) << each;
}

}  // namespace
