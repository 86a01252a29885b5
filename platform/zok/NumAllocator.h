#pragma once
#include "platform/kiv/Attributes.h"

namespace Zok {

// Hands out the numbers from 0 to a maximum in turn, then begins again at 0 and leaves out those in use. So a released
// number is used again as late as possible: a reader that has not yet heard of its release would take the new user for
// the former one.
class NumAllocator {
 public:
  explicit NumAllocator(uint32_t max) : max_(max) {}

  // At least one number must be free: otherwise the search for one never ends.
  uint32_t getNumber() {
    while (used_.find(next_)) continueAfter(next_);
    const uint32_t number = used_.insert({next_})->k;
    continueAfter(number);
    return number;
  }
  void releaseNumber(uint32_t number) { used_.take(number); }
  // Makes getNumber() go on with the number after this one, unless it is past that already. For numbers that an earlier
  // run of the agent has given out.
  void skipPast(uint32_t number) {
    if (number >= next_) continueAfter(number);
  }

 private:
  void continueAfter(uint32_t number) { next_ = number < max_ ? number + 1 : 0; }

  const uint32_t max_;
  uint32_t next_ = 0;
  Kiv::Set<uint32_t> used_;
};

}  // namespace Zok
