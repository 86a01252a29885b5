#pragma once
#include <vector>

#include "platform/fib/FibVia.h"
#include "platform/fib/ForwardingStatus.h"
#include "testbed/Text.h"

namespace Testbed {

// 10.0.1.n on Ethernetn.
inline Mpls::FibVia nextHop(int n) {
  return {Zonet::IpGenAddr(text("10.0.1.", n)), Zonet::IntfId(text("Ethernet", n))};
}

// An adjacency of the FIB with these next hops, all primary and without labels.
inline Memtab::Fib::Fec adjacencyOver(Memtab::Fib::FecId id, const std::vector<Mpls::FibVia>& vias, bool ucmp = false) {
  Memtab::Fib::Fec adjacency{.fecId = id, .ucmpEligible = ucmp};
  for (const Mpls::FibVia& via : vias) adjacency.via.push_back({via.nextHop, via.intf});
  return adjacency;
}

}  // namespace Testbed
