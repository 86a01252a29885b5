/*
 * Tests the writer and the allocator against real LFIBs, mostly by what the tables hold
 * afterwards. Changes records the order of writes, and contentOf() turns an LFIB into text that
 * doesn't depend on numbering, while checking that nothing is missing or left over.
 * ReservingWriter tries out the decisions open to a derived writer. The last test runs random
 * histories and compares each result with an LFIB that has seen only the final routes.
 */
#include "platform/mpls/writer/LfibWriter.h"

#include <gmock/gmock.h>

#include <map>
#include <set>
#include <sstream>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace Mpls {
namespace {

using Lumo::Ptr;
using testing::ElementsAre;

// FEC and metric are the same for all labels, so routes differ only in what a test sets.
ConsolidatedLfibRoute routeOf(uint32_t label, LFib::Source source = LFib::Source::ldp) {
  return {RouteKey::fromLabel(label), source, FwdEqvClass("10.0.0.1/32"), 1};
}
LfibMplsVia mplsVia(uint32_t outLabel, uint32_t weight = 1) {
  return {.labelStack = {outLabel}, .weight = weight, .labelAction = Zonet::MplsLabelAction::swap};
}

// What an LFIB says about each label, without the numbers of vias and via sets. Fails on whatever is missing in it or
// used by no route.
std::map<uint32_t, std::string> contentOf(const LfibStatus& lfib) {
  std::map<uint32_t, std::string> result;
  std::set<LfibViaSetKey> viaSets;
  std::set<LfibViaKey> vias;
  // The route is a copy, because its via set number is zeroed below before it is printed. Numbers
  // depend on history and would make equal contents look different.
  for (LfibRoute route : lfib.lfibRoute()) {
    const auto viaSet = lfib.viaSetFind(route.viaSetKey);
    EXPECT_TRUE(viaSet) << route;
    viaSets.insert(route.viaSetKey);
    route.viaSetKey.id = 0;
    std::ostringstream text;
    text << route;
    auto add = [&](const LfibViaKey& key) {
      vias.insert(key);
      LfibStatus::viaTable(key.viaType, [&]<class Table>() {
        auto via = Table::find(lfib, key);
        EXPECT_TRUE(via) << key;
        // The comma keeps both steps under the `if`: first the number is zeroed, then the via is
        // printed.
        if (via) via->viaKey.index = 0, text << "\n  " << *via;
      });
    };
    for (const LfibViaKey& key : viaSet->viaKey()) add(key);
    text << "\n  backups:";
    for (const LfibViaKey& key : viaSet->backupViaKey()) add(key);
    result[route.routeKey.topLabel().value()] = text.str();
  }
  // The set holds each via set once, however many routes share it. A larger count in the LFIB
  // means that one was left behind without a route.
  EXPECT_EQ(lfib.viaSets(), viaSets.size());
  size_t held = 0;
  LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(lfib)) held += via.key().index > 0;
  });
  EXPECT_EQ(held, vias.size());
  return result;
}

// Notes each change of an LFIB in the order of its arrival.
struct Changes final : Kiv::StateMachine {
  // The tests read the text right after a write, so they rely on the handlers having run by then.
  // A deletion adds the same word as a write.
  explicit Changes(const Ptr<LfibStatus>& lfib) {
    watch<LfibStatus::lfibRouteAttr>(lfib, [this](const RouteKey&, const LfibRoute*) { text += "route "; });
    watch<LfibStatus::viaSetAttr>(lfib, [this](const LfibViaSetKey&, const LfibViaSet*) { text += "set "; });
    LfibStatus::viaTables([&]<class Table>() { watch<Table>(lfib, [this](const LfibViaKey&) { text += "via "; }); });
  }
  void handleInitialized() override {}
  std::string take() { return std::exchange(text, {}); }
  std::string text;
};

