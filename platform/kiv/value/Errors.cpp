/*
 * Builds the message of a failed range check from the type's name.
 */
#include "platform/kiv/value/Errors.h"

namespace Kiv {

void refuseRange(const char* type) {
  std::string name = type;
  throw RangeError(name + "::value < " + name + "::min or > " + name + "::max not allowed");
}

}  // namespace Kiv
