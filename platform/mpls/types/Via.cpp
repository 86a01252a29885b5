#include "platform/mpls/types/Via.h"

#include <ostream>

namespace Mpls {

void Via::print(std::ostream& out) const {
  out << nextHop << ' ' << intf << ' ' << labelAction << ' ' << labelStack;
  if (weight != 1) out << " weight " << weight;
}

std::ostream& operator<<(std::ostream& out, const ViaSet& set) {
  const char* between = "";
  for (const Via& via : set.via()) {
    out << between;
    via.print(out);
    between = ", ";
  }
  return out;
}

}  // namespace Mpls
