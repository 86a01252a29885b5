/*
 * Writes labels and label stacks as text for streams and traces.
 */
#include "platform/zonet/MplsLabel.h"

#include <ostream>

#include "platform/trace/Arguments.h"
#include "platform/zonet/MplsLabelStack.h"

TRACE_BYTES_OF(Zonet::MplsLabel)

namespace Zonet {

std::ostream& operator<<(std::ostream& out, MplsLabel label) { return label ? out << label.value() : out << "none"; }

std::string DynamicMplsLabelStack::traceText() const {
  std::string text = empty() ? "none" : "";
  // Goes from the highest index down to 0, the bottom: 16 at index 0 and 17 at index 1 give
  // "17/16".
  for (uint32_t i = size(); i-- > 0;) {
    const MplsLabel label = (*this)[i];
    text.append(label ? std::to_string(label.value()) : "none").append(i ? "/" : "");
  }
  return text;
}

std::ostream& operator<<(std::ostream& out, const DynamicMplsLabelStack& stack) { return out << stack.traceText(); }

}  // namespace Zonet
