/*
 * Puts via sets into an LFIB and checks which split the machine gives them. A change of one via
 * set must show in the output at once, while switching routing on or off with a filled LFIB shows
 * only after the scheduler has run.
 */
#include "MplsAgent/split/ViaSetKeyLfibSplitSm.h"

#include <gtest/gtest.h>

#include "platform/trace/TextCapture.h"

namespace MplsAgent {
namespace {

using enum LfibSplitType;

struct ViaSetKeyLfibSplitSmTest : testing::Test {
  LfibSplitType splitOf(uint32_t id) const {
    // Takes the first split that has the via set, so unknownLfib means that it is in none of
    // lfibSplitTypes.
    for (LfibSplitType split : lfibSplitTypes)
      if (splits->keyHas({key(id), split})) return split;
    return unknownLfib;
  }
  static Mpls::LfibViaSetKey key(uint32_t id) { return {.id = id, .source = Mpls::LFib::Source::ldp}; }
  void viaSetIs(uint32_t id, const std::vector<int>& viaTypes) {
    Mpls::LfibViaSet viaSet(key(id));
    for (int type : viaTypes)
      viaSet.viaKeyIs(viaSet.viaKeys(), {Mpls::LFib::Source::ldp, static_cast<Mpls::LfibViaType>(type), id});
    lfib->viaSetIs(viaSet);
  }

  const Ptr<Mpls::LfibStatus> lfib = Lumo::make<Mpls::LfibStatus>();
  const Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  const Ptr<LfibViaSetKeyLfibSplitInfoColl> splits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  // Comes last because its initializer reads the four members above.
  Ptr<ViaSetKeyLfibSplitSm> machine = Kiv::machine<ViaSetKeyLfibSplitSm>(lfib, config, splits, scheduler);
};

TEST_F(ViaSetKeyLfibSplitSmTest, TheKindsOfViasDecide) {
  config->mplsRoutingIs(true);
  // The whole mix counts: 12 alone gives decap, but 12 with two vias of type 1 gives transit.
  const std::pair<std::vector<int>, LfibSplitType> cases[] = {
      {{}, transit},         {{1}, transit},     {{1, 3}, transit},
      {{9}, transit},        {{10}, transit},    {{11}, transit},
      {{12, 1, 1}, transit}, {{3, 3}, decap},    {{4}, decap},
      {{5}, decap},          {{7}, decap},       {{8}, decap},
      {{12}, decap},         {{2}, pseudowire},  {{13}, pseudowire},
      {{14}, pseudowire},    {{15}, pseudowire}, {{6}, evpnEthernetSegmentFilter},
  };
  uint32_t id = 0;
  for (const auto& [types, split] : cases) {
    viaSetIs(++id, types);
    EXPECT_EQ(splitOf(id), split) << id;
  }
}

TEST_F(ViaSetKeyLfibSplitSmTest, AStrangeMixIsReportedAndLeftOut) {
  config->mplsRoutingIs(true);
  viaSetIs(1, {1});
  Trace::TextCapture traces("ViaSetKeyLfibSplitSm=1");
  // Types 1 and 10 set the bits 2 + 1024 = 1026, which is 402 in hexadecimal. The via set was in
  // transit before, so the empty output shows that it was taken out.
  viaSetIs(1, {1, 10});
  EXPECT_EQ(traces.take(), "splitOf: Unhandled via type combination 402\n");
  EXPECT_EQ(splits->keys(), 0u);
}

TEST_F(ViaSetKeyLfibSplitSmTest, NothingIsInASplitWhileTheDeviceDoesNotRoute) {
  scheduler->sliceIs(2);
  for (uint32_t id = 1; id <= 5; ++id) viaSetIs(id, {1});
  scheduler->runUntilIdle();
  EXPECT_EQ(splits->keys(), 0u);
  config->mplsRoutingIs(true);
  scheduler->runUntilIdle();
  EXPECT_EQ(splits->keys(), 5u);
  // The scheduler doesn't run before the next check: a deletion must not wait for a walk.
  lfib->viaSetDel(key(1));
  EXPECT_EQ(splits->keys(), 4u);
  config->mplsRoutingIs(false);
  scheduler->runUntilIdle();
  EXPECT_EQ(splits->keys(), 0u);
}

}  // namespace
}  // namespace MplsAgent
