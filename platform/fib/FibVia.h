#pragma once
#include "platform/zonet/IntfId.h"
#include "platform/zonet/IpGenAddr.h"

namespace Mpls {

// A next hop as the FIB knows it. The default stands for "no via".
struct FibVia {
  Zonet::IpGenAddr nextHop;
  Zonet::IntfId intf;
  uint32_t weight = 1;
  uint8_t flag = 0;
  KIV_FIELDS(Mpls::FibVia, nextHop, intf, weight, flag)

  size_t hash() const { return nextHop.hash(Kiv::mixHash(uint64_t{weight} << 8 | flag, intf.hash())); }
  // "10.0.1.2 Ethernet1", and " weight 2" unless that is 1.
  void print(std::ostream& out) const;
};

}  // namespace Mpls
