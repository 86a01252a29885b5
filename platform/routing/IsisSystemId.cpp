/*
 * Hashes an IS-IS system id and writes it as text, in groups of four hex digits.
 */
#include "platform/routing/IsisSystemId.h"

#include <ostream>

namespace Routing::Isis {

size_t SystemId::hash() const {
  uint64_t number = 0;
  for (const uint8_t byte : bytes) number = number << 8 | byte;
  return Kiv::mixHash(0, number);
}

std::string SystemId::stringValue() const {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string text;
  for (size_t i = 0; i < bytes.size(); ++i) {
    // A dot precedes each even byte but the first: 00 01 00 02 00 03 becomes 0001.0002.0003.
    if (i > 0 && i % 2 == 0) text += '.';
    text += kDigits[bytes[i] >> 4];
    text += kDigits[bytes[i] & 0xf];
  }
  return text;
}

void SystemId::print(std::ostream& out) const { out << stringValue(); }

}  // namespace Routing::Isis
