#include "platform/zonet/MplsLabel.h"

#include <ostream>

#include "platform/zonet/MplsLabelStack.h"

namespace Zonet {

std::ostream& operator<<(std::ostream& out, MplsLabel label) { return label ? out << label.value() : out << "none"; }

std::ostream& operator<<(std::ostream& out, const DynamicMplsLabelStack& stack) {
  if (stack.empty()) return out << "none";
  for (uint32_t i = stack.size(); i-- > 0;) out << stack[i] << (i ? "/" : "");
  return out;
}

}  // namespace Zonet
