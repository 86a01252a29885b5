/*
 * Runs the consumer against random changes of the shared tables and checks that the agent's tables
 * say the same as the published ones. Both sides are reduced to a plain Bindings value, by
 * published() for the protocol and by Protocol::consumed() for the agent, so that one comparison
 * covers labels, flags, filters and the set of peer tables. Further tests cover a second shared
 * table, a restart that must change nothing, and the size of a slice at the start.
 */
#include "platform/mpls/commonlib/CommonLibConsumerSm.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <set>

#include "platform/kiv/Kiv.h"
#include "testbed/Observer.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace {
using namespace CommonLibMemtab;
using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Stack = Mpls::MplsDynamicLabelStack;

// All that a pair of tables says, to compare what the protocol publishes with what the agent has of it.
struct Bindings {
  struct Binding {
    std::set<Stack> stacks;
    bool useEntropyLabel = false;
    Mpls::FecLabelSetFlags flags;
    bool operator==(const Binding&) const = default;
  };
  std::map<std::pair<RouterId, FwdEqvClass>, Binding> bindings;
  std::set<std::pair<RouterId, FwdEqvClass>> filtered;
  // Routers that have a table. The set is compared too, so an empty table left behind for a peer
  // fails the test.
  std::set<RouterId> peers;
  bool operator==(const Bindings&) const = default;
};

// Works out what the consumer should hold. Labels alone create a binding: an entropy label or
// flags published for a FEC without a label leave no trace, as the consumer has no binding to put
// them on.
Bindings published(const LabelBindingTable& shared) {
  Bindings all;
  for (const auto& label : shared.localLbtLabel()) all.bindings[{{}, label.fec}].stacks.insert(label.stack);
  for (const auto& entry : shared.localLbtFilteredFec()) all.filtered.insert({{}, entry.fec});
  for (const auto& label : shared.peerLbtLabel()) {
    all.bindings[{label.routerId, label.fec}].stacks.insert(label.stack);
    all.peers.insert(label.routerId);
  }
  for (const auto& entry : shared.peerLbtFilteredFec()) {
    all.filtered.insert({entry.routerId, entry.fec});
    all.peers.insert(entry.routerId);
  }
  for (auto& [key, binding] : all.bindings) {
    const auto& [router, fec] = key;
    binding.useEntropyLabel =
        router ? shared.peerLbtUseEntropyLabelHas({router, fec}) : shared.localLbtUseEntropyLabelHas(fec);
    if (!router) binding.flags = shared.localLbtFecLabelSetFlags(fec).flags;
  }
  return all;
}

struct Protocol {
  Ptr<LabelBindingTable> shared = Lumo::make<LabelBindingTable>();
  Ptr<Mpls::LabelBindingTable> local = Lumo::make<Mpls::LabelBindingTable>();
  Ptr<Mpls::LabelBindingTableColl> peers = Lumo::make<Mpls::LabelBindingTableColl>();
  Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();

  Ptr<CommonLibConsumerSm> consumer() const {
    return Kiv::machine<CommonLibConsumerSm>(shared, local, peers, scheduler);
  }

  Bindings consumed() const {
    Bindings all;
    const auto add = [&](const Mpls::LabelBindingTable& table) {
      for (const auto& binding : table.binding()) {
        // The entry is made before the stacks are read, so a binding left without a label shows up
        // as a difference.
        auto& [stacks, useEntropyLabel, flags] = all.bindings[{table.routerId(), binding.fec()}];
        for (const Stack& stack : binding.mplsLs()) stacks.insert(stack);
        useEntropyLabel = binding.useEntropyLabel();
        flags = binding.fecLabelSetFlags();
      }
      for (const auto& entry : table.filteredFec())
        if (entry.value) all.filtered.insert({table.routerId(), entry.k});
    };
    add(*local);
    for (const auto& table : std::as_const(*peers).bindingTable()) {
      all.peers.insert(table.routerId());
      add(table);
    }
    return all;
  }

