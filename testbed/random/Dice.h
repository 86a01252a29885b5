#pragma once
#include <iterator>
#include <random>

// Players that say anything, in any order, for the randomised tests of the whole agent.
//
// Each has a small vocabulary, which a test may exchange or extend, so that its changes meet each other and those of
// the other players. change...() makes one change. It may be called inside a notice, also one of its own making.
// Where the agent rightly goes by history, such as while an id names nothing, mend() ends that state.
namespace Testbed {

struct Dice {
  uint32_t below(size_t end) const { return static_cast<uint32_t>(random() % end); }
  bool oneIn(uint32_t n) const { return below(n) == 0; }
  const auto& any(const auto& things) const { return things[below(std::size(things))]; }

  std::mt19937& random;
};

}  // namespace Testbed
