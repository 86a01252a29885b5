#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

namespace Testbed {

// Runs a test on the seeds 1 to `count`, up to the first that fails; its message says "SEED=17". With that in the
// environment only this seed runs. SEEDS=5000 asks for so many, from SEED on if that is given.
template <class Test>
void forEachSeed(uint32_t count, Test test) {
  const auto given = [](const char* name, uint32_t otherwise) {
    const char* value = std::getenv(name);
    return value ? static_cast<uint32_t>(std::stoul(value)) : otherwise;
  };
  const uint32_t first = given("SEED", 1), end = first + given("SEEDS", std::getenv("SEED") ? 1 : count);
  for (uint32_t seed = first; seed < end && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    std::mt19937 random(seed);
    test(random);
  }
}

// False when the environment has chosen the seeds, or a failure has cut them short: then a test can't count on meeting
// each of its cases.
inline bool usualSeeds() { return !std::getenv("SEED") && !std::getenv("SEEDS") && !testing::Test::HasFailure(); }

}  // namespace Testbed
