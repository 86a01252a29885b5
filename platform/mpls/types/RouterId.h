#pragma once
#include "platform/routing/IsisSystemId.h"
#include "platform/zonet/IpGenAddr.h"

namespace Mpls {

KIV_ENUM(Protocol, uint8_t, none = 0, isis = 3, ospf = 5)

// A router that distributes labels, in 20 bytes. An LDP router has only its LSR id and its label space, neither
// protocol nor family. A router of an IGP has the number of the IGP's instance in place of the label space. The default
// stands for "no router".
struct RouterId {
  Protocol protocol = Protocol::none;
  Zonet::AddressFamily af = Zonet::AddressFamily::none;
  Zonet::IpGenAddr::Bytes rtrIdValue{};
  uint16_t lblSpaceValue = 0;
  KIV_FIELDS(Mpls::RouterId, protocol, af, rtrIdValue, lblSpaceValue)

  static constexpr bool kTracedAsBytes = true;

  static RouterId isis(const Routing::Isis::SystemId& systemId, uint16_t instance = 0);
  static RouterId ospf(const Zonet::IpGenAddr& address, uint16_t instance = 0) {
    return {Protocol::ospf, address.af(), address.bytes(), instance};
  }
  // A router that is known by an address alone, as the peers of BGP are.
  static RouterId fromAddress(const Zonet::IpGenAddr& address) {
    return {.af = address.af(), .rtrIdValue = address.bytes()};
  }

  Routing::Isis::SystemId isisSystemId() const;
  // The default address where the id has no family: for routers of LDP and IS-IS.
  Zonet::IpGenAddr ipGenAddr() const {
    return af == Zonet::AddressFamily::none ? Zonet::IpGenAddr() : Zonet::IpGenAddr(af, rtrIdValue);
  }

  size_t hash() const {
    return Zonet::IpGenAddr(af, rtrIdValue)
        .hash(static_cast<uint64_t>(protocol) << 24 | static_cast<uint64_t>(af) << 16 | lblSpaceValue);
  }
  // "2.2.2.2:0", or "1720.1600.9009:0"
  void print(std::ostream& out) const;
};

}  // namespace Mpls
