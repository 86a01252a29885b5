#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

#include "platform/mpls/lfib/LfibStatus.h"

// For randomised tests.

namespace MplsAgent {

// Runs a test on the seeds 1 to `count`, up to the first that fails; its message says "SEED=17". With that in the
// environment only this seed runs.
template <class Test>
void forEachSeed(uint32_t count, Test test) {
  const char* only = std::getenv("SEED");
  const uint32_t first = only ? static_cast<uint32_t>(std::stoul(only)) : 1;
  for (uint32_t seed = first; seed <= (only ? first : count) && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    std::mt19937 random(seed);
    test(random);
  }
}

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

}  // namespace MplsAgent
