#pragma once
#include <malloc.h>

#include "platform/mpls/types/FwdEqvClass.h"

// The FECs of all benchmarks, and what is measured beside the time.
namespace bench {

inline Zonet::IpGenAddr address(uint8_t net, uint32_t host) {
  return {Zonet::AddressFamily::ipv4,
          {net, static_cast<uint8_t>(host >> 16), static_cast<uint8_t>(host >> 8), static_cast<uint8_t>(host)}};
}
inline Zonet::IpGenAddr fecAddress(uint32_t i) { return address(10, i); }
inline Mpls::FwdEqvClass fec(uint32_t i) { return Zonet::IpGenPrefix(fecAddress(i)); }

// For differences, which may be below 0.
inline double bytesInUse() {
  const auto info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd);
}

}  // namespace bench
