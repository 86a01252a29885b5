/*
 * These tests run the whole split, from a merged LFIB that they change to the four outputs that
 * they read back. Split builds the inputs and the event loop, and start() makes a manager, again
 * if need be, on outputs that keep their entries. expected() works out independently what the
 * outputs must hold, for comparison after random histories. The other tests advance time or single
 * turns of the loop by hand and check in between that no label is lost, that leftovers stay long
 * enough and that held entries go only when they may. Tree is the common start for the tests in
 * which a via set moves between decapsulation and transit.
 */
#include "MplsAgent/split/LfibSplitSmManager.h"

#include <map>
#include <set>

#include "platform/kiv/value/Text.h"
#include "testbed/LfibEntries.h"
#include "testbed/RandomLfib.h"
#include "testbed/Seeds.h"

namespace MplsAgent {
namespace {

using Mpls::LfibStatus;
using Mpls::LfibViaSet;
using Testbed::entriesOf;
using Testbed::entryOf;
using Testbed::Lines;
using enum LfibSplitType;

struct Split {
  // The manager takes the outputs from the status, so they must be there before start().
  Split() { status->lfibOutputIs(output); }
  void start() {
    // On a second call the new manager starts before the old one is released. The outputs stay, as
    // after a restart of the agent.
    manager = Kiv::machine<LfibSplitSmManager>(
        LfibSplitSmManager::Inputs{lfib, config, transitStatus, decapStatus, backlog}, status, scheduler);
  }

