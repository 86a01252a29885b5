/*
 * Prints vias for people to read, leaving out optional parts that hold their defaults.
 */
#include "platform/mpls/types/Via.h"

#include <ostream>

namespace Mpls {

void Via::print(std::ostream& out) const {
  out << nextHop << ' ' << intf << ' ' << labelAction << ' ' << labelStack;
  if (weight != 1) out << " weight " << weight;
  if (nexthopGroupName) out << " group " << nexthopGroupName.stringValue();
  // Without a bgpPeer, the next hop is the tracked peer.
  if (trackBgpPeer) out << " tracking " << (bgpPeer ? bgpPeer.stringValue() : nextHop.stringValue());
}

std::ostream& operator<<(std::ostream& out, const ViaSet& set) {
  // Empty before the first via, so no comma leads; an empty set prints nothing.
  const char* between = "";
  for (const Via& via : set.via()) {
    out << between;
    via.print(out);
    between = ", ";
  }
  return out;
}

}  // namespace Mpls
