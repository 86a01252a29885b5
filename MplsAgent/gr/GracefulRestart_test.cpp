/*
 * Plays switchovers against a simulated router and compares what the agent publishes with what a
 * fresh agent makes of the same inputs. A random World lists the writers' entries before and after
 * the switchover. Switchover empties the tables, feeds the entries back in random bursts with
 * crashes between, and takes a snapshot in the notice of each stage. Its judge() then looks at the
 * snapshots, the removals in between and the state at rest. The smaller tests below pin down
 * single cases and the times of the sweeps.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <deque>

#include "platform/kiv/value/Text.h"
#include "testbed/Fib.h"
#include "testbed/Hardware.h"
#include "testbed/Igp.h"
#include "testbed/LfibProducer.h"
#include "testbed/Observer.h"
#include "testbed/Published.h"
#include "testbed/Refill.h"
#include "testbed/RepairRing.h"
#include "testbed/Seeds.h"
#include "testbed/TestAgent.h"
#include "testbed/Vrfs.h"
#include "testbed/random/Dice.h"

// Switchovers of the running agent. What it must have published when is judged by an agent that has started on the
// final inputs, and by what the writers have said so far.
namespace MplsAgent {
namespace {

using Kiv::Ptr, Mpls::LFib::Source, Testbed::Igp, Testbed::Lines, Testbed::nextHop, Testbed::Observer, Testbed::Refill,
    Testbed::text;
using testing::IsSupersetOf;

// The order is that of the array in Others::refill, which is indexed by these values. kWriters is
// their count.
enum Writer { kLdp, kIgp, kAdjacencies, kFibRoutes, kVpn, kResolver, kWriters };

struct Switches {
  bool ldp = true, igp = true, proxy = true;
  // Makes Switches a key of the map in judge().
  auto operator<=>(const Switches&) const = default;
};

// The agents around one router.
struct Others {
  explicit Others(Testbed::Router& itsRouter) : router(itsRouter) {
    router.config->mplsRoutingIs(true);
    ldp.neighbourIs(nextHop(3).nextHop, ldp.peer(3));
    igp.neighbourIs(nextHop(2), Igp::isis(2));
    igp.neighbourIs(nextHop(4), Igp::isis(4));  // which has no SRGB
  }

  // May be called again while the agent runs, which is how sources come and go in the middle of a
  // restart.
  void switchesIs(const Switches& on) const {
    ldp.runningIs(on.ldp);
    on.igp ? igp.enable(Igp::isis(1), {40000, 1000}) : igp.disable();
    router.config->srProxySegDefaultPopIs(on.proxy);
  }
  // Of any writer but the resolver.
  Refill refill(int writer) const {
    // Has no element for kResolver, so that index would be past the end; planRefill treats the
    // resolver apart.
    const Refill all[] = {Refill(*ldp.bindings), Refill(*igp.tables), Refill(fib.tableOf(Memtab::Fib::FecId{2})),
                          Refill(*fib.routes), Refill(*vpn)};
    return all[writer];
  }
  // What the restarted writers begin with. The agent's own tables are left alone: whether the
  // earlier run's labels and tunnels stay is a separate choice in switchover().
  void emptyTables() const {
    ldp.bindings->localLbtLabelDelAll(), ldp.bindings->peerLbtLabelDelAll();
    igp.tables->prefixSegmentDelAll(), igp.tables->globalBlockDelAll(), igp.tables->srRouteDelAll();
    fib.tableOf(Memtab::Fib::FecId{2}).fecDelAll(), fib.routes->routeDelAll();
    empty(*vpn);
    resolver.answers->vrfDelAll(), resolver.ways->vrfDelAll();
  }
  static void empty(Mpls::LfibStatus& lfib) {
    // Goes from the routes down to the vias that they lead to, so that no route is left naming a
    // via set that has gone.
    lfib.lfibRouteDelAll(), lfib.viaSetDelAll(), lfib.mplsViaDelAll(), lfib.ipLookupViaDelAll();
  }

  Testbed::Router& router;
  const Testbed::Ldp ldp{router};
  const Igp igp{router};
  const Testbed::Fib fib{router};
  const Testbed::Resolver resolver{router};
  const Ptr<Mpls::LfibStatus> vpn = router.lfibOf("bgpL3Vpn");
};

// An entry of a writer's table, and whether it is there before the switchover and after it.
struct Entry {
  Writer writer;
  // Takes the router's surroundings as an argument and holds its values by copy, so that the same
  // entry can be written to the router under test and to a fresh one.
  std::function<void(const Others&)> write;
  bool before = true, after = true;
};
using World = std::vector<Entry>;

// By its number a prefix has labels of LDP, of IS-IS, or of both, which may lead into each other; or it is a proxy
// segment or one of IPv6.
void addPrefix(World& world, uint32_t n, bool before, bool after) {
  const auto add = [&](Writer writer, auto write) { world.push_back({writer, write, before, after}); };
  enum Kind { ldpOnly, srOnly, srV6, proxy, srToLdp, ldpToSr };
  const auto kind = static_cast<Kind>(n % 6);
  const Zonet::IpGenPrefix prefix(kind == srV6 ? text("2001:db8::", n, "/128") : text("10.9.0.", n, "/32"));
  // A stitched prefix gets one half from each protocol. Number 5, ldpToSr, has the local LDP label
  // 3005 and a segment with an IGP route, but no label from the peer. Number 4, srToLdp, has the
  // peer's label 4004, a segment and a route in the FIB over hop 3, but no local label and no IGP
  // route.
  if (kind == ldpOnly || kind == ldpToSr) add(kLdp, [=](const Others& o) { o.ldp.localLabelIs(prefix, 3000 + n); });
  if (kind == ldpOnly || kind == srToLdp)
    add(kLdp, [=](const Others& o) { o.ldp.peerLabelIs(o.ldp.peer(3), prefix, 4000 + n); });
  // The answer 7 is the way over hop 3 that randomWorld sets up.
  if (kind == ldpOnly) add(kResolver, [=](const Others& o) { o.resolver.answerIs(prefix.ipGenAddr(), 7); });
  if (kind == srToLdp) add(kFibRoutes, [=](const Others& o) { o.fib.routeIs(prefix, {3}); });
  if (kind == ldpOnly) return;
  const uint8_t flags = kind == proxy ? Memtab::SegmentRouting::PrefixSegmentInfo::kProxy : 0;
  add(kIgp, [=](const Others& o) { o.igp.prefixSegmentIs({prefix}, {{n}, flags, Igp::isis(9)}); });
  // Proxy segments are routed over neighbour 4, which has no SRGB; the others go by neighbour 2.
  if (kind != srToLdp) add(kIgp, [=](const Others& o) { o.igp.routeIs({prefix}, {kind == proxy ? 4u : 2u}); });
}

void addVpnLabel(World& world, uint32_t n, bool before, bool after) {
  const auto add = [&](auto write) { world.push_back({kVpn, write, before, after}); };
  const Mpls::LfibViaKey via{Source::bgpL3Vpn, Mpls::LfibViaType::ipLookup, n};
  Mpls::LfibViaSet viaSet({n, Source::bgpL3Vpn});
  // Route, via set and via must name each other's keys, though they are three entries that the
  // shuffle may put in any order.
  viaSet.viaKeyIs(0, via);
  add([=](const Others& o) { o.vpn->ipLookupViaIs({via, L3::VrfName("red"), Mpls::PayloadType::ipv4_}); });
  add([=](const Others& o) { o.vpn->viaSetIs(viaSet); });
  add([=](const Others& o) {
    o.vpn->lfibRouteIs({.routeKey = {7000 + n}, .viaSetKey = viaSet.key(), .source = Source::bgpL3Vpn});
  });
}

World randomWorld(std::mt19937& random) {
  // These entries and the adjacencies are there both before and after the switchover, since the
  // prefixes depend on them.
  World world{
      {kIgp,
       [](const Others& o) {
         o.igp.globalBlockIs(Igp::isis(2), {52000, 1000});
       }},
      {kResolver, [](const Others& o) { o.resolver.wayIs(7, nextHop(3).nextHop, nextHop(3).intf); }},
      {kResolver, [](const Others& o) { o.resolver.answers->vrfIs(L3::DEFAULT_NS); }},
  };
  for (uint8_t n : {2, 3, 4})
    world.push_back({kAdjacencies, [=](const Others& o) { o.fib.adjacencyIs({n}, {nextHop(n)}); }});
  // An entry is absent on a side when its number is divisible by 5, so four in five are there
  // before and four in five after. Numbers 1 to 18 are prefixes and 19 to 24 VPN labels, 7019 to
  // 7024.
  for (uint32_t n = 1; n <= 24; ++n) (n <= 18 ? addPrefix : addVpnLabel)(world, n, random() % 5, random() % 5);
  std::ranges::shuffle(world, random);
  return world;
}

// A snapshot for comparing two agents. Tunnels are taken without their ids, which depend on the
// order of events; two may then look alike, hence the multiset. The counts of via sets and vias
// reveal any that are left over without a route.
struct Published {
  explicit Published(const Testbed::Router& router)
      : routes(Testbed::labelRoutes(router)),
        tunnels(Testbed::tunnelsWithoutIds(router)),
        rest(Testbed::requests(router)) {
    rest.merge(Testbed::srBindings(router));
    for (const auto& lfib : {router.decap, router.transit})
      rest.insert(text(lfib->name(), lfib->viaSets(), " via sets, ", lfib->mplsVias() + lfib->ipLookupVias(), " vias"));
  }
  Lines routes;
  std::multiset<std::string> tunnels;
  Lines rest;
};

// Gives the expected result: an agent that finds only the final entries, all in place before it
// starts, and has 70 s to come to rest.
Published freshAgent(const World& world, const Switches& on) {
  Testbed::Router router;
  const Others others(router);
  others.switchesIs(on);
  for (const Entry& entry : world)
    if (entry.after) entry.write(others);
  router.start();
  router.runFor(70);
  return Published(router);
}

class Switchover : AgentHost, Testbed::Dice {
 public:
  explicit Switchover(std::mt19937& numbers) : Dice{numbers}, world_(randomWorld(numbers)) {}

  // The steps depend on each other: the refill uses the plan that switchover() makes, and the
  // check for 10 s makes sense only when each writer has completed. The late crash tests that a
  // finished restart is not announced again. Waiting until 400 s after the last start leaves the
  // sweeps behind, which end at 360 s when a writer never completes.
  void run() {
    runBefore();
    switchover();
    refill();
    if (!neverCompletes_) expectDoneWithin10s();
    if (oneIn(3)) crashAndStart();
    runFor(lastStart_ + 400 - now());
    judge();
  }
  // Of the routes at the end.
  std::set<Source> sources() const {
    std::set<Source> result;
    for (const auto& lfib : {decap, transit})
      for (const Mpls::LfibRoute& route : lfib->lfibRoute()) result.insert(route.source);
    return result;
  }

 private:
  struct Record {
    std::string stage;
    Switches on;
    Published published;
  };

  // A writer whose last word is withheld is never done, even when it has no steps left.
  bool done(Writer writer) const { return steps_[writer].empty() && neverCompletes_ != writer; }

  void runBefore() {
    // Each source is on in two of three cases.
    if (switching_) on_ = {!oneIn(3), !oneIn(3), !oneIn(3)};
    others_.switchesIs(on_);
    for (const Entry& entry : world_)
      if (entry.before) entry.write(others_);
    start();
    runFor(70);
    host.scheduler()->sliceIs(1 + below(5));
  }

  // What the earlier run has left would hide a stage that completes early, so half the runs begin without it.
  void switchover() {
    host.switchover();
    if (oneIn(2)) {
      Others::empty(*decap), Others::empty(*transit);
      tunnels->entryDelAll();
      shared<Tunnel::TunnelTable::SrTunnelTableBase>("tunnel/tunnelTable/isisSr")->entryDelAll();
    }
    others_.emptyTables();
    for (int writer = 0; writer < kWriters; ++writer) planRefill(static_cast<Writer>(writer));
    // Taken, like the watches of observe(), only after this test has emptied tables itself.
    // Otherwise its own deletions would count as entries that the agent lost.
    stoodBefore_ = standing();
    observe();
    afterStart();
  }

  // A writer may also have its table complete from the start, with or without saying so.
  void planRefill(Writer writer) {
    std::deque<std::function<void()>> writes, words;
    for (const Entry& entry : world_)
      if (entry.writer == writer && entry.after) writes.push_back([this, &entry] { entry.write(others_); });
    // Two in three writers are late and have their steps queued for refill(). The others take them
    // all here, before the new run has started, and half of these do not announce a refill at all.
    const bool late = !oneIn(3);
    if (writer == kResolver) {  // whose VRF comes with all its answers
      // Makes one step of all answers, since the resolver has no controls to tell when it is
      // complete.
      writes = {[all = writes] { std::ranges::for_each(all, [](auto& write) { write(); }); }};
    } else if (late || oneIn(2)) {
      others_.refill(writer).begin();
      // Each table has two words to say, in any order among all of the writer's tables. They
      // follow the writes, so a table is not called complete too early.
      for (Refill::Control* control : others_.refill(writer).controls) {
        words.push_back([control] { control->controlReadyIs(true); });
        words.push_back([control] { control->quiescedIs(true); });
      }
      std::ranges::shuffle(words, random);
      // At most one writer in a run loses a word, and then its table stays incomplete for good.
      if (!neverCompletes_ && oneIn(25)) neverCompletes_ = writer, words.pop_back();
    }
    writes.insert(writes.end(), words.begin(), words.end());
    for (const auto& step : writes) late ? steps_[writer].push_back(step) : step();
  }

  // In bursts, so that the agent has work left when a writer completes; and within 250 s.
  void refill() {
    // Five pauses of less than 50 s give the bound of 250 s, which keeps the refill clear of the
    // sweeps at 300 s. Bursts without a pause let only turns go by.
    for (uint32_t pauses = 5; !std::ranges::all_of(steps_, &std::deque<std::function<void()>>::empty);) {
      auto& steps = steps_[below(kWriters)];
      // One burst in three is large enough to empty the writer's queue; the others take up to 7
      // steps, or none.
      for (uint32_t n = oneIn(3) ? 100 : below(8); n && !steps.empty(); --n) {
        // Taken out of the queue before it runs, so that done() already counts it when a notice
        // arrives inside the step.
        const auto step = std::move(steps.front());
        steps.pop_front();
        step();
      }
      for (uint32_t turns = below(30); turns--;) runNext();
      if (pauses && oneIn(6)) --pauses, runFor(below(50));
      // The new run finds the tables half filled, and must still wait for the rest.
      if (oneIn(20)) crashAndStart();
      if (switching_ && oneIn(4)) {
        bool* const which[] = {&on_.ldp, &on_.igp, &on_.proxy};
        *which[below(3)] = !oneIn(3);
        others_.switchesIs(on_);
      }
    }
  }

  void crashAndStart() {
    crash();
    start();
    afterStart();
  }
  void afterStart() {
    // The time limit of the sweeps runs anew from each start, so run() counts its 400 s from here.
    lastStart_ = now();
    while (!TestAgent::running->mplsAgentRoot()) runNext();
    const auto& state = root().grState();
    const auto neverBack = [&]<class Flag>(Flag) {
      // A crash brings a new MplsGrState with all flags off, so the watches are set again for each
      // run. A flag that changes while its earlier value was true has been taken back.
      observer_->watch<MplsGrState::libProducerGrCollAttr, Flag>(
          state, [](Source source, const bool* before) { EXPECT_FALSE(*before) << source; });
    };
    neverBack(Mpls::LibProducerGrState::inputReadyAttr());
    neverBack(Mpls::LibProducerGrState::fibSmReadyAttr());
    neverBack(Mpls::LibProducerGrState::lfibGenSmReadyAttr());
  }

  // Beside another agent that never lets the loop rest.
  void expectDoneWithin10s() {
    Zok::TaskScheduler& loop = *host.scheduler();
    // The task schedules itself again each time it runs, so the loop always has something ready.
    // An agent that waited for an idle loop would never finish.
    Zok::TimerTask busy(nullptr, host.scheduler(), "busy", [&] { busy.scheduleTask(); });
    busy.scheduleTask();
    const auto isDone = [] { return !root().grSm(); };
    for (int tick = 0; tick < 100 && !isDone(); ++tick) {
      for (int turn = 0; turn < 500 && !isDone(); ++turn) loop.runNext();
      // The clock is moved by hand, as the loop never runs dry. 100 ticks of 0.1 s make the 10 s,
      // with up to 500 turns in each.
      loop.currentTimeIs(loop.currentTime() + 0.1);
    }
    EXPECT_TRUE(isDone()) << dump();
    EXPECT_EQ(root().grState()->ssoGrDone(), root().grState()->ssoGracefulRestart());
    EXPECT_EQ(Testbed::stages(*this).size(), 3u);
  }

  // The labels, LDP tunnels and requests.
  Lines standing() const {
    Lines lines;
    for (const auto& lfib : {decap, transit})
      for (const Mpls::LfibRoute& route : lfib->lfibRoute()) lines.insert(text(lfib.get(), route.routeKey.label));
    for (const auto& tunnel : tunnels->entry()) lines.insert(text("tunnel ", tunnel.tunnelId, tunnel.tep));
    if (const auto requests = resolver.questions->vrf(defaultVrf))
      for (const auto& address : requests->nexthop()) lines.insert(text("request ", address));
    return lines;
  }

  void observe() {
    for (const auto& lfib : {decap, transit})
      observer_->watch<Mpls::LfibStatus::lfibRouteAttr>(lfib, [this, at = lfib.get()](const Mpls::RouteKey& key) {
        // The notice comes for every change of a route; only one whose key is no longer in the
        // table is a removal.
        if (!at->lfibRouteHas(key)) removed_.insert(text(at, key.label));
      });
    using Tunnels = Tunnel::TunnelTable::IgpTunnelTable;
    observer_->watch<Tunnels::entryAttr>(tunnels, [this](const auto& id, const Tunnels::entryAttr::Before* before) {
      // The entry has gone by now, so its address must come from the earlier value.
      if (!tunnels->entryHas(id)) removed_.insert(text("tunnel ", id, before->tep));
    });
    using Requests = Routing::NexthopConfig::vrfAttr;
    observer_->watch<Requests, Routing::NexthopVrfConfig::nexthopAttr>(
        resolver.questions, [this](const L3::VrfName&, const Zonet::IpGenAddr& address) {
          if (!resolver.asked(address)) removed_.insert(text("request ", address));
        });
    // When a whole VRF goes, its requests go with it without notices of their own, so they are
    // read from the old value.
    observer_->watch<Requests>(resolver.questions, [this](const L3::VrfName&, const Routing::NexthopVrfConfig* gone) {
      if (!gone) return;
      for (const auto& address : gone->nexthop()) removed_.insert(text("request ", address));
    });
    observer_->watch<Stage::AgentStatus::completeAttr>(
        central<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/Mpls", 0)),
        [this](const Stage::AgentStatusKey& key) { handleStage(key.stage); });
  }

  // Inside the notice that records the stage.
  void handleStage(const std::string& stage) {
    // The switches are kept with the snapshot, since they may have changed again by the time it is
    // judged.
    records_.push_back({stage, on_, Published(*this)});
    if (stage == kRibInitialized) return;
    SCOPED_TRACE(stage);
    const MplsGrState& state = *root().grState();
    // With LDP on, the labels and the resolver's answers must be complete; with the IGP on, its
    // tables and the adjacencies. What is off need not be waited for.
    EXPECT_TRUE(!on_.ldp || (done(kLdp) && done(kResolver)));
    EXPECT_TRUE(!on_.igp || (done(kIgp) && done(kAdjacencies)));
    if (stage == kTunnelTablesReady) {
      if (!on_.ldp || neverCompletes_) return;
      // The sequence number in the state must be the table's present one, so that a reader who has
      // come that far has seen all the tunnels. The numbers below say the same of the LFIB tables.
      EXPECT_EQ(state.libProducerGrColl(Source::ldp)->tunnelTableSeqNum(), tunnels->entryControl().sequence());
      return;
    }
    EXPECT_TRUE(done(kVpn));
    // In this world only the prefixes from segment routing to LDP use the FIB's routes, and they
    // need both protocols.
    EXPECT_TRUE(!on_.ldp || !on_.igp || done(kFibRoutes));
    EXPECT_EQ(state.decapLfibRouteSeqNum(), decap->lfibRouteControl().sequence());
    EXPECT_EQ(state.decapViaSetSeqNum(), decap->viaSetControl().sequence());
    EXPECT_EQ(state.decapIpLookupViaSeqNum(), decap->ipLookupViaControl().sequence());
    EXPECT_EQ(state.decapMulticastIpLookupViaSeqNum(), decap->multicastIpLookupViaControl().sequence());
    EXPECT_EQ(state.transitLfibRouteSeqNum(), transit->lfibRouteControl().sequence());
    EXPECT_EQ(state.transitViaSetSeqNum(), transit->viaSetControl().sequence());
    EXPECT_EQ(state.transitMplsViaSeqNum(), transit->mplsViaControl().sequence());
    EXPECT_EQ(state.transitExtFecViaSeqNum(), transit->extFecViaControl().sequence());
  }

  void judge() {
    std::map<Switches, Published> fresh;
    // Fresh agents are kept by their switches, as several snapshots of a run often share them.
    // References into the map stay valid when another is added.
    const auto atRest = [&](const Switches& on) -> const Published& {
      if (!fresh.contains(on)) fresh.emplace(on, freshAgent(world_, on));
      return fresh.at(on);
    };
    std::vector<std::string> stages;
    for (const Record& record : records_) {
      stages.push_back(record.stage);
      if (record.stage == kRibInitialized) continue;
      SCOPED_TRACE("early: " + record.stage);
      // At a stage all that the final state needs must be there already. More is allowed, since
      // leftovers are swept only later.
      EXPECT_THAT(record.published.tunnels, IsSupersetOf(atRest(record.on).tunnels));
      // "TunnelTablesReady" promises no label routes, so those are compared only at the last
      // stage.
      if (record.stage != kSystemLfibReady) continue;
      EXPECT_THAT(record.published.routes, IsSupersetOf(atRest(record.on).routes));
    }
    // A stage that one run has completed must not be completed again by the next after a crash.
    std::vector<std::string> eachOnce{kRibInitialized, kTunnelTablesReady, kSystemLfibReady};
    // If a writer never completes, the list may stop early: one stage seen is compared with the
    // first name alone, two with the first two. The order still counts.
    if (neverCompletes_) eachOnce.resize(std::min<size_t>(stages.size(), 3));
    EXPECT_EQ(stages, eachOnce);

    // Something that stood before and stands now must not have been away in between, as its
    // traffic would have been cut. When sources are switched on and off such gaps are right, so
    // nothing is checked then.
    for (const std::string& live : switching_ ? Lines() : standing())
      EXPECT_FALSE(stoodBefore_.contains(live) && removed_.contains(live)) << "lost: " << live;

    const Published now(*this);
    // At rest the comparison is exact, so anything that the sweeps have left behind shows up here.
    EXPECT_EQ(now.routes, atRest(on_).routes);
    EXPECT_EQ(now.tunnels, atRest(on_).tunnels);
    EXPECT_EQ(now.rest, atRest(on_).rest);
  }

  const World world_;
  const Others others_{*this};
  const bool switching_ = oneIn(3);  // sources come and go
  Switches on_;
  std::array<std::deque<std::function<void()>>, kWriters> steps_;  // that each writer has yet to take
  std::optional<Writer> neverCompletes_;
  Kiv::Seconds lastStart_ = 0;
  Lines stoodBefore_, removed_;
  std::vector<Record> records_;
  const Ptr<Observer> observer_ = Kiv::machine<Observer>();
};

TEST(GracefulRestart, StagesCompleteWhenAllIsBackAndNothingLiveIsLost) {
  std::set<Source> sources;
  Testbed::forEachSeed(40, [&](std::mt19937& random) {
    // Covers both layouts of the FIB, with one table of adjacencies and with two.
    const Kiv::ToggleHeld oneTable("FibGenMountPath", "RoutingLib.json", random() % 2);
    Switchover switchover(random);
    switchover.run();
    sources.merge(switchover.sources());
  });
  // Other seeds give other worlds, which need not contain every source.
  if (!Testbed::usualSeeds()) return;
  EXPECT_THAT(sources, IsSupersetOf({Source::bgpL3Vpn, Source::ldp, Source::isisSrV4Prefix, Source::isisSrV6Prefix,
                                     Source::isisSrToLdp, Source::isisProxySegment, Source::ldpToIsisSr}));
}

struct GracefulRestartOfLdp : testing::Test, LdpLabel {
  GracefulRestartOfLdp() {
    config->mplsRoutingIs(true);
    ldpSays();
    resolverSays();
    start();
    runFor(70);
  }
};

TEST_F(GracefulRestartOfLdp, ANormalStartWaitsForNobody) {
  Refill(*ldp.bindings).begin();
  // This is a plain restart and no switchover, so there is nothing to judge even though LDP has
  // not completed.
  restart();
  idle();
  EXPECT_FALSE(root().grSm());
  EXPECT_FALSE(root().grState()->libProducerGrColl(Source::ldp)->inputReady());
}

// The import begins with the filters, which give the later links no work. LDP may also come during the restart.
TEST_F(GracefulRestartOfLdp, ATableThatIsCompleteFromTheStartHasYetToBeImported) {
  for (uint32_t n = 2; n <= 200; ++n)
    ldp.bindings->peerLbtFilteredFecIs({peer, Mpls::FwdEqvClass(text("10.0.9.", n, "/32"))});
  bothSayMore(200);
  // Together with the long tables, the small slice spreads the import over many turns, in which a
  // stage might complete too early.
  host.scheduler()->sliceIs(2);
  const Refill vpn(*lfibOf("bgpL3Vpn"));
  for (const bool comesLate : {false, true}) {
    host.switchover();
    Others::empty(*transit);
    tunnels->entryDelAll();
    if (comesLate) {
      // The open VPN table holds up the last stage while LDP is away. It is completed only after
      // LDP is back, or the restart could end without LDP.
      vpn.begin();
      ldp.runningIs(false);
      idle();
      ldp.runningIs(true);
      vpn.complete();
    }
    while (Testbed::stages(*this).size() < 3) ASSERT_TRUE(runNext());
    // Counted right after the turn that completed the last stage, without time to settle: all 200
    // must be there already.
    EXPECT_EQ(tunnels->entrys(), 200u);
    EXPECT_EQ(transit->lfibRoutes(), 200u);
  }

  // The merge begins with the vias, which give the split no work.
  ldp.runningIs(false);
  const Testbed::LfibProducer rsvp(*this, "rsvp", Source::rsvp);
  // Each route has a via and a via set of its own, so the merge has 200 of each to pass before the
  // first route.
  for (uint32_t label = 1; label <= 200; ++label)
    rsvp.routeIs(label, rsvp.viaSetIs(label, {rsvp.viaIs(Mpls::LfibViaType::mpls, label, Mpls::LfibMplsVia())}));
  host.switchover();
  Others::empty(*transit);
  while (Testbed::stages(*this).size() < 3) ASSERT_TRUE(runNext());
  EXPECT_EQ(transit->lfibRoutes(), 200u);
}

TEST_F(GracefulRestartOfLdp, AFecKeepsItsTunnelWhenLdpComesLate) {
  const Lines before = Testbed::tunnels(*this);
  host.switchover();
  ldp.runningIs(false);
  runFor(1);
  EXPECT_EQ(Testbed::tunnels(*this), before);

  const Mpls::FwdEqvClass other("10.0.0.2/32");
  // When LDP returns, the old FEC lacks its local label for a second while another FEC is
  // complete. The new tunnel must not take the place of the old one, which is compared with its
  // id.
  ldp.localLabelDel(fec, 100);
  ldp.localLabelIs(other, 101);
  ldp.peerLabelIs(peer, other, 201);
  resolver.answerIs(other.prefix().ipGenAddr(), 7);
  ldp.runningIs(true);
  runFor(1);
  ldp.localLabelIs(fec, 100);
  runFor(100);
  EXPECT_THAT(Testbed::tunnels(*this), testing::AllOf(IsSupersetOf(before), testing::SizeIs(2)));
}

TEST_F(GracefulRestartOfLdp, SweepsBeginAfter300sThoughAWriterNeverCompletes) {
  // LDP's table is opened and never completed, so only the time limit can end the wait. The route
  // stands at 304 s and is gone at 305 s; the tunnel, swept a minute later, stands at 359 s and is
  // gone at 360 s.
  host.switchover();
  Refill(*ldp.bindings).begin();
  ldp.localLabelDel(fec, 100);
  runFor(304);
  EXPECT_EQ(transit->lfibRoutes(), 1u);
  runFor(1);
  EXPECT_EQ(transit->lfibRoutes(), 0u);
  runFor(54);
  EXPECT_EQ(tunnels->entrys(), 1u);
  runFor(1);
  EXPECT_EQ(tunnels->entrys(), 0u);
  EXPECT_THAT(dump(), testing::HasSubstr("source=ldp\n      tunnelProducer=yes\n      inputReady=no\n"));
}

TEST_F(GracefulRestartOfLdp, MplsOffWithdrawsAtOnce) {
  host.switchover();
  ldp.runningIs(false);
  // Keeps the restart unfinished, so that the leftovers are still held when MPLS is turned off.
  // They must go without waiting for a sweep.
  Refill(*lfibOf("bgpL3Vpn")).begin();
  runFor(1);
  config->mplsRoutingIs(false);
  idle();
  EXPECT_EQ(transit->lfibRoutes() + tunnels->entrys(), 0u);
  EXPECT_FALSE(resolver.asked(address));
}

TEST(GracefulRestart, WhatOthersSeeOfAnIgpStaysWhileItIsEmptyOrAway) {
  for (const bool isOn : {true, false}) {
    Testbed::Router router;
    const Others others(router);
    // A fixed seed, so that both rounds have the same world.
    std::mt19937 random(1);
    others.switchesIs({});
    for (const Entry& entry : randomWorld(random)) entry.write(others);
    router.start();
    router.runFor(70);
    const Lines tunnels = Testbed::tunnels(router), bindings = Testbed::srBindings(router);
    ASSERT_FALSE(tunnels.empty() || bindings.empty());

    router.host.switchover();
    others.switchesIs({.igp = isOn});
    others.emptyTables();
    // LDP never completes, which keeps the restart open up to the limit. Everything must be there
    // at 299 s, and nothing at 299 + 61 = 360 s.
    others.refill(kLdp).begin();
    router.runFor(299);
    EXPECT_EQ(Testbed::tunnels(router), tunnels);
    EXPECT_EQ(Testbed::srBindings(router), bindings);
    router.runFor(61);
    EXPECT_EQ(Testbed::tunnels(router).size() + Testbed::srBindings(router).size(), 0u);
  }
}

// Right after a switchover: holds up the restart for longer than any sweep's delay. What the earlier run has left must
// stay until a minute after the restart is done.
void expectSweptAMinuteAfterTheRestart(Testbed::Router& router, const std::function<size_t()>& leftovers) {
  // The callback is asked again at each step. If there were nothing at the start, the later checks
  // would prove little.
  const size_t before = leftovers();
  ASSERT_GT(before, 0u);
  const Refill vpn(*router.lfibOf("bgpL3Vpn"));
  vpn.begin();
  router.runFor(100);
  vpn.complete();
  // Counted from the completion of the VPN table, which ends the restart: still there after 59 s,
  // gone after 61 s.
  router.runFor(59);
  EXPECT_EQ(leftovers(), before);
  router.runFor(2);
  EXPECT_EQ(leftovers(), 0u);
}

// No stage waits for the FIB on this router.
TEST(GracefulRestart, NoLabelLeavesTheHardwareWhileTheFibRefills) {
  for (const bool completes : {true, false}) {
    Testbed::Router router;
    const Testbed::RepairRing ospf(router, Mpls::Protocol::ospf);
    router.config->mplsRoutingIs(true);
    ospf.publish();
    router.start();
    router.runFor(70);
    ASSERT_EQ(router.transit->lfibRoutes(), 1u);

    router.host.switchover();
    const Refill routes(*ospf.fib.routes), adjacencies(ospf.fib.tableOf(ospf.overR2));
    routes.begin(), adjacencies.begin();
    // The IGP's route goes, so the label route is a leftover that nothing makes again.
    ospf.igp.tables->srRouteDelAll();
    router.runFor(290);
    // All stages are complete although both FIB tables are still open. The label route must
    // nevertheless stay, for the sweep waits for the FIB.
    EXPECT_EQ(Testbed::stages(router).size(), 3u);
    EXPECT_EQ(router.transit->lfibRoutes(), 1u);
    // If the tables complete at 290 s, the route is gone by 296 s. If not, it still stands at 296
    // s and goes with the time limit, before 306 s.
    if (completes) routes.complete(), adjacencies.complete();
    router.runFor(6);
    EXPECT_EQ(router.transit->lfibRoutes(), completes ? 0u : 1u);
    router.runFor(10);
    EXPECT_EQ(router.transit->lfibRoutes(), 0u);
  }
}

TEST(GracefulRestart, HoldsBackTheSweepOfTheDriversTable) {
  Testbed::Router router;
  const Testbed::Vrfs vrfs(router);
  Testbed::Hardware(router).capability->mplsDmaLabelToVlanMappingRequiredIs(true);
  router.config->mplsRoutingIs(true);
  vrfs.vlansAre("red", 2711, 2712);
  vrfs.cli->vrfLabelIs({4711, "red"});
  router.start();
  router.runFor(70);

  router.host.switchover();
  // The label is taken from the configuration while the agent is away, so the new run does not
  // know it and only a sweep can remove it.
  vrfs.cli->vrfLabelDel(4711);
  Others::empty(*router.decap);  // or the new run would hand the label over again
  Testbed::Driver driver;
  expectSweptAMinuteAfterTheRestart(router, [&] {
    driver.replay(router);
    return driver.labels.count(4711);
  });
}

TEST(GracefulRestart, HoldsBackTheSweepOfRequestsForRepairPaths) {
  Testbed::Router router;
  const Testbed::RepairRing ring(router);
  router.config->mplsRoutingIs(true);
  router.start();
  ring.publish();
  ring.labelStackSizeIs(6);
  ring.fastRerouteIs(true);
  ring.protect({ring.loopback(3)}, Testbed::RepairRing::Mode::link);
  router.runFor(70);

  router.host.switchover();
  // Without the IGP no one asks for the repair paths any more, so the requests of the earlier run
  // are leftovers.
  ring.igp.disable();
  expectSweptAMinuteAfterTheRestart(router, [&] { return Testbed::cspfRequests(router).size(); });
}

// So many in one turn that most of them wait for the peers' tables.
TEST(GracefulRestart, AFloodOfSegmentsIsBoundForEveryPeerBeforeTheInputIsReady) {
  constexpr uint8_t kPeers = 30;
  constexpr uint32_t kSegments = 150;
  AgentHost router;
  const Others others(router);
  others.switchesIs({.ldp = false, .proxy = false});
  for (uint8_t n = 2; n < 2 + kPeers; ++n) {
    others.igp.neighbourIs(nextHop(n), Igp::isis(n));
    others.igp.globalBlockIs(Igp::isis(n), {52000, 1000});
  }
  router.start();
  router.host.scheduler()->sliceIs(2);
  router.host.switchover();
  others.refill(kIgp).begin();
  router.runFor(1);

  // No turn runs between these writes and the completion, so the agent meets all 150 segments at
  // once.
  for (uint32_t n = 1; n <= kSegments; ++n)
    others.igp.prefixSegmentIs({Zonet::IpGenPrefix(text("10.9.0.", n, "/32"))}, {{n}, 0, Igp::isis(99)});
  others.refill(kIgp).complete();
  const auto producer = router.root().grState()->libProducerGrColl(Source::isisSrV4Prefix);
  while (!producer->inputReady()) ASSERT_TRUE(router.runNext());
  // Counted in the turn in which inputReady is set. Each of the 30 peers needs a binding for each
  // of the 150 segments, 4500 in all; fewer would mean that the flag came while segments were
  // still waiting.
  uint32_t bindings = 0;
  for (const auto& table :
       router.root().srContext()->srIgpCtx("isis")->plbt(Zonet::AddressFamily::ipv4)->bindingTable())
    bindings += table.bindings();
  EXPECT_EQ(bindings, kPeers * kSegments);
}

TEST(GracefulRestart, WaitsForIsisOnlyUnderItsToggle) {
  // Each case names the late writer, the toggle and the stages expected after 10 s. A late IGP
  // leaves only the first stage when the toggle is on and all three when it is off. Late FIB
  // routes hold up nothing here, as LDP is off and there is no stitching.
  const std::tuple<Writer, bool, size_t> cases[] = {{kIgp, true, 1}, {kIgp, false, 3}, {kFibRoutes, true, 3}};
  for (const auto& [late, waits, stages] : cases) {
    const Kiv::ToggleHeld toggle("SrGrSSOToggle", "Tunnel.json", waits);
    Testbed::Router router;
    const Others others(router);
    others.switchesIs({.ldp = false});
    router.start();
    router.host.switchover();
    others.refill(late).begin();
    router.runFor(10);
    EXPECT_EQ(Testbed::stages(router).size(), stages) << "late: " << late;
  }
}

}  // namespace
}  // namespace MplsAgent
