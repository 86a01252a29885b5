#include "platform/zonet/IpGenAddr.h"

#include <arpa/inet.h>

#include <charconv>

#include "platform/kiv/value/Errors.h"

namespace Zonet {

IpGenAddr::IpGenAddr(std::string_view text) {
  if (text.empty()) return;
  af_ = text.find(':') == text.npos ? AddressFamily::ipv4 : AddressFamily::ipv6;
  if (inet_pton(af_ == AddressFamily::ipv4 ? AF_INET : AF_INET6, std::string(text).c_str(), bytes_.data()) != 1) {
    throw Kiv::RangeError("'" + std::string(text) + "' is no IP address");
  }
}

std::string IpGenAddr::stringValue() const {
  char text[INET6_ADDRSTRLEN] = "";
  if (af_ == AddressFamily::ipv6) inet_ntop(AF_INET6, bytes_.data(), text, sizeof text);
  if (af_ != AddressFamily::ipv4) return text;
  char* end = text;  // by hand, because traces write many and inet_ntop takes its time
  for (int i = 0; i < 4; ++i) {
    end = std::to_chars(end, text + sizeof text, bytes_[i]).ptr;
    *end++ = '.';
  }
  return std::string(text, end - 1);
}

std::ostream& operator<<(std::ostream& out, const IpGenAddr& address) {
  return Kiv::write(out, address ? address.stringValue() : "none");
}

}  // namespace Zonet
