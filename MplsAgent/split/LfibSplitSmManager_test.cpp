#include "MplsAgent/split/LfibSplitSmManager.h"

#include <map>
#include <set>
#include <sstream>

#include "platform/kiv/value/Text.h"
#include "testbed/RandomLfib.h"
#include "testbed/Seeds.h"

namespace MplsAgent {
namespace {

using Mpls::LfibStatus;
using Mpls::LfibViaSet;
using enum LfibSplitType;

struct Split {
  Ptr<LfibStatus> lfib = Lumo::make<LfibStatus>();
  Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  LfibOutput output{Lumo::make<LfibStatus>(), Lumo::make<LfibStatus>(), Lumo::make<LfibStatus>(),
                    Lumo::make<LfibStatus>()};
  Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<LfibSplitSmManager> manager;

  void start() { manager = Kiv::machine<LfibSplitSmManager>(lfib, config, output, Lumo::make<Status>(""), scheduler); }
};

std::string text(const auto& value) {
  std::ostringstream out;
  out << value;
  return out.str();
}
std::string text(const LfibViaSet& viaSet) {
  std::string result = text(viaSet.key());
  for (const auto& via : viaSet.viaKey()) result += ", " + text(via);
  for (const auto& via : viaSet.backupViaKey()) result += ", backup " + text(via);
  return result;
}

using Content = std::set<std::string>;

Content contentOf(const LfibStatus& lfib) {
  Content result;
  for (const auto& route : lfib.lfibRoute()) result.insert(text(route));
  for (const auto& viaSet : lfib.viaSet()) result.insert(text(viaSet));
  LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(lfib)) result.insert(text(via));
  });
  return result;
}

// Null: the vias don't go together.
std::optional<LfibSplitType> splitOf(const LfibViaSet& viaSet) {
  static const std::map<std::set<int>, LfibSplitType> splits = {
      {{}, transit},      {{1}, transit},     {{1, 3}, transit},
      {{1, 12}, transit}, {{9}, transit},     {{10}, transit},
      {{11}, transit},    {{3}, decap},       {{4}, decap},
      {{5}, decap},       {{7}, decap},       {{8}, decap},
      {{12}, decap},      {{2}, pseudowire},  {{13}, pseudowire},
      {{14}, pseudowire}, {{15}, pseudowire}, {{6}, evpnEthernetSegmentFilter}};
  std::set<int> types;
  for (const auto& via : viaSet.viaKey()) types.insert(static_cast<int>(via.viaType));
  const auto split = splits.find(types);
  return split == splits.end() ? std::nullopt : std::optional(split->second);
}

// What the outputs must hold, written down from the merged LFIB as it stands.
std::map<LfibSplitType, Content> expected(const LfibStatus& lfib) {
  std::map<LfibSplitType, Content> result;
  for (const auto& viaSet : lfib.viaSet()) {
    const auto split = splitOf(viaSet);
    if (!split) continue;
    if (viaSet.viaKeys() + viaSet.backupViaKeys()) result[*split].insert(text(viaSet));
    for (const auto& vias : {viaSet.viaKey(), viaSet.backupViaKey()})
      for (const auto& key : vias)
        LfibStatus::viaTable(key.viaType, [&]<class Table>() {
          if (const auto via = Table::find(lfib, key)) result[*split].insert(text(*via));
        });
    for (const auto& route : lfib.lfibRoute())
      if (route.viaSetKey == viaSet.key()) result[*split].insert(text(route));
  }
  return result;
}

TEST(LfibSplit, TheOutputsHoldWhatTheMergedLfibHoldsWhateverHappened) {
  Testbed::forEachSeed(200, [](std::mt19937& random) {
    Split split;
    split.scheduler->sliceIs(1 + random() % 5);
    for (const auto lfibSplit : lfibSplitTypes)
      for (int left = 0; left < 10; ++left) Testbed::changeLfib(*split.output.lfib(lfibSplit), random);
    split.start();
    for (int step = 0; step < 300; ++step) {
      Testbed::changeLfib(*split.lfib, random);
      if (random() % 3 == 0) split.scheduler->runNext();
      if (random() % 30 == 0) split.config->mplsRoutingIs(random() % 2);
      if (random() % 50 == 0) split.scheduler->runFor(2);
      if (random() % 100 == 0) split.start();
    }
    split.config->mplsRoutingIs(true);
    split.scheduler->runFor(5);
    auto wanted = expected(*split.lfib);
    for (const auto lfibSplit : lfibSplitTypes)
      EXPECT_EQ(contentOf(*split.output.lfib(lfibSplit)), wanted[lfibSplit]) << lfibSplit;
    split.config->mplsRoutingIs(false);
    split.scheduler->runUntilIdle();
    for (const auto lfibSplit : lfibSplitTypes) EXPECT_EQ(contentOf(*split.output.lfib(lfibSplit)), Content{});
  });
}

// The hardware forwards by what an earlier run of the agent has left, so that stays while the label sources start.
TEST(LfibSplit, WhatIsLeftOverStaysForFiveSecondsUnlessTheDeviceDoesNotRoute) {
  for (const bool switchedOff : {false, true}) {
    Split split;
    split.config->mplsRoutingIs(true);
    for (uint32_t label : {1, 2}) split.output.transitLfib->lfibRouteIs({.routeKey = {label}, .metric = 9});
    split.start();
    const Mpls::LfibViaSetKey key{.id = 1, .source = Mpls::LFib::Source::ldp};
    split.lfib->lfibRouteIs({.routeKey = {1}, .viaSetKey = key});
    split.lfib->viaSetIs(LfibViaSet(key));
    split.scheduler->runFor(4.9);
    EXPECT_EQ(split.output.transitLfib->lfibRoute({1}), split.lfib->lfibRoute({1}));
    EXPECT_EQ(split.output.transitLfib->lfibRoutes(), 2u);
    if (switchedOff)
      split.config->mplsRoutingIs(false);
    else
      split.scheduler->runFor(0.1);
    split.scheduler->runUntilIdle();
    EXPECT_EQ(split.output.transitLfib->lfibRoutes(), switchedOff ? 0u : 1u);
  }
}

}  // namespace
}  // namespace MplsAgent