  const Ptr<LfibStatus> lfib = Lumo::make<LfibStatus>();
  const Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  const Ptr<Mpls::LfibHwStatus> transitStatus = Lumo::make<Mpls::LfibHwStatus>(),
                                decapStatus = Lumo::make<Mpls::LfibHwStatus>();
  const Ptr<LfibOutput> output =
      Lumo::make<LfibOutput>("output", LfibOutput::Lfibs{Lumo::make<LfibStatus>(), Lumo::make<LfibStatus>(),
                                                         Lumo::make<LfibStatus>(), Lumo::make<LfibStatus>()});
  const Ptr<Status> status = Lumo::make<Status>("status");
  const Ptr<Zok::TaskScheduler> loop = Lumo::make<Zok::TaskScheduler>();
  const Ptr<Zok::Backlog> backlog = Lumo::make<Zok::Backlog>(loop);
  // Work put on this scheduler counts as the agent's own and shows in the backlog; work put on
  // loop directly does not.
  const Ptr<Zok::TaskScheduler> scheduler = backlog->scheduler();
  Ptr<LfibSplitSmManager> manager;
};

// Null: the vias don't go together.
std::optional<LfibSplitType> splitOf(const LfibViaSet& viaSet) {
  // The whole set of types decides, not each type alone: {12} goes to decap but {1, 12} to
  // transit, and {3, 12} is not listed, so it has no split. A via set without vias goes to
  // transit.
  static const std::map<std::set<int>, LfibSplitType> splits = {
      {{}, transit},      {{1}, transit},     {{1, 3}, transit},
      {{1, 12}, transit}, {{9}, transit},     {{10}, transit},
      {{11}, transit},    {{3}, decap},       {{4}, decap},
      {{5}, decap},       {{7}, decap},       {{8}, decap},
      {{12}, decap},      {{2}, pseudowire},  {{13}, pseudowire},
      {{14}, pseudowire}, {{15}, pseudowire}, {{6}, evpnEthernetSegmentFilter}};
  std::set<int> types;
  // Backup vias are left out: they follow the via set but have no say in its split.
  for (const auto& via : viaSet.viaKey()) types.insert(static_cast<int>(via.viaType));
  const auto split = splits.find(types);
  return split == splits.end() ? std::nullopt : std::optional(split->second);
}

// What the outputs must hold, written down from the merged LFIB as it stands.
std::map<LfibSplitType, Lines> expected(const LfibStatus& lfib) {
  std::map<LfibSplitType, Lines> result;
  for (const auto& viaSet : lfib.viaSet()) {
    const auto split = splitOf(viaSet);
    // Without a split, neither the via set nor its routes go anywhere. Its vias may still be in an
    // output through another via set.
    if (!split) continue;
    // A via set with no via of either kind is not expected itself, but its routes are, in transit.
    if (viaSet.viaKeys() + viaSet.backupViaKeys()) result[*split].insert(entryOf(viaSet));
    for (const auto& vias : {viaSet.viaKey(), viaSet.backupViaKey()})
      for (const auto& key : vias)
        LfibStatus::viaTable(key.viaType, [&]<class Table>() {
          const auto via = Table::find(lfib, key);
          // A via set may name a via that the merged LFIB does not have, and then there is nothing
          // to copy.
          if (!via) return;
          result[*split].insert(entryOf(*via));
          // Only some via tables have a dot1q entry. Its lines go wherever the via goes, and the
          // set keeps one copy if several vias share it.
          if constexpr (requires { via->dot1qTagToVlanKey; })
            result[*split].merge(entriesOf(lfib, via->dot1qTagToVlanKey));
        });
    for (const auto& route : lfib.lfibRoute())
      if (route.viaSetKey == viaSet.key()) result[*split].insert(entryOf(route));
  }
  return result;
}

TEST(LfibSplit, TheOutputsHoldWhatTheMergedLfibHoldsWhateverHappened) {
  Testbed::forEachSeed(200, [](std::mt19937& random) {
    Split split;
    split.scheduler->sliceIs(1 + random() % 5);
    // Random entries in the outputs stand for what an earlier run has left.
    for (const auto lfibSplit : lfibSplitTypes)
      for (int left = 0; left < 10; ++left) Testbed::changeLfib(*split.output->lfib(lfibSplit), random);
    split.start();
    for (int step = 0; step < 300; ++step) {
      Testbed::changeLfib(*split.lfib, random);
      // The loop runs in only a third of the steps, so changes pile up in the queues and overtake
      // each other.
      if (random() % 3 == 0) split.scheduler->runNext();
      if (random() % 30 == 0) split.config->mplsRoutingIs(random() % 2);
      if (random() % 50 == 0) split.scheduler->runFor(2);
      if (random() % 100 == 0) split.start();
    }
    split.config->mplsRoutingIs(true);
    // Five seconds let the cleanup begin, without which leftovers would still be in the outputs.
    split.scheduler->runFor(5);
    auto wanted = expected(*split.lfib);
    for (const auto lfibSplit : lfibSplitTypes)
      EXPECT_EQ(entriesOf(*split.output->lfib(lfibSplit)), wanted[lfibSplit]) << lfibSplit;
    // The merged LFIB keeps its entries; it is the switch alone that must empty the outputs.
    split.config->mplsRoutingIs(false);
    split.scheduler->runUntilIdle();
    for (const auto lfibSplit : lfibSplitTypes) EXPECT_EQ(entriesOf(*split.output->lfib(lfibSplit)), Lines{});
  });
}

// The hardware forwards by what an earlier run of the agent has left, so that stays while the label sources start.
TEST(LfibSplit, WhatIsLeftOverStaysForFiveSecondsUnlessTheDeviceDoesNotRoute) {
  for (const bool switchedOff : {false, true}) {
    Split split;
    split.config->mplsRoutingIs(true);
    // Label 1 will come again from a label source, label 2 will not. The metric of 9 shows whether
    // label 1 has been written anew.
    for (uint32_t label : {1, 2}) split.output->lfib(transit)->lfibRouteIs({.routeKey = {label}, .metric = 9});
    split.start();
    const Mpls::LfibViaSetKey key{.id = 1, .source = Mpls::LFib::Source::ldp};
    split.lfib->lfibRouteIs({.routeKey = {1}, .viaSetKey = key});
    // The via set has no vias, so it belongs to transit and label 1 stays in the same output.
    split.lfib->viaSetIs(LfibViaSet(key));
    split.scheduler->runFor(4.9);
    // New contents are written at once; only removal waits, so label 2 is still there.
    EXPECT_EQ(split.output->lfib(transit)->lfibRoute({1}), split.lfib->lfibRoute({1}));
    EXPECT_EQ(split.output->lfib(transit)->lfibRoutes(), 2u);
    // Without routing the entries need not wait for the cleanup. Otherwise the last 0.1 makes up
    // the five seconds.
    if (switchedOff)
      split.config->mplsRoutingIs(false);
    else
      split.scheduler->runFor(0.1);
    split.scheduler->runUntilIdle();
    EXPECT_EQ(split.output->lfib(transit)->lfibRoutes(), switchedOff ? 0u : 1u);
  }
}

TEST(LfibSplit, CleanupWaitsForTheAgentsOwnWorkOnlyAndNotForEver) {
  for (const bool own : {false, true}) {
    Split split;
    split.config->mplsRoutingIs(true);
    split.output->lfib(transit)->lfibRouteIs({.routeKey = {1}});
    split.start();
    // The task queues itself again each time it runs, so its scheduler is never idle.
    Zok::WorkTask busy(nullptr, own ? split.scheduler : split.loop, "busy", [&] { busy.scheduleTask(); });
    busy.scheduleTask();
    // The limit of 100 ends the loop should the label never go.
    while (split.output->lfib(transit)->lfibRoutes() && split.loop->currentTime() < 100) {
      split.loop->currentTimeIs(split.loop->currentTime() + 1);
      // The busy task takes turns too, so each second gets many of them to let the other work
      // through.
      for (int turn = 0; turn < 50; ++turn) split.loop->runNext();
    }
    // Foreign work does not delay the cleanup beyond 5 seconds. The agent's own work does, but no
    // longer than 60.
    EXPECT_EQ(split.loop->currentTime(), own ? 60 : 5);
  }
}

// The limit of the wait may end while labels that an earlier run has left in another output still wait for the new one.
TEST(LfibSplit, TheCleanupTakesNoLabelOutOfItsLastOutput) {
  constexpr uint32_t kLabels = 500;
  Split split;
  const LfibStatus &from = *split.output->lfib(decap), &to = *split.output->lfib(transit);
  split.config->mplsRoutingIs(true);
  for (uint32_t label = 1; label <= kLabels; ++label) split.output->lfib(decap)->lfibRouteIs({.routeKey = {label}});
  split.start();
  split.scheduler->sliceIs(10);
  Zok::WorkTask busy(nullptr, split.scheduler, "busy", [&] { busy.scheduleTask(); });
  busy.scheduleTask();
  // This is just before the limit of 60 seconds, so the cleanup is still waiting for the busy
  // task.
  split.scheduler->currentTimeIs(59.9);
  for (int turn = 0; turn < 300; ++turn) split.scheduler->runNext();
  const Mpls::LfibViaSetKey key{.id = 1, .source = Mpls::LFib::Source::ldp};
  // The highest label comes first, so label 1 is queued last. A cleanup that went up from label 1
  // would meet it in decap long before transit has it.
  for (uint32_t label = kLabels; label > 0; --label) split.lfib->lfibRouteIs({.routeKey = {label}, .viaSetKey = key});
  split.lfib->viaSetIs(LfibViaSet(key));
  // The limit is passed while the queue is full: at 10 a slice, 500 labels take at least 50 turns.
  split.scheduler->currentTimeIs(60.1);
  // The busy task rules out runUntilIdle(), so the number of turns is fixed.
  for (int turn = 0; turn < 2000; ++turn) {
    split.scheduler->runNext();
    for (uint32_t label = 1; label <= kLabels; ++label)
      ASSERT_TRUE(from.lfibRouteHas({label}) || to.lfibRouteHas({label})) << label;
  }
  EXPECT_EQ(from.lfibRoutes(), 0u);
}

// An mLDP tree with so many labels, whose packets end here, go on to another router, or both.
struct Tree : Split {
  static constexpr auto kSource = Mpls::LFib::Source::mldp;

