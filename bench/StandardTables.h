#pragma once
#include <unordered_map>

#include "bench/Fecs.h"
#include "platform/mpls/lfib/LfibStatus.h"

// The label routes of many FECs, and what they take in the standard library's tables: a route, a via set and a via
// each, put there by who knows all their keys. The measure for whatever does real work for them.
namespace bench {

// As from a label distribution protocol, which knows another outgoing label for each FEC.
inline Mpls::LfibMplsVia via(uint32_t i) {
  return {.labelStack = {label(i)},
          .intf = kEthernet1,
          .nextHop = address(1, i % 8),
          .labelAction = Zonet::MplsLabelAction::swap,
          .payloadType = Mpls::PayloadType::automatic,
          .code = 2};
}

struct StandardTables {
  std::unordered_map<Mpls::RouteKey, Mpls::LfibRoute> routes;
  std::unordered_map<Mpls::LfibViaSetKey, Mpls::LfibViaSet> viaSets;
  std::unordered_map<Mpls::LfibViaKey, Mpls::LfibMplsVia> vias;

  void add(uint32_t i) {
    constexpr auto kSource = Mpls::LFib::Source::ldp;
    Mpls::LfibMplsVia only = via(i);
    only.viaKey = {kSource, Mpls::LfibViaType::mpls, i + 1};
    Mpls::LfibViaSet viaSet(Mpls::LfibViaSetKey{i + 1, kSource});
    viaSet.viaKeyIs(0, only.viaKey);
    const auto key = Mpls::RouteKey::fromLabel(label(i));
    vias.emplace(only.viaKey, only);
    routes.emplace(key, Mpls::LfibRoute{key, viaSet.key(), kSource, fec(i), 1});
    viaSets.emplace(viaSet.key(), std::move(viaSet));
  }
  bool holds(uint32_t count) const { return routes.size() == count; }
};

}  // namespace bench