  // A change of anything that a protocol can say.
  void change(std::mt19937& random) const {
    const Testbed::Dice dice{random};
    // The few values make changes meet often: three FECs, two peers and three stacks, of which
    // {200, 300} comes up in one draw of four. Stacks 100 and 101 together, or the stack of two
    // labels, take a FecLabelSet out of its single-label form. The peers' label space starts at 1,
    // so that no peer has the empty id of the local table.
    const FwdEqvClass fec(Zonet::IpGenPrefix("10.0.0." + std::to_string(dice.below(3))));
    const RouterId peer{.lblSpaceValue = uint16_t(1 + dice.below(2))};
    const Stack stack = dice.below(4) ? Stack{100 + dice.below(2)} : Stack{200, 300};
    switch (dice.below(14)) {
      case 0:
        return shared->localLbtLabelIs({fec, stack});
      case 1:
        return void(shared->localLbtLabelDel({fec, stack}));
      case 2:
        return shared->localLbtFilteredFecIs({fec});
      case 3:
        return void(shared->localLbtFilteredFecDel(fec));
      case 4:
        return shared->localLbtUseEntropyLabelIs({fec});
      case 5:
        return void(shared->localLbtUseEntropyLabelDel(fec));
      case 6:
        return shared->localLbtFecLabelSetFlagsIs({fec, {.fecSrcProtoLdp = dice.below(2) == 0}});
      case 7:
        return void(shared->localLbtFecLabelSetFlagsDel(fec));
      case 8:
        return shared->peerLbtLabelIs({peer, fec, stack});
      case 9:
        return void(shared->peerLbtLabelDel({peer, fec, stack}));
      case 10:
        return shared->peerLbtFilteredFecIs({peer, fec});
      case 11:
        return void(shared->peerLbtFilteredFecDel({peer, fec}));
      case 12:
        return shared->peerLbtUseEntropyLabelIs({peer, fec});
      case 13:
        return void(shared->peerLbtUseEntropyLabelDel({peer, fec}));
    }
  }
};

// Calls a function for each change of labels, bindings and tables that the consumer makes.
struct Listener final : Kiv::StateMachine {
  Listener(const Protocol& protocol, std::function<void()> hear) {
    using Peers = Mpls::LabelBindingTableColl;
    using Table = Mpls::LabelBindingTable;
    using Set = Mpls::FecLabelSet;
    watch<Table::bindingAttr>(protocol.local, [=](auto&) { hear(); });
    watch<Table::bindingAttr, Set::mplsLsAttr>(protocol.local, [=](auto&, auto&) { hear(); });
    watch<Peers::bindingTableAttr>(protocol.peers, [=](auto&) { hear(); });
    watch<Peers::bindingTableAttr, Table::bindingAttr>(protocol.peers, [=](auto&, auto&) { hear(); });
    watch<Peers::bindingTableAttr, Table::bindingAttr, Set::mplsLsAttr>(protocol.peers,
                                                                        [=](auto&, auto&, auto&) { hear(); });
  }
  void handleInitialized() override {}
};

TEST(CommonLibConsumerSm, KeepsTheTablesEqualThroughChangesAndRestarts) {
  Testbed::forEachSeed(4, [](std::mt19937& random) {
    const Protocol protocol;
    const auto meddle = [&] {
      if (random() % 2) protocol.change(random);
    };
    // The observers are registered before and after the consumer, and the listener hears its
    // output, so further changes arrive while the consumer handles one. This exercises waiting_
    // and handlers that find the published state newer than their notice.
    const auto before = Testbed::onChange<LabelBindingTable::peerLbtLabelAttr>(protocol.shared, meddle);
    auto consumer = protocol.consumer();
    const auto after = Testbed::onChange<LabelBindingTable::peerLbtLabelAttr>(protocol.shared, meddle);
    const auto downstream = Kiv::machine<Listener>(protocol, meddle);

    for (int round = 0; round < 5'000; ++round) {
      protocol.change(random);
      if (random() % 20 == 0) {
        consumer = nullptr;
        // Up to nine changes happen with no consumer running. The new one gets no notice of them
        // and must find additions as well as removals by its walks. The slices are small, so that
        // meddle() can also change entries between them.
        for (int missed = random() % 10; missed > 0; --missed) protocol.change(random);
        protocol.scheduler->sliceIs(1 + random() % 3);
        consumer = protocol.consumer();
        while (protocol.scheduler->runNext()) meddle();
      }
      // After an ordinary change the scheduler needn't run before this check, since the consumer
      // copies within the notice.
      ASSERT_EQ(protocol.consumed(), published(*protocol.shared)) << "round " << round;
    }
  });
}

