/*
 * Wraps the raw bytes of lsrId as an IPv4 address to print them.
 */
#include "platform/protocols/LdpIdentifier.h"

#include <ostream>

namespace Ldp {

void LdpIdentifier::print(std::ostream& out) const {
  out << Zonet::IpGenAddr(Zonet::AddressFamily::ipv4, lsrId) << ':' << lblSpace;
}

}  // namespace Ldp