  Tree(Mpls::LfibViaSetType type, uint32_t labels) : key{1, kSource, type} {
    config->mplsRoutingIs(true);
    start();
    lfib->multicastIpLookupViaIs({.viaKey = here});
    lfib->mplsViaIs({.viaKey = branch});
    // With here as its only via, the tree begins in decap.
    viasAre({here});
    for (uint32_t label = 1; label <= labels; ++label) lfib->lfibRouteIs({.routeKey = {label}, .viaSetKey = key});
    // The cleanup is over after this, so what later stays in an old output stays because it is
    // held or still queued.
    scheduler->runFor(5);
  }
  void viasAre(std::initializer_list<Mpls::LfibViaKey> vias, std::initializer_list<Mpls::LfibViaKey> backups = {}) {
    LfibViaSet viaSet(key);
    // The via set is built from nothing, so viaKeys() is the next free position, and the vias it
    // had before are replaced.
    for (const auto& via : vias) viaSet.viaKeyIs(viaSet.viaKeys(), via);
    for (const auto& via : backups) viaSet.backupViaKeyIs(viaSet.backupViaKeys(), via);
    lfib->viaSetIs(viaSet);
  }
  size_t entries(LfibSplitType split) {
    // The queues must be through before counting. The count takes in routes, via sets, vias and
    // dot1q entries alike.
    scheduler->runUntilIdle();
    return entriesOf(*output->lfib(split)).size();
  }

