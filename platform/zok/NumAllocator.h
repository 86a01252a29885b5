#pragma once
#include "platform/kiv/Attributes.h"

namespace Zok {

// Hands out the numbers from 0 to a maximum in turn, and starts again with those that are free by then. So a number
// that has come back rests as long as it can, and whoever still remembers it does not take it for its next user.
class NumAllocator {
 public:
  explicit NumAllocator(uint32_t max) : max_(max) {}

  // Some number must be free.
  uint32_t getNumber() {
    while (used_.find(next_)) continueAfter(next_);
    const uint32_t number = used_.insert({next_})->k;
    continueAfter(number);
    return number;
  }
  void releaseNumber(uint32_t number) { used_.take(number); }
  // Leaves out the numbers up to this one for this round, if they are still to come.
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
