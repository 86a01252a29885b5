#pragma once
#include "platform/routing/IsisSystemId.h"
#include "platform/zonet/IpGenAddr.h"

namespace Mpls {

KIV_ENUM(Protocol, uint8_t, none = 0, isis = 3, ospf = 5)

// A router that distributes labels, in 20 bytes. LDP routers are written without protocol and family: the LSR id and
// the label space. Those of an IGP have the number of its instance in place of the label space. The default stands for
// "no router" and is never stored.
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
  // Without a family the default address.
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
