/*
 * Packs a tunnel's type and index into one number, and prints that number in hexadecimal.
 */
#include "platform/tunnel/TunnelId.h"

#include <cstdio>
#include <ostream>

#include "platform/kiv/value/Errors.h"
#include "platform/trace/Arguments.h"

TRACE_BYTES_OF(Tunnel::TunnelTable::TunnelId)

namespace Tunnel::TunnelTable {

TunnelId TunnelId::convertToTunnelValue(TunnelType type, uint64_t index) {
  const uint64_t value = (static_cast<uint64_t>(type) << 44) + index;
  // The limit leaves five bits for the type: type 32 throws even with index 0.
  if (value >> 49)
    throw Kiv::RangeError(
        "Tunnel::TunnelTable::TunnelId::value < Tunnel::TunnelTable::TunnelId::minValue or > "
        "Tunnel::TunnelTable::TunnelId::maxValue not allowed");
  return {value};
}

void TunnelId::print(std::ostream& out) const {
  // Room for the longest text: "0x", 16 digits and the terminating null.
  char text[19];
  std::snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
  out << text;
}

}  // namespace Tunnel::TunnelTable