// Follows two routes through sharing, parting, rewriting and deletion. The recorded words show
// both which tables were touched and in what order.
TEST(LfibWriter, WritesWhatChangesAndNothingElse) {
  auto lfib = Lumo::make<LfibStatus>();
  auto changes = Kiv::machine<Changes>(lfib);
  auto writer = lfibWriterFactory(lfib);
  auto route = routeOf(100);
  route.mplsViaIs(mplsVia(200));
  writer->lfibRouteIs(route);
  EXPECT_EQ(changes->take(), "via set route ");
  writer->lfibRouteIs(route);
  EXPECT_EQ(changes->take(), "");

  auto shared = routeOf(101);
  shared.mplsViaIs(mplsVia(200));
  writer->lfibRouteIs(shared);
  // Label 101 finds via 200 and its via set already there, so only the route is written.
  EXPECT_EQ(changes->take(), "route ");
  shared.mplsViaIs(mplsVia(201));
  writer->lfibRouteIs(shared);
  // The route now has vias 200 and 201. Two routes use the old via set, so it can't be rewritten:
  // via 201, a new via set and the route are written, and label 100 keeps the old one.
  EXPECT_EQ(changes->take(), "via set route ");

  // Alone on its via set, a route stays there when its vias change.
  auto moved = routeOf(101);
  moved.mplsViaIs(mplsVia(202));
  writer->lfibRouteIs(moved);
  // Via 202 is written, the via set is rewritten and via 201 is deleted. Via 200 stays, as label
  // 100 still uses it, and the route itself needs no write.
  EXPECT_EQ(changes->take(), "via set via ");
  moved.metric = 2;
  writer->lfibRouteIs(moved);
  EXPECT_EQ(changes->take(), "route ");

  writer->lfibRouteDel(RouteKey::fromLabel(101));
  // Deletion runs opposite to writing: the route, then its via set, then via 202, which nobody
  // else uses.
  EXPECT_EQ(changes->take(), "route set via ");
  writer->lfibRouteDel(RouteKey::fromLabel(101));
  EXPECT_EQ(changes->take(), "");
}

TEST(LfibWriter, TakesTheFirst599Vias) {
  auto lfib = Lumo::make<LfibStatus>();
  auto route = routeOf(100);
  for (uint32_t i = 0; i < 700; ++i) route.mplsViaIs(mplsVia(1000 + i));
  lfibWriterFactory(lfib)->lfibRouteIs(route);
  EXPECT_EQ(lfib->mplsVias(), 599u);
  // Called for its checks alone: had the writer stored a via beyond the 599, it would be counted
  // as held but not listed.
  contentOf(*lfib);
}

TEST(LfibViaIndexAllocator, NeverHandsOutAKeyThatIsInUse) {
  auto lfib = Lumo::make<LfibStatus>();
  auto allocator = [&] { return lfibViaIndexAllocatorFactory(LFib::Source::ldp, lfib); };
  EXPECT_EQ(allocator()->getViaKey(LfibViaType::mpls).index, 1u);
  // Via types share one counter, so the second via gets 2 although its type is new. Via sets have
  // a counter of their own, and another source starts again at 1.
  EXPECT_EQ(allocator()->getViaKey(LfibViaType::extFec).index, 2u);
  EXPECT_EQ(allocator()->getViaSetKey(LfibViaSetType::unicast).id, 1u);
  EXPECT_EQ(lfibViaIndexAllocatorFactory(LFib::Source::mldp, lfib)->getViaKey(LfibViaType::mpls).index, 1u);

  lfib->mplsViaIs({.viaKey = {LFib::Source::ldp, LfibViaType::mpls, 1}});
  lfib->viaSetIs(LfibViaSet({.id = 1, .source = LFib::Source::ldp}));
  // Puts the via counter one step before its last number and the via set counter on it. The next
  // via gets 0xffffffff; the one after passes 0 and the held 1 and gets 2. The via set number
  // wraps at once and also ends at 2.
  allocator()->numbersAre({0xfffffffe, 0xffffffff});
  EXPECT_EQ(allocator()->getViaKey(LfibViaType::mpls).index, 0xffffffffu);
  EXPECT_EQ(allocator()->getViaKey(LfibViaType::mpls).index, 2u);
  EXPECT_EQ(allocator()->getViaSetKey(LfibViaSetType::unicast).id, 2u);
}

