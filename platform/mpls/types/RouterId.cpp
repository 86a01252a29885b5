#include "platform/mpls/types/RouterId.h"

#include <ostream>

namespace Mpls {

void RouterId::print(std::ostream& out) const {
  auto family = af == Zonet::AddressFamily::ipv6 ? af : Zonet::AddressFamily::ipv4;
  out << Zonet::IpGenAddr(family, rtrIdValue) << ':' << lblSpaceValue;
}

}  // namespace Mpls
