#pragma once
#include "platform/zonet/IpGenAddr.h"

namespace Mpls {

KIV_ENUM(Protocol, uint8_t, none = 0, isis = 3, ospf = 5)

// A router that distributes labels, in 20 bytes. LDP routers are written without protocol and family: the LSR id and
// the label space. The default stands for "no router" and is never stored.
struct RouterId {
  Protocol protocol = Protocol::none;
  Zonet::AddressFamily af = Zonet::AddressFamily::none;
  Zonet::IpGenAddr::Bytes rtrIdValue{};
  uint16_t lblSpaceValue = 0;
  KIV_FIELDS(Mpls::RouterId, protocol, af, rtrIdValue, lblSpaceValue)

  size_t hash() const {
    return Zonet::IpGenAddr(af, rtrIdValue)
        .hash(static_cast<uint64_t>(protocol) << 24 | static_cast<uint64_t>(af) << 16 | lblSpaceValue);
  }
  // "2.2.2.2:0"
  void print(std::ostream& out) const;
};

}  // namespace Mpls
