#pragma once
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/zonet/IntfId.h"

// The FECs of all benchmarks are numbered from 0, and each has its label.
namespace bench {

inline Zonet::IpGenAddr address(uint8_t net, uint32_t host) {
  return {Zonet::AddressFamily::ipv4,
          {net, static_cast<uint8_t>(host >> 16), static_cast<uint8_t>(host >> 8), static_cast<uint8_t>(host)}};
}
inline Zonet::IpGenAddr fecAddress(uint32_t i) { return address(10, i); }
inline Mpls::FwdEqvClass fec(uint32_t i) { return Zonet::IpGenPrefix(fecAddress(i)); }
inline uint32_t label(uint32_t i) { return 16 + i; }

inline const Zonet::IntfId kEthernet1("Ethernet1");

}  // namespace bench
