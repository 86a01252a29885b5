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
    const auto type = static_cast<LfibViaType>(below(3) ? 1 + below(3) : below(17));
    return LfibViaKey{source, type, 1 + below(3)};
  };
  auto viaSet = [&] { return LfibViaSetKey{.id = 1 + below(6), .source = source}; };
  const bool remove = below(3) == 0;
  switch (below(3)) {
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
        if (remove)
          Table::del(lfib, key);
        else
          Table::is(lfib, {.viaKey = key});
      });
    }
  }
}

}  // namespace Testbed
