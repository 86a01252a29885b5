#pragma once
#include <random>

#include "platform/mpls/lfib/LfibStatus.h"

namespace Testbed {

// Adds, replaces or removes one entry of a small LFIB. Via sets mix vias of all types, one without a table included.
inline void changeLfib(Mpls::LfibStatus& lfib, std::mt19937& random,
                       Mpls::LFib::Source source = Mpls::LFib::Source::ldp) {
  using namespace Mpls;
  auto below = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  auto via = [&] {
    const auto type = static_cast<LfibViaType>(below(3) ? 1 + below(5) : below(17));
    return LfibViaKey{source, type, 1 + below(3)};
  };
  auto viaSet = [&] { return LfibViaSetKey{.id = 1 + below(6), .source = source}; };
  const bool remove = below(3) == 0;
  switch (below(4)) {
    case 3: {
      const LfibDot1qTagToVlanKey key{1 + below(2)};
      const auto tag = static_cast<uint16_t>(1 + below(3));
      if (!remove) return lfib.dot1qTagToVlanCollIs(key)->dot1qTagToVlanIdIs(tag, static_cast<uint16_t>(below(3)));
      if (below(3) == 0) return void(lfib.dot1qTagToVlanCollDel(key));
      if (const auto entry = lfib.dot1qTagToVlanColl(key)) entry->dot1qTagToVlanIdDel(tag);
      break;
    }
    case 0: {
      const RouteKey key = RouteKey::fromLabel(below(8));
      if (remove) return void(lfib.lfibRouteDel(key));
      lfib.lfibRouteIs(
          {.routeKey = key, .viaSetKey = viaSet(), .source = source, .metric = static_cast<RouteMetric>(below(2))});
      break;
    }
    case 1: {
      if (remove) return void(lfib.viaSetDel(viaSet()));
      LfibViaSet changed(viaSet());
      for (uint32_t count = below(4); count; --count) changed.viaKeyIs(changed.viaKeys(), via());
      for (uint32_t count = below(2); count; --count) changed.backupViaKeyIs(0, below(2) ? via() : LfibViaKey{});
      lfib.viaSetIs(changed);
      break;
    }
    default: {
      const LfibViaKey key = via();
      LfibStatus::viaTable(key.viaType, [&]<class Table>() {
        if (remove) return void(Table::del(lfib, key));
        typename Table::Before changed{.viaKey = key};
        if constexpr (requires { changed.dot1qTagToVlanKey; }) changed.dot1qTagToVlanKey = {below(3)};
        Table::is(lfib, changed);
      });
    }
  }
}

}  // namespace Testbed
