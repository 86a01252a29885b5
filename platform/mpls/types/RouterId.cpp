/*
 * Packs IS-IS system ids into router ids, unpacks them, and prints router ids of any protocol.
 */
#include "platform/mpls/types/RouterId.h"

#include <algorithm>
#include <ostream>

#include "platform/trace/Arguments.h"

TRACE_BYTES_OF(Mpls::RouterId)

namespace Mpls {

RouterId RouterId::isis(const Routing::Isis::SystemId& systemId, uint16_t instance) {
  RouterId id{.protocol = Protocol::isis, .lblSpaceValue = instance};
  // The system id fills the first bytes and the rest stay zero, so equal system ids and instances
  // give equal router ids.
  std::ranges::copy(systemId.bytes, id.rtrIdValue.begin());
  return id;
}

Routing::Isis::SystemId RouterId::isisSystemId() const {
  Routing::Isis::SystemId systemId;
  std::copy_n(rtrIdValue.begin(), systemId.bytes.size(), systemId.bytes.begin());
  return systemId;
}

void RouterId::print(std::ostream& out) const {
  if (protocol == Protocol::isis) {
    out << isisSystemId().stringValue() << ':' << lblSpaceValue;
    return;
  }
  // LDP ids carry no family, so their bytes are printed as an IPv4 address.
  auto family = af == Zonet::AddressFamily::ipv6 ? af : Zonet::AddressFamily::ipv4;
  out << Zonet::IpGenAddr(family, rtrIdValue) << ':' << lblSpaceValue;
}

}  // namespace Mpls
