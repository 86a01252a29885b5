/*
 * Checks prefixes and converts them from and to text, leaving the address part to IpGenAddr.
 */
#include "platform/zonet/IpGenPrefix.h"

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Number.h"
#include "platform/trace/Arguments.h"

TRACE_BYTES_OF(Zonet::IpGenPrefix)

namespace Zonet {

IpGenPrefix::IpGenPrefix(const IpGenAddr& address, uint8_t len) : address_(address), len_(len) {
  // Without a family bits() is 0, so only length 0 passes.
  Kiv::checkRange(len, 0, address.bits(), "Zonet::IpGenPrefix::len");
}

IpGenPrefix::IpGenPrefix(std::string_view text) {
  auto slash = text.find('/');
  IpGenAddr address(text.substr(0, slash));
  uint8_t len = address.bits();
  if (slash != text.npos && (!Kiv::textToNumber(text.substr(slash + 1), len) || !address))
    throw Kiv::RangeError("'" + std::string(text) + "' is no IP prefix");
  *this = IpGenPrefix(address, len);
}

std::string IpGenPrefix::stringValue() const {
  return *this ? address_.stringValue() + "/" + std::to_string(len_) : std::string();
}

std::ostream& operator<<(std::ostream& out, const IpGenPrefix& prefix) {
  return Kiv::write(out, prefix ? prefix.stringValue() : "none");
}

}  // namespace Zonet