// Keeps one via set, with one via, for all routes that look packets up in the IP routes.
struct ReservingWriter final : LfibWriter {
  // The keys come from the allocator, so they can't clash with those that the writer takes later
  // for the same source. The via is written before the via set that lists it.
  explicit ReservingWriter(const Ptr<LfibStatus>& lfib) : LfibWriter(lfib) {
    via = indexAllocator(LFib::Source::bgpLu)->getViaKey(LfibViaType::reservedIpLookup);
    viaSet = indexAllocator(LFib::Source::bgpLu)->getViaSetKey(LfibViaSetType::unicast);
    lfib->ipLookupViaIs({.viaKey = via, .vrfName = L3::DEFAULT_NS});
    LfibViaSet value(viaSet);
    value.viaKeyIs(0, via);
    lfib->viaSetIs(value);
  }
  LfibViaSetKey maybeGetReservedViaSetKey(const ConsolidatedLfibRoute& route, bool backup) override {
    // The condition is the whole of `backup || (...)`: any route with backups borrows this via
    // set's vias, but only one with IP lookups and no MPLS vias is put on the via set itself.
    return backup || (route.ipLookupVias() && !route.mplsVias()) ? viaSet : LfibViaSetKey();
  }
  LfibViaKey maybeGetReservedIpLookupViaKey(const LfibIpLookupVia& asked) override {
    return asked.viaKey.viaType == LfibViaType::reservedIpLookup ? via : LfibViaKey();
  }
  bool isReservedViaSetKey(const LfibViaSetKey& key) const override { return key == viaSet; }
  bool isReservedViaKey(const LfibViaKey& key) const override { return key == via; }
  // With the member reset, isReservedViaSetKey() no longer matches the entry in the LFIB, so the
  // sweep of lfibRouteDelAll() can take it.
  void reservedViaSetKeyDelAll() override { viaSet = {}; }
  void reservedViaKeyDelAll() override { via = {}; }
  bool shouldCreateNewViaSet(const ConsolidatedLfibRoute&, const LfibViaSet&) const override { return newViaSets; }
  bool canDeleteOldViaSet(const LfibViaSetKey&) const override { return !keepViaSets; }

  LfibViaKey via;
  LfibViaSetKey viaSet;
  bool newViaSets = false, keepViaSets = false;
};

// Uses the reserved entries in three ways: as a route's via set, as one via among others, and as
// backups.
TEST(LfibWriter, LeavesReservedEntriesAloneUntilAllGoes) {
  auto lfib = Lumo::make<LfibStatus>();
  auto writer = Lumo::make<ReservingWriter>(lfib);
  const LfibIpLookupVia lookup{.viaKey = {.viaType = LfibViaType::reservedIpLookup}, .vrfName = L3::DEFAULT_NS};
  auto popAndLookup = routeOf(100, LFib::Source::bgpLu);
  popAndLookup.ipLookupViaIs(lookup);
  auto mixed = routeOf(101, LFib::Source::bgpLu);
  mixed.mplsViaIs(mplsVia(200));
  mixed.ipLookupViaIs(lookup);
  auto withBackup = routeOf(102, LFib::Source::bgpLu);
  withBackup.mplsViaIs(mplsVia(200));
  withBackup.backupIpLookupViaIs(lookup);
  for (const auto& route : {popAndLookup, mixed, withBackup}) writer->lfibRouteIs(route);
  EXPECT_EQ(lfib->lfibRoute(popAndLookup.routeKey).viaSetKey, writer->viaSet);
  // MPLS vias are added before IP lookups, so the reserved via comes second.
  EXPECT_EQ(lfib->viaSet(lfib->lfibRoute(mixed.routeKey).viaSetKey).viaKey()[1], writer->via);
  const LfibViaSet backedUp = lfib->viaSet(lfib->lfibRoute(withBackup.routeKey).viaSetKey);
  EXPECT_THAT(backedUp.backupViaKey(), ElementsAre(writer->via));
  // All three routes share the one reserved lookup via; none has made a copy.
  EXPECT_EQ(lfib->ipLookupVias(), 1u);

  // A reserved via set is left, not rewritten.
  popAndLookup.mplsViaIs(mplsVia(201));
  // The route is alone on the reserved via set, with the same source and type, so only the
  // reservation prevents a rewrite. It now has an MPLS via too and gets a via set of its own.
  writer->lfibRouteIs(popAndLookup);
  for (uint32_t label : {100, 101, 102}) writer->lfibRouteDel(RouteKey::fromLabel(label));
  EXPECT_EQ(lfib->viaSets(), 1u);
  EXPECT_EQ(lfib->ipLookupVias(), 1u);
  writer->lfibRouteIs(withBackup);
  writer->lfibRouteDelAll();
  EXPECT_EQ(lfib->viaSets() + lfib->ipLookupVias() + lfib->mplsVias() + lfib->lfibRoutes(), 0u);
}

