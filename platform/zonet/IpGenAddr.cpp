/*
 * Converts addresses from and to text through inet_pton() and inet_ntop(), with any colon in the
 * text selecting IPv6.
 */
#include "platform/zonet/IpGenAddr.h"

#include <arpa/inet.h>

#include "platform/kiv/value/Errors.h"
#include "platform/trace/Arguments.h"

TRACE_BYTES_OF(Zonet::IpGenAddr)

namespace Zonet {

IpGenAddr::IpGenAddr(std::string_view text) {
  if (text.empty()) return;
  af_ = text.find(':') == text.npos ? AddressFamily::ipv4 : AddressFamily::ipv6;
  // The copy supplies the terminating zero that inet_pton() needs and a string_view may lack.
  if (inet_pton(af_ == AddressFamily::ipv4 ? AF_INET : AF_INET6, std::string(text).c_str(), bytes_.data()) != 1) {
    throw Kiv::RangeError("'" + std::string(text) + "' is no IP address");
  }
}

std::string IpGenAddr::stringValue() const {
  // Starts empty, so an address without a family gives "".
  char text[INET6_ADDRSTRLEN] = "";
  if (bits()) inet_ntop(af_ == AddressFamily::ipv4 ? AF_INET : AF_INET6, bytes_.data(), text, sizeof text);
  return text;
}

std::ostream& operator<<(std::ostream& out, const IpGenAddr& address) {
  return Kiv::write(out, address ? address.stringValue() : "none");
}

}  // namespace Zonet
