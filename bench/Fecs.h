#pragma once
#include <malloc.h>

#include <algorithm>
#include <cstdlib>

#include "platform/mpls/types/FwdEqvClass.h"

// The FECs of all benchmarks, and what is measured beside the time.
namespace bench {

inline Zonet::IpGenAddr address(uint8_t net, uint32_t host) {
  return {Zonet::AddressFamily::ipv4,
          {net, static_cast<uint8_t>(host >> 16), static_cast<uint8_t>(host >> 8), static_cast<uint8_t>(host)}};
}
inline Zonet::IpGenAddr fecAddress(uint32_t i) { return address(10, i); }
inline Mpls::FwdEqvClass fec(uint32_t i) { return Zonet::IpGenPrefix(fecAddress(i)); }

// The size of a case. BENCH_SMALL=1 in the environment makes it a hundredth: enough for its checks.
inline uint32_t size(uint32_t full) { return std::getenv("BENCH_SMALL") ? std::max(full / 100, 1u) : full; }

// For differences, which may be below 0.
inline double bytesInUse() {
  const auto info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd);
}

}  // namespace bench
