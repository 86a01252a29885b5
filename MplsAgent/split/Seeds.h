#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

namespace MplsAgent {

// Runs a randomised test on the seeds 1 to `count`, up to the first that fails; its message says "SEED=17". With that
// in the environment only this seed runs.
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

}  // namespace MplsAgent
