/*
 * Writes label routes into the LFIB of one agent from the bottom up. Each step returns the key
 * that the next one needs: a via's key goes into a via set, and the set's key into a route. Built
 * in this order, a route names only what is already written. The source is put into the keys here,
 * so callers choose just the numbers.
 */
#pragma once
#include <vector>

#include "testbed/Router.h"

namespace Testbed {

// The agents that make their label routes themselves, by the names of their LFIBs.
inline constexpr std::pair<const char*, Mpls::LFib::Source> kLfibProducers[] = {
    {"gribi", Mpls::LFib::Source::ribInjection},
    {"bgpL2Evpn", Mpls::LFib::Source::bgpL2Evpn},
    {"bgpL3Vpn", Mpls::LFib::Source::bgpL3Vpn},
    {"rsvp", Mpls::LFib::Source::rsvp},
    {"rsvpAlt", Mpls::LFib::Source::rsvpAlternate},
    {"pseudowire", Mpls::LFib::Source::pseudowire},
    {"mldp", Mpls::LFib::Source::mldp},
    {"srtepolicy", Mpls::LFib::Source::srTePolicy},
    {"srp2mp", Mpls::LFib::Source::srP2mp}};

// Plays such an agent, entry by entry:
//
//   const LfibProducer mldp(router, "mldp", Source::mldp);
//   const auto via = mldp.viaIs(LfibViaType::vlan, 1, LfibVlanVia{.vlanId = 7});
//   mldp.routeIs(100, mldp.viaSetIs(1, {via}));
struct LfibProducer {
  // The name picks the LFIB and the source marks its entries. They are passed separately, so they
  // should be a pair from kLfibProducers.
  LfibProducer(const Router& router, const std::string& agent, Mpls::LFib::Source itsSource)
      : lfib(router.lfibOf(agent)), source(itsSource) {}

  // The via must be of the type's table.
  template <class Via>
  Mpls::LfibViaKey viaIs(Mpls::LfibViaType type, uint32_t index, Via via) const {
    // Replaces any key that the caller has put into the via.
    via.viaKey = {source, type, index};
    // The table is found by the C++ type of the via, while the type argument only enters the key.
    // viaDel() goes by the key, so a wrong type would make it look in another table.
    Mpls::LfibStatus::viaTables([&]<class Table>() {
      if constexpr (std::is_same_v<typename Table::Before, Via>) Table::is(*lfib, via);
    });
    return via.viaKey;
  }
  void viaDel(const Mpls::LfibViaKey& key) const {
    // Via sets that name this via are not touched.
    Mpls::LfibStatus::viaTable(key.viaType, [&]<class Table>() { Table::del(*lfib, key); });
  }
  Mpls::LfibViaSetKey viaSetIs(uint32_t id, const std::vector<Mpls::LfibViaKey>& vias,
                               Mpls::LfibViaSetType type = Mpls::LfibViaSetType::unicast) const {
    Mpls::LfibViaSet viaSet({id, source, type});
    // Appends each via at the current count, so the order of the vector is kept. The set is filled
    // locally and written once, so it is never seen half built.
    for (const Mpls::LfibViaKey& via : vias) viaSet.viaKeyIs(viaSet.viaKeys(), via);
    lfib->viaSetIs(viaSet);
    return viaSet.key();
  }
  Mpls::LfibViaSetKey multicastViaSetIs(uint32_t id, const std::vector<Mpls::LfibViaKey>& vias) const {
    return viaSetIs(id, vias, Mpls::LfibViaSetType::multicast);
  }
  void routeIs(Zonet::MplsLabel label, const Mpls::LfibViaSetKey& viaSet) const {
    lfib->lfibRouteIs({.routeKey = {label}, .viaSetKey = viaSet, .source = source});
  }
  void tagIs(uint32_t dot1qKey, uint16_t tag, uint16_t vlan) const {
    // Enters a single pair, so each tag takes its own call.
    lfib->dot1qTagToVlanCollIs({dot1qKey})->dot1qTagToVlanIdIs(tag, vlan);
  }

  const Ptr<Mpls::LfibStatus> lfib;
  const Mpls::LFib::Source source;
};

}  // namespace Testbed
