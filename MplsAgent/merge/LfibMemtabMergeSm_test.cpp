/*
 * Drives LfibMemtabMergeSm through changes to the LFIBs of several label sources and checks the
 * merged LFIB. Single changes are merged at once, but whatever a coming or going source brings
 * about needs the scheduler to run, so the tests either run it until idle or step it turn by turn
 * to look at the states between. The last test makes random changes and compares the result with a
 * simple model, expected().
 */
#include "MplsAgent/merge/LfibMemtabMergeSm.h"

#include <gmock/gmock.h>

#include <set>

#include "platform/kiv/value/Text.h"
#include "platform/trace/TextCapture.h"
#include "testbed/LfibEntries.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace MplsAgent {
namespace {

using Kiv::Ptr;
using Mpls::LfibStatus;
using Mpls::LfibViaKey;
using Mpls::LfibViaType;
using Mpls::RouteKey;
using Mpls::TtlMode;
using Mpls::LFib::Source;
using Testbed::entriesOf;
using Testbed::entryOf;
using Zonet::MplsLabelAction;

constexpr Source kSources[] = {Source::staticMpls, Source::rsvp, Source::ldp, Source::debug};

struct LfibMergeTest : testing::Test {
  const Ptr<LfibMemtabInput> input = Lumo::make<LfibMemtabInput>("lfibMemtabInput");
  const Ptr<LfibStatus> merged = Lumo::make<LfibStatus>();
  const Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<LfibMemtabMergeSm> machine;