TEST(CommonLibConsumerSm, WhatIsSaidOfAPeerStandsWhileEitherTableSaysIt) {
  Testbed::forEachSeed(1, [](std::mt19937& random) {
    const Protocol first, second;
    Ptr<CommonLibConsumerSm> consumer;
    for (int round = 0; round < 3'000; ++round) {
      // Each stretch of 30 rounds begins without a consumer. Rounds 30 to 34 only change the
      // tables, and round 35 changes them once more before it starts a consumer, so six changes go
      // unheard; rounds 35 to 59 compare.
      if (round % 30 == 0) consumer = nullptr;
      (random() % 2 ? first : second).change(random);
      if (round % 30 < 5) continue;
      if (!consumer)
        consumer =
            Kiv::machine<CommonLibConsumerSm>(first.shared, first.local, first.peers, first.scheduler, second.shared);
      first.scheduler->runUntilIdle();

      // The expected result is the union of both tables for peers, but local entries come from the
      // first one alone. The second table gets random local entries as well, and they must have no
      // effect.
      const auto both = Lumo::make<LabelBindingTable>();
      for (const auto& label : first.shared->localLbtLabel()) both->localLbtLabelIs(label);
      for (const auto& entry : first.shared->localLbtFilteredFec()) both->localLbtFilteredFecIs(entry);
      for (const auto& entry : first.shared->localLbtUseEntropyLabel()) both->localLbtUseEntropyLabelIs(entry);
      for (const auto& entry : first.shared->localLbtFecLabelSetFlags()) both->localLbtFecLabelSetFlagsIs(entry);
      for (const auto& shared : {first.shared, second.shared}) {
        for (const auto& label : shared->peerLbtLabel()) both->peerLbtLabelIs(label);
        for (const auto& entry : shared->peerLbtFilteredFec()) both->peerLbtFilteredFecIs(entry);
        for (const auto& entry : shared->peerLbtUseEntropyLabel()) both->peerLbtUseEntropyLabelIs(entry);
      }
      ASSERT_EQ(first.consumed(), published(*both)) << "round " << round;
    }
  });
}

TEST(CommonLibConsumerSm, ARestartOnTheSameBindingsWakesNobody) {
  const Protocol protocol;
  const FwdEqvClass fec(Zonet::IpGenPrefix("10.0.0.1/32"));
  protocol.shared->localLbtLabelIs({fec, {100}});
  protocol.shared->peerLbtLabelIs({{.lblSpaceValue = 1}, fec, {200}});
  auto consumer = protocol.consumer();
  protocol.scheduler->runUntilIdle();
  int heard = 0;
  // The listener starts after the first copy, so it counts just what the second consumer changes.
  const auto listener = Kiv::machine<Listener>(protocol, [&] { ++heard; });
  consumer = nullptr;
  consumer = protocol.consumer();
  protocol.scheduler->runUntilIdle();
  EXPECT_EQ(heard, 0);
  consumer = nullptr;
  consumer = Kiv::machine<CommonLibConsumerSm>(nullptr, protocol.local, protocol.peers, protocol.scheduler);
  protocol.scheduler->runUntilIdle();
  EXPECT_EQ(protocol.consumed(), Bindings());
}

// Millions of bindings must not hold up the event loop, whether they are new or there already.
TEST(CommonLibConsumerSm, StartsInSlices) {
  const Protocol protocol;
  for (uint32_t i = 0; i < 100; ++i) {
    const FwdEqvClass fec(Zonet::IpGenPrefix("10.0.0." + std::to_string(i)));
    protocol.shared->localLbtLabelIs({fec, {100 + i}});
    protocol.shared->peerLbtLabelIs({{.lblSpaceValue = 1}, fec, {100 + i}});
  }
  protocol.scheduler->sliceIs(10);
  // The first pass copies 200 new bindings; the second starts on an empty table and has to remove
  // the same 200.
  for (const auto& shared : {protocol.shared, Lumo::make<LabelBindingTable>()}) {
    const auto labels = [&] { return protocol.consumed().bindings.size(); };
    const auto consumer = Kiv::machine<CommonLibConsumerSm>(shared, protocol.local, protocol.peers, protocol.scheduler);
    // Each turn of the loop runs one slice and compares the counts around it. The count falls in
    // the second pass, and size_t can't go below zero, hence the difference of maximum and
    // minimum.
    for (size_t before = labels(); protocol.scheduler->runNext(); before = labels())
      EXPECT_LE(std::max(before, labels()) - std::min(before, labels()), 10u);
    EXPECT_EQ(protocol.consumed(), published(*shared));
  }
}

}  // namespace
