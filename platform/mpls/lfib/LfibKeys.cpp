/*
 * Holds the LFIB keys to their size and prints them as text.
 */
#include "platform/mpls/lfib/LfibKeys.h"

#include <ostream>

namespace Mpls {

// A new field or a wider enum that no longer fits into 8 bytes stops the build here.
static_assert(sizeof(LfibViaKey) == 8 && sizeof(LfibViaSetKey) == 8);

void LfibViaKey::print(std::ostream& out) const { out << source << ' ' << viaType << ' ' << index; }

void LfibViaSetKey::print(std::ostream& out) const { out << source << (isMulticast() ? " multicast " : " ") << id; }

}  // namespace Mpls
