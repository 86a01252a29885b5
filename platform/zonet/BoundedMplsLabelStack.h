#pragma once

#include "platform/zonet/MplsLabelStack.h"

namespace Zonet {

// The label stack of a via, which can push at most kMaxLabels labels. Only prepend() keeps to that limit; what is
// inherited, such as push_back(), doesn't. Index 0 is the bottom.
class BoundedMplsLabelStack : public DynamicMplsLabelStack {
 public:
  static constexpr uint32_t kMaxLabels = 13;
  using DynamicMplsLabelStack::DynamicMplsLabelStack;

  // Puts a label beneath the others. False, and no change, when the stack is full.
  [[nodiscard]] bool prepend(MplsLabel label) {
    if (size() >= kMaxLabels) return false;
    insert(begin(), label);
    return true;
  }
};

}  // namespace Zonet