  const Mpls::LfibViaSetKey key;
  const Mpls::LfibViaKey here{kSource, Mpls::LfibViaType::multicastIpLookup, 1},
      branch{kSource, Mpls::LfibViaType::mpls, 2};
};

TEST(LfibSplit, NoLabelOfALargeViaSetIsInNoOutputWhileItMoves) {
  for (const auto type : {Mpls::LfibViaSetType::unicast, Mpls::LfibViaSetType::multicast}) {
    // 1500 labels are more than kAtOnce, so the routes follow their via set in slices.
    Tree tree(type, 1500);
    const LfibStatus &from = *tree.output->lfib(decap), &to = *tree.output->lfib(transit);
    tree.scheduler->sliceIs(99);
    tree.viasAre({tree.branch});
    while (tree.scheduler->runNext()) {
      for (uint32_t label = 1; label <= 1500; ++label)
        ASSERT_TRUE(from.lfibRouteHas({label}) || to.lfibRouteHas({label}));
      // As long as one route is left in decap, the via set and the via that it leads to must be
      // there too.
      ASSERT_TRUE(!from.lfibRoutes() || (from.viaSetHas(tree.key) && from.multicastIpLookupViaHas(tree.here)));
    }
    // 1500 routes, the via set and the branch make 1502.
    EXPECT_EQ(tree.entries(transit), 1502u);
    // The transit hardware has reported nothing, so the multicast routes and all they lead to are
    // held in decap. Unicast routes don't wait for it.
    EXPECT_EQ(tree.entries(decap), type == Mpls::LfibViaSetType::unicast ? 0u : 1502u);
  }
}

// The labels already wait to be written to their old output when their via set moves. There they must not lose their
// routes before the new output has them.
TEST(LfibSplit, NoLabelIsInNoOutputWhenItsViaSetMovesBehindOtherChanges) {
  // 100 labels move within the notice, 1500 by a walk; both ways must keep the order.
  for (const uint32_t labels : {100u, 1500u}) {
    Tree tree(Mpls::LfibViaSetType::unicast, labels);
    tree.scheduler->sliceIs(10);
    // The new metric queues each label for decap, and at 10 a slice most still wait when the via
    // set moves.
    for (uint32_t label = 1; label <= labels; ++label)
      tree.lfib->lfibRouteIs({.routeKey = {label}, .viaSetKey = tree.key, .metric = 9});
    tree.viasAre({tree.branch});
    while (tree.scheduler->runNext())
      for (uint32_t label = 1; label <= labels; ++label)
        ASSERT_TRUE(tree.output->lfib(decap)->lfibRouteHas({label}) ||
                    tree.output->lfib(transit)->lfibRouteHas({label}))
            << label << " of " << labels;
    EXPECT_EQ(tree.entries(transit), labels + 2);
    EXPECT_EQ(tree.entries(decap), 0u);
  }
}

TEST(LfibSplit, ALargeViaSetThatFlapsPilesUpNoWorkAndStaysWithItsRoutes) {
  Tree tree(Mpls::LfibViaSetType::unicast, 1500);
  tree.scheduler->sliceIs(100);
  const auto turn = [&] {
    const bool ran = tree.scheduler->runNext();
    const LfibStatus& old = *tree.output->lfib(decap);
    EXPECT_TRUE(!old.lfibRoutes() || old.viaSetHas(tree.key));
    return ran;
  };
  // 201 is odd, so the last flap leaves the via set with branch, in transit.
  for (int flap = 1; flap <= 201; ++flap) {
    tree.viasAre({flap % 2 ? tree.branch : tree.here});
    turn();
  }
  int turns = 0;
  while (turn()) ++turns;
  // One pass over 1500 routes takes 15 slices of 100. A walk for each of the 201 flaps would come
  // to some 3000 turns, so changes must share the walk that waits.
  EXPECT_LT(turns, 150);
  EXPECT_EQ(tree.entries(transit), 1502u);
  EXPECT_EQ(tree.entries(decap), 0u);
}

TEST(LfibSplit, AMulticastRouteStaysWhereItWasUntilItIsProgrammedWhereItGoes) {
  Tree tree(Mpls::LfibViaSetType::multicast, 1);
  const auto& decapVias = tree.status->lfibRouteKeyMcastViaSetKeyDecapViaKeyMap();
  // This record says which via of the tree ends here for label 1, and so whose report the hold has
  // to wait for.
  decapVias->linkIs({1}, {tree.key, tree.here});
  const Mpls::LfibViaKey backup{Tree::kSource, Mpls::LfibViaType::mpls, 4};
  tree.lfib->mplsViaIs({.viaKey = backup});
  tree.viasAre({tree.here, tree.branch}, {backup});
  tree.transitStatus->unprogrammedRouteIs({{1}});
  // The route, the via set, here, branch and backup make 5.
  EXPECT_EQ(tree.entries(transit), 5u);
  // The route is reported, but not yet the via that ends here, so the route, the via set and here
  // stay.
  EXPECT_EQ(tree.entries(decap), 3u);  // nothing is said of the via
  tree.transitStatus->mcastViaIs({{tree.key, tree.here}, true});
  EXPECT_EQ(tree.entries(decap), 0u);

  tree.viasAre({tree.here});
  // Branch leaves the merged LFIB while its copy in transit is held.
  tree.lfib->mplsViaDel(tree.branch);
  // The deleted branch is still counted: a held route leads to it through the copy of the via set
  // in transit.
  EXPECT_EQ(tree.entries(transit), 5u);

  // Decapsulation never reports a route into VLANs, so there is nothing to wait for.
  const Mpls::LfibViaKey vlans{Tree::kSource, Mpls::LfibViaType::evpnVlanAware, 3};
  tree.lfib->dot1qTagToVlanCollIs({77})->dot1qTagToVlanIdIs(41, 941);
  tree.lfib->evpnVlanAwareViaIs({.viaKey = vlans, .dot1qTagToVlanKey = {77}});
  tree.viasAre({vlans});
  // With no via recorded for label 1, the hold in transit can end without a report from
  // decapsulation.
  decapVias->keyDel({1});
  EXPECT_EQ(tree.entries(transit), 0u);
  // The route, the via set, the via into VLANs and its dot1q entry make 4.
  EXPECT_EQ(tree.entries(decap), 4u);

  // Without a via that ends here, the route's own report ends the hold.
  tree.transitStatus->unprogrammedRouteDel({1});
  // The route moves to transit again, whose earlier report was withdrawn above, so a new one must
  // come first.
  tree.viasAre({tree.branch});
  tree.lfib->dot1qTagToVlanCollDel({77});
  // The dot1q entry is gone from the merged LFIB, yet its copy stays: the hold reaches it from the
  // route by way of the via set and the via.
  EXPECT_EQ(tree.entries(decap), 4u);
  tree.transitStatus->unprogrammedRouteIs({{1}});
  // The one report frees the whole chain, down to the dot1q entry.
  EXPECT_EQ(tree.entries(decap), 0u);
}

}  // namespace
}  // namespace MplsAgent
