#pragma once
#include <algorithm>

#include "platform/zonet/MplsLabelStack.h"

namespace Zonet {

// A stack of no more labels than a via can put on. Index 0 is the bottom.
class BoundedMplsLabelStack : public DynamicMplsLabelStack {
 public:
  static constexpr uint32_t kMaxLabels = 13;
  using DynamicMplsLabelStack::DynamicMplsLabelStack;

  // Puts a label beneath the others. False, and no change, when the stack is full.
  [[nodiscard]] bool prepend(MplsLabel label) {
    if (size() >= kMaxLabels) return false;
    push_back(label);
    std::rotate(begin(), end() - 1, end());
    return true;
  }
};

}  // namespace Zonet
