/*
 * Drives a CommonLibProducerSm step by step on a scheduler of the fixture's own and compares two
 * renderings of the same state. said() turns the agent's tables into lines of text and published()
 * does so for the shared table, so a missing, stale or surplus entry shows as a differing line.
 * Both must word a fact alike. Changes may leave work waiting in the scheduler, so a comparison of
 * the whole state needs start() and runUntilIdle() before it.
 */
#include "platform/mpls/commonlib/CommonLibProducerSm.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/kiv/Slot.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Text.h"

namespace CommonLibMemtab {
namespace {

using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Facts = Testbed::Lines;

void add(Facts& facts, const auto&... parts) { facts.insert((Testbed::text(parts, ' ') + ...)); }

struct CommonLibProducerSmTest : testing::Test {
  // Reads local and peers at each call, so after a test has replaced them it hands over the new
  // tables.
  void start() { producer.ensure(local, peers, shared, scheduler); }

  Facts said() const {
    Facts facts;
    const auto addTable = [&](const Mpls::LabelBindingTable& table) {
      const RouterId& router = table.routerId();
      for (const auto& [fec, filtered] : table.filteredFec())
        if (filtered) add(facts, router, fec, "filtered");
      for (const Mpls::FecLabelSet& binding : table.binding()) {
        for (const auto& stack : binding.mplsLs()) add(facts, router, binding.fec(), stack);
        // Only the presence of a time is compared, since its value depends on the clock: it must
        // exist just while the binding has a label.
        if (binding.mplsLss()) add(facts, router, binding.fec(), "stamped");
        if (binding.useEntropyLabel()) add(facts, router, binding.fec(), "entropy");
        // The shared table has flags for local bindings only, so those of a peer are not expected
        // there.
        if (!router && binding.fecLabelSetFlags()) add(facts, binding.fec(), binding.fecLabelSetFlags());
      }
    };
    addTable(*local);
    for (const auto& table : peers->bindingTable()) addTable(table);
    return facts;
  }
  Facts published() const {
    Facts facts;
    // Local keys contain no router. The default RouterId fills the gap, to match the lines that
    // said() writes for the local table.
    for (const auto& e : shared->localLbtLabel()) add(facts, RouterId(), e.fec, e.stack);
    for (const auto& e : shared->localLbtFilteredFec()) add(facts, RouterId(), e.fec, "filtered");
    for (const auto& e : shared->localLbtUseEntropyLabel()) add(facts, RouterId(), e.fec, "entropy");
    for (const auto& e : shared->localLbtLastUpdate()) add(facts, RouterId(), e.fec, "stamped");
    for (const auto& e : shared->localLbtFecLabelSetFlags()) add(facts, e.fec, e.flags);
    for (const auto& e : shared->peerLbtLabel()) add(facts, e.routerId, e.fec, e.stack);
    for (const auto& e : shared->peerLbtFilteredFec()) add(facts, e.routerId, e.fec, "filtered");
    for (const auto& e : shared->peerLbtUseEntropyLabel()) add(facts, e.routerId, e.fec, "entropy");
    for (const auto& e : shared->peerLbtLastUpdate()) add(facts, e.binding.routerId, e.binding.fec, "stamped");
    return facts;
  }

  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<Mpls::LabelBindingTable> local = Lumo::make<Mpls::LabelBindingTable>();
  Ptr<Mpls::LabelBindingTableColl> peers = Lumo::make<Mpls::LabelBindingTableColl>();
  const Ptr<LabelBindingTable> shared = Lumo::make<LabelBindingTable>();
  // Declared last and so destroyed first, before the fixture lets go of the scheduler and the
  // tables.
  Kiv::Slot<CommonLibProducerSm, Kiv::Replace::buildFirst, Ptr<const Mpls::LabelBindingTable>,
            Ptr<const Mpls::LabelBindingTableColl>, Ptr<LabelBindingTable>, Ptr<Zok::TaskScheduler>>
      producer;
};

TEST_F(CommonLibProducerSmTest, PublishesWhatTheTablesSayWhateverHappensBetweenItsSlices) {
  // The fixed seed gives the same steps in each run, so a failing step can be reproduced.
  std::mt19937 random(1);
  const auto below = [&](uint32_t n) { return static_cast<uint8_t>(random() % n); };
  scheduler->sliceIs(2);
  start();
  for (int step = 1; step <= 6000; ++step) {
    // 0 picks the local table, 1 and 2 pick peers. With so few routers, FECs and labels the steps
    // keep hitting the same keys.
    const RouterId router{.rtrIdValue = {below(3)}};
    const FwdEqvClass fec("10.0.0." + std::to_string(below(6)) + "/32");
    const auto table = router ? peers->bindingTableIs(router) : local;
    const auto binding = table->binding(fec);
    // Divisions split the range: 47 / 10 is 4 and takes a label away, 83 / 5 is 16 and sets flags,
    // 87 / 5 is 17 and deletes a peer's table.
    const uint8_t choice = below(100);
    if (choice < 40) table->bindingIs(fec)->mplsLsIs({16u + below(3)});
    if (choice / 10 == 4 && binding && binding->mplsLss() > 1) binding->mplsLsDel({16u + below(3)});
    if (choice / 10 == 5) table->bindingDel(fec);
    if (choice / 10 == 6) table->filteredFecIs(fec, below(2));
    if (choice / 10 == 7 && binding) binding->useEntropyLabelIs(below(2));
    if (choice / 5 == 16 && binding) binding->fecLabelSetFlagsIs({.fecSrcProtoLdp = below(2) == 1});
    if (choice / 5 == 17) peers->bindingTableDel(router);
    // After a 90 the tables go on changing without a machine, until a choice above 90 or the next
    // fortieth step starts one.
    if (choice == 90) Kiv::abandon(producer.drop());
    if (choice == 91) local = Lumo::make<Mpls::LabelBindingTable>(), peers = Lumo::make<Mpls::LabelBindingTableColl>();
    if (choice > 90) start();
    if (below(2)) scheduler->runNext();
    // In between, changes pile up on unfinished work; the state is compared only at every fortieth
    // step, 150 times in all.
    if (step % 40) continue;
    start();
    scheduler->runUntilIdle();
    ASSERT_EQ(published(), said()) << "step " << step;
  }
  // Without entries here, the check after the drop would prove nothing.
  ASSERT_FALSE(published().empty());
  producer.drop();
  EXPECT_EQ(published(), Facts());
}

TEST_F(CommonLibProducerSmTest, WhatIsLeftOverGoesWhenTheTablesAreFullOrAfterAMinute) {
  const auto filling = Lumo::make<Zok::Backlog>(scheduler);
  Zok::WorkTask work(nullptr, filling->scheduler(), "work", [] {});
  // The work ends after 2 seconds, so the leftover is there at 1.9 and gone at 2.2. Work of 100
  // seconds outlasts the minute, so the leftover is there at 59 and gone at 61.
  for (const bool endless : {false, true}) {
    work.scheduleTaskDelay(endless ? 100 : 2);
    shared->localLbtLabelIs({FwdEqvClass("10.0.0.1/32"), {16}});
    const auto machine = Kiv::machine<CommonLibProducerSm>(local, peers, shared, scheduler, nullptr, filling);
    scheduler->runFor(endless ? 59 : 1.9);
    EXPECT_EQ(shared->localLbtLabels(), 1u);
    scheduler->runFor(endless ? 2 : 0.3);
    EXPECT_EQ(shared->localLbtLabels(), 0u);
  }
}

TEST_F(CommonLibProducerSmTest, OnlyANewLabelMovesTheTimeOfABinding) {
  const FwdEqvClass fec("10.0.0.1/32");
  shared->localLbtLabelIs({fec, {100}});
  // Stands for an earlier run. The time 7 is far from the present, so an overwritten one would
  // show.
  shared->localLbtLastUpdateIs({fec, 7});
  local->bindingIs(fec)->mplsLsIs({100});
  start();
  scheduler->runUntilIdle();
  EXPECT_EQ(shared->localLbtLastUpdate(fec).lastUpdate, 7);
  local->binding(fec)->mplsLsIs({101});
  // Read without running the scheduler, because a change of one binding is published at once.
  EXPECT_NEAR(shared->localLbtLastUpdate(fec).lastUpdate, static_cast<double>(std::time(nullptr)), 60);
}

}  // namespace
}  // namespace CommonLibMemtab
