#pragma once
#include "platform/routing/HardwareStatus.h"
#include "testbed/CspfService.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"

namespace Testbed {

// The smallest network whose repair needs a P node and a Q node, as its router R1 sees it in one address family.
//
//   R1 ── R2 ── R3      All metrics are 10, but that between R5 and R6 is 100. So R4 and R5 reach R3 by way of R1, and
//   │           │       when the link to R2 fails a packet has to be taken to R5 and there be forced over to R6.
//   R4 ── R5 ── R6
//
// Rn has the SRGB from n * 100000 and a node segment with the index 30 + n, in IPv6 60 + n. R5's label for its link to
// R6 is 5056, in IPv6 5156. IS-IS runs in its instance 9, on level 2.
struct RepairRing {
  using Mode = Mpls::SegmentRouting::FrrProtectionMode;
  using Srlg = Mpls::SegmentRouting::ProtectionSrlg;

  explicit RepairRing(const Router& r1, Mpls::Protocol protocol = Mpls::Protocol::isis,
                      Zonet::AddressFamily family = Zonet::AddressFamily::ipv4);

  Mpls::RouterId router(uint8_t n) const;
  Cspf::IgpRouterId vertex(uint8_t n) const { return Cspf::IgpRouterId::of(topology.igpSource, router(n)); }
  // 192.0.2.n/32, 2001:db8::n/128
  Zonet::IpGenPrefix loopback(uint8_t n) const;
  Cspf::LinkKey link(uint8_t from, uint8_t to, uint32_t id = 1) const {
    return {vertex(from), Cspf::LinkKey::kPointToPoint, vertex(to), id};
  }
  // The repair path over R4, and then from the first of these routers to the last.
  Cspf::Lfa::PqInfo result(Cspf::Lfa::PqIdx index, const std::vector<uint8_t>& path = {5, 6}) const;

  // The IGP and the FIB say all of the above; of the routes, only that to R3. Nothing is protected.
  void publish() const;
  // What the IGP says of any router's adjacency segment for the sake of repair paths. A label value is local.
  void connectorIs(Mpls::SegmentRouting::SegmentIdentifier sid, uint8_t from, uint8_t to, uint32_t linkId = 1) const;
  void fastRerouteIs(bool on) const { isIpv6 ? igp.status->v6FrrEnabledIs(on) : igp.status->v4FrrEnabledIs(on); }
  // The segment must be there.
  void protect(const Igp::PrefixAlgoKey& key, Mode mode, Srlg srlg = Srlg::none) const;
  // R1's own segment for its link to R2, protected against the failure of that link.
  void protectedAdjacencyIs(uint32_t label) const;
  void labelStackSizeIs(uint8_t size) const { hardware->nexthopGroupMplsLabelStackSizeIs(size); }
  void answerAllWith(Cspf::Lfa::PqIdx index) const {
    for (const Cspf::PathConfig& request : cspf.requests()) cspf.answerIs(request, index);
  }

  const Zonet::AddressFamily af;
  const bool isIpv6 = af == Zonet::AddressFamily::ipv6;
  const Igp igp;
  const Fib fib;
  const CspfService cspf;
  const Ptr<Routing::Hardware::Status> hardware;
  const Cspf::TopoId topology;
  const Mpls::FibVia toR2{Zonet::IpGenAddr(isIpv6 ? "fe80::2" : "198.51.100.2"), Zonet::IntfId("Ethernet1")};
  const Mpls::FibVia toR4{Zonet::IpGenAddr(isIpv6 ? "fe80::4" : "198.51.100.6"), Zonet::IntfId("Ethernet4")};
  // The adjacencies of the FIB with these next hops.
  const Memtab::Fib::FecId overR2 = isIpv6 ? Fib::ipv6Id(41) : Memtab::Fib::FecId{41};
  const Memtab::Fib::FecId overR4 = isIpv6 ? Fib::ipv6Id(44) : Memtab::Fib::FecId{44};
};

}  // namespace Testbed
