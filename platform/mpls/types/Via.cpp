#include "platform/mpls/types/Via.h"

#include <algorithm>
#include <ostream>

namespace Mpls {

void Via::print(std::ostream& out) const {
  out << nextHop << ' ' << intf << ' ' << labelAction << ' ' << labelStack;
  if (weight != 1) out << " weight " << weight;
}

void ViaSet::viaIs(Via via) {
  auto place = std::lower_bound(vias_.begin(), vias_.end(), via);
  if (place != vias_.end() && *place == via) return;
  auto index = place - vias_.begin();
  vias_.push_back(std::move(via));
  std::rotate(vias_.begin() + index, vias_.end() - 1, vias_.end());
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