TEST(LfibWriter, ADerivedWriterMayKeepViaSetsAsTheyAre) {
  auto lfib = Lumo::make<LfibStatus>();
  auto writer = Lumo::make<ReservingWriter>(lfib);
  writer->newViaSets = writer->keepViaSets = true;
  for (uint32_t outLabel : {200, 201}) {
    auto route = routeOf(100);
    route.mplsViaIs(mplsVia(outLabel));
    writer->lfibRouteIs(route);
  }
  // The reserved via set and one for each of the two versions of the route. With both flags off,
  // the second version would have rewritten the first one's via set, leaving two.
  EXPECT_EQ(lfib->viaSets(), 3u);
  // Via 200 stays because leaveViaSet() stops before it drops the vias of a via set that is kept.
  EXPECT_EQ(lfib->mplsVias(), 2u);
}

// Whatever was written before, and by however many writers, the LFIB ends as if only the last routes had been written.
TEST(LfibWriter, HistoryLeavesNoTrace) {
  // The choices are few on purpose, 12 labels and 3 out labels with 2 weights, so that routes
  // often share vias and via sets, and part again.
  Testbed::forEachSeed(100, [](std::mt19937& random) {
    const Testbed::Dice dice{random};
    auto lfib = Lumo::make<LfibStatus>();
    auto writer = lfibWriterFactory(lfib);
    std::map<uint32_t, ConsolidatedLfibRoute> routes;
    for (int step = 0; step < 300; ++step) {
      const uint32_t label = 100 + dice.below(12);
      switch (dice.below(20)) {
        case 0:
          writer = lfibWriterFactory(lfib);
          break;
        case 1:  // nobody remembers what an earlier run has written
          // The writer holds the LfibUsage too, so it must go before the state for both to end.
          // The new LfibUsage has to count what the LFIB already holds, and the new allocators
          // start at 0 and must step over the numbers in use.
          writer = nullptr;
          lfib->writerState = nullptr;
          writer = lfibWriterFactory(lfib);
          break;
        case 2:
          // Chosen in 1 of 20 * 5 = 100 steps, about three times in a run, so that histories have
          // time to grow in between.
          if (dice.below(5) == 0) writer->lfibRouteDelAll(), routes.clear();
          break;
        case 3:
        case 4:
        case 5:
        case 6:
          // The label may have no route, which must change nothing.
          writer->lfibRouteDel(RouteKey::fromLabel(label));
          routes.erase(label);
          break;
        default:
          // A label may change its source between writes, which forces another via set, since the
          // source is part of the key.
          auto route = routeOf(label, dice.below(5) ? LFib::Source::ldp : LFib::Source::mldp);
          route.metric = static_cast<RouteMetric>(dice.below(2));
          // Up to three vias out of six possible ones; equal ones count once. With none here and
          // none below, the route gets an empty via set.
          for (uint32_t i = dice.below(4); i > 0; --i) route.mplsViaIs(mplsVia(200 + dice.below(3), 1 + dice.below(2)));
          if (dice.below(4) == 0) route.extFecViaIs({.fecId = {dice.below(2)}});
          if (dice.below(4) == 0) route.ipLookupViaIs({.vrfName = L3::DEFAULT_NS});
          // Equal to the lookup via above, so a route may list the same via in both places.
          if (dice.below(4) == 0) route.backupIpLookupViaIs({.vrfName = L3::DEFAULT_NS});
          if (dice.below(4) == 0) route.multicastIpLookupViaIs({.payloadType = PayloadType::ipv4_});
          writer->lfibRouteIs(route);
          routes.insert_or_assign(label, route);
      }
    }
    // Here the routes are written once each, in the order of their labels, so nothing is ever
    // rewritten or deleted.
    auto fresh = Lumo::make<LfibStatus>();
    writer = lfibWriterFactory(fresh);
    for (const auto& [label, route] : routes) writer->lfibRouteIs(route);
    ASSERT_EQ(contentOf(*lfib), contentOf(*fresh));
    // contentOf() would give the same text if two routes had equal via sets under different keys.
    // Comparing the counts shows whether they are shared as well as in the fresh LFIB.
    EXPECT_EQ(lfib->viaSets(), fresh->viaSets());
    EXPECT_EQ(lfib->mplsVias(), fresh->mplsVias());
    EXPECT_EQ(lfib->ipLookupVias(), fresh->ipLookupVias());
  });
}

}  // namespace
}  // namespace Mpls
