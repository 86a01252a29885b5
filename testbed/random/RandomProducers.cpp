/*
 * Changes the label routes, via sets, vias and tag mappings of a few producers at random, along
 * with the tables of the debug LFIB. Each change() makes one small step and doesn't look at
 * whether the things it names exist, so routes without a via set and via sets without vias are
 * normal in between. mend() then fills those gaps and leaves each label in one debug table at
 * most. Both draw from the generator given to the constructor, so adding or moving a draw alters
 * the whole sequence that follows for a given seed.
 */
#include "testbed/random/RandomProducers.h"

#include <algorithm>
#include <array>
#include <set>

namespace Testbed {

using namespace Mpls;

// Calls f<Table>() for each table of the debug LFIB that gives routes.
static void debugTables(auto f) {
  // The order counts in mend(): a label found in several tables stays in the one visited first.
  // With label 100 in the ipLookup and the vlan table, the ipLookup entry survives.
  f.template operator()<LfibCorestoreStatus::ipLookupViaAttr>();
  f.template operator()<LfibCorestoreStatus::vlanViaAttr>();
  f.template operator()<LfibCorestoreStatus::vlanFloodViaAttr>();
  f.template operator()<LfibCorestoreStatus::ethernetSegmentFilterViaAttr>();
  f.template operator()<LfibCorestoreStatus::extFecViaAttr>();
}

RandomProducers::RandomProducers(const Router& router, std::mt19937& numbers)
    : Dice{numbers}, debug_(router.central<LfibCorestoreStatus>("mpls/debug/lfib")) {
  // The shuffle works in place, hence the copy. Taking the first four of it never picks an entry
  // twice, but needs a list of at least four.
  auto all = std::to_array(kLfibProducers);
  std::ranges::shuffle(all, random);
  for (const auto& [agent, source] : std::span(all).first(4)) producers_.emplace_back(router, agent, source);
}

void RandomProducers::change() { oneIn(6) ? changeDebugLfib() : change(any(producers_)); }

void RandomProducers::change(const LfibProducer& producer) {
  LfibStatus& lfib = *producer.lfib;
  const LfibViaSetKey viaSet = anyViaSet(producer);
  const LfibDot1qTagToVlanKey tags = anyTags(producer);
  const auto tag = static_cast<uint16_t>(below(3));
  // One draw decides, and the bounds add up: 17 fails all tests up to 16 and lands in the branch
  // for vias.
  const uint32_t what = below(24);
  if (what < 6) return producer.routeIs(any(labels), viaSet);
  if (what < 9) return void(lfib.lfibRouteDel({any(labels)}));
  if (what < 10) return lfib.lfibRouteDelAll();
  if (what < 15) return void(producer.viaSetIs(viaSet.id, someVias(producer), viaSet.viaSetType));
  if (what < 16) return void(lfib.viaSetDel(viaSet));
  if (what < 20) {
    // The draw is the same for the whole list, so 16 to 18 write all its vias and 19 deletes them
    // all. An empty list changes nothing.
    for (const LfibViaKey& via : someVias(producer)) what < 19 ? viaIs(producer, via) : producer.viaDel(via);
    return;
  }
  if (what < 22) return producer.tagIs(tags.value, tag, static_cast<uint16_t>(below(3)));
  oneIn(2) ? void(lfib.dot1qTagToVlanCollDel(tags)) : void(lfib.dot1qTagToVlanCollIs(tags)->dot1qTagToVlanIdDel(tag));
}

void RandomProducers::changeDebugLfib() {
  const Zonet::MplsLabel label = any(labels);
  const auto vlan = static_cast<uint16_t>(below(3));
  // Values 0 to 4 write one entry without a look at the other tables, so a label can end up in
  // several. The rest, 5 to 7, go on to the deletes.
  const uint32_t what = below(8);
  if (what < 1) return debug_->ipLookupViaIs({label, "red", PayloadType::ipv4_});
  if (what < 2) return debug_->vlanViaIs({label, vlan});
  if (what < 3) return debug_->vlanFloodViaIs({label, vlan});
  if (what < 4) return debug_->ethernetSegmentFilterViaIs({label, Zonet::IntfId("Ethernet1")});
  if (what < 5) return debug_->extFecViaIs({label, {below(3)}, Zonet::MplsLabelAction::pop});
  debugTables([&]<class Table>() {
    // Rolled anew for each table, so an entry for the label can outlive this.
    if (!oneIn(4)) Table::del(*debug_, label);
  });
}

void RandomProducers::mend() {
  for (const LfibProducer& producer : producers_) {
    // Via sets come before vias, because a via set made here may itself name vias that don't exist
    // yet. The loop below picks those up.
    for (const LfibRoute& route : producer.lfib->lfibRoute())
      if (!producer.lfib->viaSetHas(route.viaSetKey))
        producer.viaSetIs(route.viaSetKey.id, someVias(producer), route.viaSetKey.viaSetType);
    for (const LfibViaSet& viaSet : producer.lfib->viaSet())
      for (const LfibViaKey& via : viaSet.viaKey())
        LfibStatus::viaTable(via.viaType, [&]<class Table>() {
          if (!Table::read(*producer.lfib, via)) viaIs(producer, via);
        });
  }
  std::set<Zonet::MplsLabel> taken;
  debugTables([&]<class Table>() {
    for (const auto& entry : Table::of(*debug_))
      if (!taken.insert(entry.label).second) Table::del(*debug_, entry.label);
  });
  // An entry that went has taken its label's route along.
  debugTables([&]<class Table>() {
    // Each label is in one table at most by now, but the set doesn't say which, so all tables are
    // asked.
    for (const Zonet::MplsLabel label : taken)
      if (const auto entry = Table::find(*debug_, label)) Table::del(*debug_, label), Table::is(*debug_, *entry);
  });
}

LfibViaSetKey RandomProducers::anyViaSet(const LfibProducer& producer) const {
  return {below(3), producer.source, oneIn(3) ? LfibViaSetType::multicast : LfibViaSetType::unicast};
}

// Now and then of types that belong into different outputs, or that have no table.
std::vector<LfibViaKey> RandomProducers::someVias(const LfibProducer& producer) const {
  constexpr LfibViaType kUsual[] = {LfibViaType::mpls, LfibViaType::ipLookup, LfibViaType::multicastIpLookup};
  std::vector<LfibViaKey> vias;
  // Two times in three there is exactly one via, otherwise zero to three. Keys aren't compared, so
  // one can appear twice.
  for (uint32_t count = oneIn(3) ? below(4) : 1; count; --count)
    vias.push_back({producer.source, oneIn(2) ? any(kUsual) : static_cast<LfibViaType>(below(17)), below(2)});
  return vias;
}

// Nobody arbitrates between sources that use one key.
LfibDot1qTagToVlanKey RandomProducers::anyTags(const LfibProducer& producer) const {
  // The factor keeps sources apart: source 3 gets 30 or 31, source 4 gets 40 or 41. The draw must
  // stay below 10 for that.
  return {10 * static_cast<uint32_t>(producer.source) + below(2)};
}

void RandomProducers::viaIs(const LfibProducer& producer, const LfibViaKey& key) const {
  LfibStatus::viaTable(key.viaType, [&]<class Table>() {
    typename Table::Before via{key};
    // Tables differ in the fields of their vias. Each test is settled at compile time for the
    // table at hand, and fields not listed here keep their defaults.
    if constexpr (requires { via.vrfName; }) via.vrfName = oneIn(2) ? "red" : "blue";
    if constexpr (requires { via.payloadType; }) via.payloadType = static_cast<PayloadType>(below(6));
    if constexpr (requires { via.vlanId; }) via.vlanId = static_cast<uint16_t>(below(3));
    if constexpr (requires { via.dot1qTagToVlanKey; }) via.dot1qTagToVlanKey = anyTags(producer);
    Table::is(*producer.lfib, via);
  });
}

}  // namespace Testbed
