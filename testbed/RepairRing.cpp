/*
 * Writes the ring into the tables of R1's IGP, FIB and hardware. The constructor only sets up the
 * players; publish() fills in the network, and the other methods then alter single segments of it.
 * Router ids, links and tables all follow from the protocol and address family chosen at
 * construction, so one test can run over each combination.
 */
#include "testbed/RepairRing.h"

#include "platform/kiv/value/Text.h"
#include "platform/srstatus/PrefixSegments.h"
#include "testbed/Hardware.h"

namespace Testbed {

using Memtab::SegmentRouting::AdjacencySegment;
using Memtab::SegmentRouting::PrefixSegmentInfo;

// The instance 9 must agree with the one in router(), or vertices and topology would name
// different IGPs. The members initialized in the class depend on isIpv6, which in turn needs af,
// so af has to stay declared first.
RepairRing::RepairRing(const Router& r1, Mpls::Protocol protocol, Zonet::AddressFamily family)
    : af(family),
      igp(r1, protocol),
      fib(r1),
      cspf(r1, family, text("tilfa", protocol)),
      hardware(Hardware(r1).features),
      topology(protocol == Mpls::Protocol::isis ? Cspf::TopoId{Cspf::IgpSource::isis, 9, 2}
                                                : Cspf::TopoId{Cspf::IgpSource::ospf}) {}

Mpls::RouterId RepairRing::router(uint8_t n) const {
  return igp.protocol == Mpls::Protocol::isis ? Igp::isis(n, 9) : Igp::ospf(n);
}

// The unary plus prints the number; a bare uint8_t would come out as a character.
Zonet::IpGenPrefix RepairRing::loopback(uint8_t n) const {
  return Zonet::IpGenPrefix(isIpv6 ? text("2001:db8::", +n, "/128") : text("192.0.2.", +n, "/32"));
}

// A link joins each router to the one before it, so there is one fewer link than routers: {5, 6}
// gives two vertices and the link from R5 to R6. The first router is reached through toR4 and has
// no link here.
Cspf::Lfa::PqInfo RepairRing::result(Cspf::Lfa::PqIdx index, const std::vector<uint8_t>& path) const {
  Cspf::Lfa::PqInfo info{index, toR4.nextHop, toR4.intf, topology};
  for (size_t i = 0; i < path.size(); ++i) {
    info.path.push_back(vertex(path[i]));
    if (i > 0) info.link.push_back(link(path[i - 1], path[i]));
  }
  return info;
}

void RepairRing::publish() const {
  igp.enable(router(1), {100000, 1000});
  // A table that is already there is kept, with its entries.
  if (!igp.status->peerReachabilityTable())
    igp.status->peerReachabilityTableIs(Lumo::make<Mpls::SegmentRouting::IpReachabilityTable>());
  igp.neighbourIs(toR2, router(2));
  igp.neighbourIs(toR4, router(4));
  igp.globalBlockIs(router(1), {100000, 1000});
  for (uint8_t n = 2; n <= 6; ++n) {
    igp.globalBlockIs(router(n), {n * 100000u, 1000});
    igp.prefixSegmentIs({loopback(n)}, {{(isIpv6 ? 60u : 30u) + n}, PrefixSegmentInfo::kNode, router(n), 2});
  }
  connectorIs({isIpv6 ? 5156u : 5056u, true}, 5, 6);
  fib.adjacencyIs(overR2, {toR2});
  fib.adjacencyIs(overR4, {toR4});
  igp.routeIs({loopback(3)}, overR2);
}

void RepairRing::connectorIs(Mpls::SegmentRouting::SegmentIdentifier sid, uint8_t from, uint8_t to,
                             uint32_t linkId) const {
  const AdjacencySegment segment{{sid, router(from)},
                                 sid.isValue ? AdjacencySegment::kLocal : uint8_t{0},
                                 {{link(from, to, linkId), router(to), 100, static_cast<uint8_t>(topology.level)}}};
  isIpv6 ? igp.tables->v6AdjSegmentIs(segment) : igp.tables->v4AdjSegmentIs(segment);
}

// Changes a copy of the stored segment and writes it back, so its other fields survive. The result
// of find is dereferenced unchecked.
void RepairRing::protect(const Igp::PrefixAlgoKey& key, Mode mode, Srlg srlg) const {
  PrefixSegmentInfo info = *Memtab::SegmentRouting::PrefixSegments(igp.tables).find(key);
  info.needProtection = true;
  info.protectionMode = mode;
  info.protectionSrlg = srlg;
  igp.prefixSegmentIs(key, info);
}

void RepairRing::protectedAdjacencyIs(uint32_t label) const {
  igp.adjacencySegmentIs(
      {{label, true}, isIpv6},
      {.owner = router(1), .isLocal = true, .nexthop = {toR2}, .neighbour = router(2), .protection = Mode::link});
}

}  // namespace Testbed
