#pragma once
#include "platform/zonet/IpGenAddr.h"

namespace Ldp {

// An LDP router, or one of its label spaces. The default stands for "none".
struct LdpIdentifier {
  Zonet::IpGenAddr::Bytes lsrId{};
  uint16_t lblSpace = 0;
  KIV_FIELDS(Ldp::LdpIdentifier, lsrId, lblSpace)

  // "2.2.2.2:0"
  void print(std::ostream& out) const;
};

}  // namespace Ldp
