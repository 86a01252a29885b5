#pragma once
#include "platform/kiv/value/SmallArray.h"
#include "platform/zonet/MplsLabel.h"

namespace Zonet {

// A stack of labels of any length in 16 bytes. Index 0 is the bottom, the innermost label. Nearly all stacks have one
// label; up to two need no further memory. The key of a label binding contains its stack.
class DynamicMplsLabelStack : public Kiv::SmallArray<MplsLabel, 2> {
 public:
  using SmallArray::SmallArray;

  // "No label" when the stack is empty.
  MplsLabel top() const { return empty() ? MplsLabel() : back(); }
  // The stack must not be empty.
  void topIs(MplsLabel label) { back() = label; }
  // The labels from the top down, "200/300".
  std::string traceText() const;
};

std::ostream& operator<<(std::ostream&, const DynamicMplsLabelStack&);

// What a via does with the labels of a packet.
struct MplsLabelOperation {
  MplsLabelAction action = MplsLabelAction::none;
  bool entropyLabel = false;  // also push an entropy label and its indicator, below labelStack
  DynamicMplsLabelStack labelStack;
  KIV_FIELDS(Zonet::MplsLabelOperation, action, entropyLabel, labelStack)
};

}  // namespace Zonet
