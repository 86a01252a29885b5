/*
 * Makes one random change per call: to a route, a via set, a tag collection or a via. Keys come
 * from tiny ranges, so successive calls keep hitting the same entries and replace or remove what
 * earlier ones made. References are not checked, so a route may name an absent via set, and a set
 * an absent via. The draws come from the caller's generator, so the same seed and starting state
 * repeat the same changes.
 */
#pragma once

#include "platform/mpls/lfib/LfibStatus.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// Adds, replaces or removes one entry of a small LFIB. Via sets mix vias of all types, one without a table included.
inline void changeLfib(Mpls::LfibStatus& lfib, std::mt19937& random,
                       Mpls::LFib::Source source = Mpls::LFib::Source::ldp) {
  using namespace Mpls;
  const Dice dice{random};
  // Two draws in three take a type from 1 to 5, the rest any from 0 to 16.
  auto via = [&] {
    const auto type = static_cast<LfibViaType>(dice.below(3) ? 1 + dice.below(5) : dice.below(17));
    return LfibViaKey{source, type, 1 + dice.below(3)};
  };
  auto viaSet = [&] { return LfibViaSetKey{.id = 1 + dice.below(6), .source = source}; };
  const bool remove = dice.below(3) == 0;
  switch (dice.below(4)) {
    case 0: {
      const RouteKey key = RouteKey::fromLabel(dice.below(8));
      if (remove) return void(lfib.lfibRouteDel(key));
      // Members in braces are initialized from left to right, which fixes the order of the draws.
      lfib.lfibRouteIs({.routeKey = key,
                        .viaSetKey = viaSet(),
                        .source = source,
                        .metric = static_cast<RouteMetric>(dice.below(2))});
      break;
    }
    case 1: {
      if (remove) return void(lfib.viaSetDel(viaSet()));
      LfibViaSet changed(viaSet());
      // Writing at the current count appends. No vias at all is a possible outcome.
      for (uint32_t count = dice.below(4); count; --count) changed.viaKeyIs(changed.viaKeys(), via());
      for (uint32_t count = dice.below(2); count; --count)
        changed.backupViaKeyIs(0, dice.below(2) ? via() : LfibViaKey{});
      lfib.viaSetIs(changed);
      break;
    }
    case 3: {
      const LfibDot1qTagToVlanKey key{1 + dice.below(2)};
      const auto tag = static_cast<uint16_t>(1 + dice.below(3));
      if (!remove) return lfib.dot1qTagToVlanCollIs(key)->dot1qTagToVlanIdIs(tag, static_cast<uint16_t>(dice.below(3)));
      if (dice.below(3) == 0) return void(lfib.dot1qTagToVlanCollDel(key));
      if (const auto entry = lfib.dot1qTagToVlanColl(key)) entry->dot1qTagToVlanIdDel(tag);
      break;
    }
    // Only 2 gets here.
    default: {
      const LfibViaKey key = via();
      LfibStatus::viaTable(key.viaType, [&]<class Table>() {
        if (remove) return void(Table::del(lfib, key));
        typename Table::Before changed{.viaKey = key};
        // Only some via types have this member. Key 0 is never among the collections made above,
        // which use 1 and 2.
        if constexpr (requires { changed.dot1qTagToVlanKey; }) changed.dot1qTagToVlanKey = {dice.below(3)};
        Table::is(lfib, changed);
      });
    }
  }
}

}  // namespace Testbed
