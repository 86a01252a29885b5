/*
 * Prints the name of a VRF as its plain text.
 */
#include "platform/routing/VrfName.h"

#include <ostream>

namespace L3 {

std::ostream& operator<<(std::ostream& out, const VrfName& name) { return out << name.stringValue(); }

}  // namespace L3