  void start() { machine = Kiv::machine<LfibMemtabMergeSm>(input, merged, config, scheduler); }
  // Puts a new, empty LFIB in place of any that the source had. With a machine running, this
  // counts as the source going and coming back.
  Ptr<LfibStatus> source(Source source) {
    auto lfib = Lumo::make<LfibStatus>();
    input->lfibIs(source, lfib);
    return lfib;
  }
  Source sourceOf(uint32_t label) const { return merged->lfibRoute(RouteKey::fromLabel(label)).source; }
};

// Names no via set. The machine then finds none to copy first and merges the route as it is.
Mpls::LfibRoute route(uint32_t label, Source source, Mpls::RouteMetric metric = 1) {
  return {.routeKey = RouteKey::fromLabel(label), .source = source, .metric = metric};
}

// A corrupt entry is passed over by every walk of its LFIB, but what has come from it must go.
TEST_F(LfibMergeTest, NothingStaysOfASourceThatHasGone) {
  const auto rsvp = source(Source::rsvp), ldp = source(Source::ldp);
  rsvp->lfibRouteIs(route(100, Source::rsvp));
  rsvp->viaSetIs(Mpls::LfibViaSet(Mpls::LfibViaSetKey{.id = 1, .source = Source::rsvp}));
  ldp->lfibRouteIs(route(100, Source::ldp));
  start();
  scheduler->runUntilIdle();
  EXPECT_EQ(sourceOf(100), Source::rsvp);
  // The source's own LFIB can no longer tell what came from it. The route and via set are found
  // only because the withdrawal walks the merged LFIB and goes by the source named there.
  rsvp->lfibRouteControl().corruptIs(RouteKey::fromLabel(100));
  rsvp->viaSetControl().corruptIs({.id = 1, .source = Source::rsvp});
  input->lfibDel(Source::rsvp);
  scheduler->runUntilIdle();
  EXPECT_EQ(sourceOf(100), Source::ldp);
  EXPECT_EQ(merged->viaSets(), 0u);
}

// Each switch-off has to look through the whole merged LFIB, but one look serves for all that come before it begins. In
// between, no label may lose its way to a source that is still there.
TEST_F(LfibMergeTest, FlapsOfOneSourceCostOneWalk) {
  constexpr uint32_t kRoutes = 1000;
  const auto ldp = source(Source::ldp), rsvp = source(Source::rsvp);
  // Each source has a via set of its own, so a route that has moved to ldp while its via set is
  // missing shows up in the check below.
  const Mpls::LfibViaSetKey ldpViaSet{.id = 1, .source = Source::ldp}, rsvpViaSet{.id = 1, .source = Source::rsvp};
  ldp->viaSetIs(Mpls::LfibViaSet(ldpViaSet));
  rsvp->viaSetIs(Mpls::LfibViaSet(rsvpViaSet));
  for (uint32_t i = 0; i < kRoutes; ++i) {
    Mpls::LfibRoute each = route(100 + i, Source::ldp);
    each.viaSetKey = ldpViaSet;
    ldp->lfibRouteIs(each);
  }
  Mpls::LfibRoute preferred = route(100, Source::rsvp);
  preferred.viaSetKey = rsvpViaSet;
  rsvp->lfibRouteIs(preferred);
  start();
  scheduler->runUntilIdle();
  EXPECT_EQ(sourceOf(100), Source::rsvp);

  // With the smallest slice the check gets to see as many of the states between as possible.
  scheduler->sliceIs(1);
  uint32_t turns = 0;
  // Runs at most this many turns and checks label 100 after each. The count goes on over all
  // calls, for the limit at the end.
  const auto runAndCheck = [&](uint32_t most) {
    for (uint32_t i = 0; i < most && scheduler->runNext(); ++i, ++turns)
      ASSERT_TRUE(merged->viaSetHas(merged->lfibRoute(RouteKey::fromLabel(100)).viaSetKey));
  };
  // Flaps 0, 10, 20 and so on let up to 50 turns pass while rsvp is away, so that some walks begin
  // and are overtaken by its return. The other flaps follow each other without a turn between.
  for (int flap = 0; flap < 100; ++flap) {
    input->lfibDel(Source::rsvp);
    if (flap % 10 == 0) runAndCheck(50);
    input->lfibIs(Source::rsvp, rsvp);
  }
  input->lfibDel(Source::rsvp);
  runAndCheck(UINT32_MAX);
  // Looking through 1000 routes for each of the 101 removals would mean 101000 visits. The limit
  // of 4000 turns holds only if removals share their walks.
  EXPECT_LT(turns, 4 * kRoutes);
  EXPECT_EQ(sourceOf(100), Source::ldp);
  EXPECT_EQ(merged->viaSets(), 1u);
}

TEST_F(LfibMergeTest, TagsGoWithTheirSourceWhateverBecomesOfItsLfib) {
  const auto evpn = source(Source::bgpL2Evpn);
  evpn->dot1qTagToVlanCollIs({1})->dot1qTagToVlanIdIs(10, 100);
  evpn->dot1qTagToVlanCollIs({2})->dot1qTagToVlanIdIs(20, 200);
  start();
  scheduler->runUntilIdle();
  EXPECT_EQ(merged->dot1qTagToVlanColls(), 2u);

  // No turn runs until the source is back, so the merged LFIB still has both entries as they were,
  // tag 20 included, while the source's LFIB changes.
  input->lfibDel(Source::bgpL2Evpn);
  evpn->dot1qTagToVlanCollDel({1});
  evpn->dot1qTagToVlanColl({2})->dot1qTagToVlanIdDel(20);
  evpn->dot1qTagToVlanColl({2})->dot1qTagToVlanIdIs(21, 201);
  input->lfibIs(Source::bgpL2Evpn, evpn);
  scheduler->runUntilIdle();
  // Copying an entry only adds tags. Tag 20 goes because the withdrawal deletes entry 2 before it
  // copies it anew with tag 21, and entry 1 is not copied again.
  ASSERT_EQ(merged->dot1qTagToVlanColls(), 1u);
  EXPECT_EQ(merged->dot1qTagToVlanColl({2})->dot1qTagToVlanIds(), 1u);
  EXPECT_EQ(merged->dot1qTagToVlanColl({2})->dot1qTagToVlanId(21), 201);

  input->lfibDel(Source::bgpL2Evpn);
  scheduler->runUntilIdle();
  EXPECT_EQ(merged->dot1qTagToVlanColls(), 0u);
}

TEST_F(LfibMergeTest, SaysWhyALabelHasItsSource) {
  const auto rsvp = source(Source::rsvp), ldp = source(Source::ldp);
  start();
  Trace::TextCapture traces("LfibMemtabMergeSm=9");
  // The reason compares the source that has changed with the one that held the label before,
  // whereas the number at the end is the new holder. No turn is needed, for the route is merged
  // within the notice.
  const auto because = [&](const char* reason) { EXPECT_THAT(traces.take(), testing::HasSubstr(reason)); };
  ldp->lfibRouteIs(route(100, Source::ldp));
  because("Active source is unknown, recalculate; active source: 11");
  rsvp->lfibRouteIs(route(100, Source::rsvp));
  because("Active source is lower priority than new source; active source: 8");
  // Only the metric differs, so this is a change to a route that rsvp already holds.
  rsvp->lfibRouteIs(route(100, Source::rsvp, 2));
  because("Active source is the current source");
  ldp->lfibRouteDel({100});
  because("Active Source is higher priority than new source");
  rsvp->lfibRouteDel({100});
  because("Active source is being removed, recalculate, not found; active source: 0");
}

TEST_F(LfibMergeTest, ViasThatTakeTheLabelOffFollowTheConfiguredModes) {
  struct Case {
    Source source;
    MplsLabelAction action;
    Mpls::LabelPopMode mode;
    Mpls::LabelPopMode merged;
    bool flag;
  };
  // The TTL mode comes first, then the DSCP mode. These are the modes that the via brings along,
  // and a configured mode of none must leave them as they are.
  const Mpls::LabelPopMode own{TtlMode::pipe, TtlMode::pipe};
  const Mpls::LabelPopMode uniformPipe{TtlMode::uniform, TtlMode::pipe};
  const Mpls::LabelPopMode pipeUniform{TtlMode::pipe, TtlMode::uniform};
  // The via's own flag is tried both ways to tell a flag that is kept from one that is set. From
  // true, the pipe mode must clear it, and from false, uniform must set it; the static and swap
  // cases keep either.
  for (const bool before : {false, true})
    for (const Case& c :
         {Case{Source::ldp, MplsLabelAction::pop, uniformPipe, uniformPipe, true},
          Case{Source::ldp, MplsLabelAction::pop, pipeUniform, pipeUniform, false},
          Case{Source::ldp, MplsLabelAction::pop, {}, own, before},
          Case{Source::ldp, MplsLabelAction::pop, {TtlMode::uniform}, {TtlMode::uniform, own.dscpMode}, true},
          Case{Source::ldp, MplsLabelAction::swap, uniformPipe, own, before},
          Case{Source::staticMpls, MplsLabelAction::pop, uniformPipe, uniformPipe, before}}) {
      const LfibViaKey key{c.source, LfibViaType::mpls, 1};
      const Mpls::LfibMplsVia via{
          .viaKey = key, .labelAction = c.action, .ttlMode = own.ttlMode, .ttlFlag = before, .dscpMode = own.dscpMode};
      const auto lfib = source(c.source);
      lfib->mplsViaIs(via);
      start();
      scheduler->runUntilIdle();
      EXPECT_EQ(merged->mplsVia(key), via);
      config->labelPhpModeIs(c.mode);
      scheduler->runUntilIdle();
      const Mpls::LfibMplsVia now = merged->mplsVia(key);
      EXPECT_EQ((Mpls::LabelPopMode{now.ttlMode, now.dscpMode}), c.merged);
      EXPECT_EQ(now.ttlFlag, c.flag);
      // The modes are applied to a copy, so the source's via keeps its own and can be merged again
      // under another mode.
      EXPECT_EQ(lfib->mplsVia(key), via);
      // The machine goes first, so that it doesn't react to the clean-up for the next case.
      machine = nullptr;
      merged->mplsViaDelAll();
      config->labelPhpModeIs({});
    }
}

// The walk for the new mode may come to the vias of a source that has gone before its labels have moved to another.
TEST_F(LfibMergeTest, ALabelThatMovesToAnotherSourceHasItsViaWhileTheModesChange) {
  constexpr uint32_t kRoutes = 10;
  // The walk for the mode is queued before the removal in one round and after it in the other.
  for (const bool modeFirst : {false, true}) {
    for (const Source s : {Source::rsvp, Source::ldp}) {
      const auto lfib = source(s);
      const LfibViaKey via{s, LfibViaType::mpls, 1};
      Mpls::LfibViaSet viaSet(Mpls::LfibViaSetKey{.id = 1, .source = s});
      viaSet.viaKeyIs(0, via);
      lfib->mplsViaIs({.viaKey = via, .labelAction = MplsLabelAction::pop});
      lfib->viaSetIs(viaSet);
      for (uint32_t label = 1; label <= kRoutes; ++label)
        lfib->lfibRouteIs({.routeKey = {label}, .viaSetKey = viaSet.key(), .source = s});
    }
    start();
    scheduler->runUntilIdle();
    scheduler->sliceIs(1);
    // The configuration outlasts a round. The second round starts with uniform, so it needs
    // another mode for a real change.
    const Mpls::LabelPopMode mode{modeFirst ? TtlMode::pipe : TtlMode::uniform};
    if (modeFirst) config->labelPhpModeIs(mode);
    input->lfibDel(Source::rsvp);
    if (!modeFirst) config->labelPhpModeIs(mode);
    // While some labels have moved to ldp and others are still with rsvp, the vias of both are
    // needed. That of rsvp may go only after the tenth label has moved.
    while (scheduler->runNext())
      for (uint32_t label = 1; label <= kRoutes; ++label)
        ASSERT_TRUE(merged->mplsViaHas({sourceOf(label), LfibViaType::mpls, 1})) << label;
    EXPECT_EQ(merged->mplsVias(), 1u);
    EXPECT_EQ(merged->mplsVia({Source::ldp, LfibViaType::mpls, 1}).ttlMode, mode.ttlMode);
  }
}

// What the merged LFIB must hold, written down from the sources' LFIBs as they stand.
Testbed::Lines expected(const LfibMemtabInput& input) {
  Testbed::Lines result;
  std::set<RouteKey> labels;
  // Ascending numbers make the first source that has a label its winner. Number 0 is none and has
  // no LFIB to look at.
  for (unsigned number = 1; number <= 34; ++number) {
    const Source source = Mpls::LFib::SourceInstance(number);
    const auto lfib = input.lfib(source);
    if (!lfib) continue;
    // A label is taken even if the winning route names another source. If rsvp's route for label 5
    // names ldp, no route is expected, though ldp may have a proper one.
    for (const Mpls::LfibRoute& r : lfib->lfibRoute())
      if (labels.insert(r.key()).second && r.source == source) result.insert(entryOf(r));
    for (const Mpls::LfibViaSet& viaSet : lfib->viaSet())
      if (viaSet.key().source == source) result.insert(entryOf(viaSet));
    // A via counts only in the table that belongs to the type in its key, since the machine looks
    // for it nowhere else.
    LfibStatus::viaTables([&]<class Table>() {
      for (const auto& via : Table::of(*lfib))
        LfibStatus::viaTable(via.key().viaType, [&]<class Right>() {
          if (std::is_same_v<Table, Right> && via.key().source == source) result.insert(entryOf(via));
        });
    });
  }
  return result;
}
// Copies labels from one source to another as they come and go, from inside the notices.
struct Stitch final : Kiv::StateMachine {
  Stitch(const Ptr<const LfibStatus>& from, const Ptr<LfibStatus>& to) {
    watch<LfibStatus::lfibRouteAttr>(from, [=](const RouteKey& key) {
      if (from->lfibRouteHas(key))
        to->lfibRouteIs({.routeKey = key, .source = Source::debug});
      else
        to->lfibRouteDel(key);
    });
  }
  void handleInitialized() override {}
};

TEST_F(LfibMergeTest, HoldsWhatTheSourcesHoldWhateverHappened) {
  Testbed::forEachSeed(200, [&](std::mt19937& random) {
    const Testbed::Dice dice{random};
    std::map<Source, Ptr<LfibStatus>> lfibs;
    for (Source s : kSources) lfibs[s] = source(s);
    // Stays tied to these two LFIBs for the whole seed, even when a step gives rsvp or debug a new
    // one.
    Ptr<Stitch> stitch = Kiv::machine<Stitch>(lfibs[Source::rsvp], lfibs[Source::debug]);
    scheduler->sliceIs(1 + dice.below(5));
    start();
    for (int step = 0; step < 200; ++step) {
      const Source s = dice.any(kSources);
      LfibStatus& lfib = *lfibs[s];
      // One time in eight the name is drawn from all four sources, which may give s again, so
      // about 3 entries in 32 name a wrong source.
      const Source named = dice.below(8) ? s : dice.any(kSources);
      switch (dice.below(10)) {
        case 0:
          if (dice.below(4) == 0) lfibs[s] = source(s);
          break;
        case 1:
          if (dice.below(4) == 0) input->lfibDel(s);
          break;
        case 2:
          // Brings back the LFIB last used, with whatever was changed in it while the source was
          // away.
          input->lfibIs(s, lfibs[s]);
          break;
        case 3:
          // About one step in ten runs a single turn, so walks are often still under way when the
          // next change comes.
          scheduler->runNext();
          break;
        case 4:
          lfib.lfibRouteDel(RouteKey::fromLabel(dice.below(8)));
          break;
        case 5:
        case 6:
          lfib.lfibRouteIs(route(dice.below(8), named, static_cast<Mpls::RouteMetric>(dice.below(3))));
          break;
        case 7: {
          Mpls::LfibViaSet viaSet(Mpls::LfibViaSetKey{.id = 1 + dice.below(4), .source = named});
          // The vias are numbered up to 3, but the steps below make only 1 and 2, so a via set may
          // name a via that doesn't exist.
          for (uint32_t i = dice.below(4); i > 0; --i) viaSet.viaKeyIs(viaSet.viaKeys(), {s, LfibViaType::mpls, i});
          if (dice.below(2))
            lfib.viaSetIs(viaSet);
          else
            lfib.viaSetDel(viaSet.key());
          break;
        }
        default: {
          const LfibViaKey key{named, static_cast<LfibViaType>(dice.below(17)), 1 + dice.below(2)};
          if (dice.below(8) == 0) lfib.mplsViaIs({.viaKey = key});  // mostly not the table of its type
          LfibStatus::viaTable(key.viaType, [&]<class Table>() {
            if (dice.below(2))
              Table::is(lfib, {.viaKey = key});
            else
              Table::del(lfib, key);
          });
        }
      }
    }
    scheduler->runUntilIdle();
    ASSERT_EQ(entriesOf(*merged), expected(*input));
    // The merged LFIB is shared by all seeds, so it must be empty again before the next one.
    for (Source s : kSources) input->lfibDel(s);
    scheduler->runUntilIdle();
    ASSERT_EQ(entriesOf(*merged).size(), 0u);
    machine = nullptr;
  });
}

}  // namespace
}  // namespace MplsAgent
