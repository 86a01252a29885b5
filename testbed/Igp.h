#pragma once
#include "platform/mpls/sr/Status.h"
#include "platform/srstatus/Status.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays the segment routing of one router's IS-IS or OSPF. The adjacencies that its routes name are the FIB's.
struct Igp {
  using AdjacencySegmentKey = Mpls::SegmentRouting::AdjacencySegmentKey;
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;

  // What the IGP knows of an adjacency segment that this router forwards.
  struct Adjacency {
    Mpls::RouterId owner;
    bool isLocal = false;
    std::vector<Mpls::FibVia> nexthop;  // if this router is the owner
    Mpls::RouterId neighbour;
    Memtab::Fib::FecId fecId;
    Mpls::SegmentRouting::FrrProtectionMode protection = Mpls::SegmentRouting::FrrProtectionMode::none;
  };

  explicit Igp(const Router& router, Mpls::Protocol igp = Mpls::Protocol::isis);

  // The router with the system id 0000.0000.00nn, and the one with the id n.n.n.n.
  static Mpls::RouterId isis(uint8_t n, uint16_t instance = 0) {
    return Mpls::RouterId::isis({{0, 0, 0, 0, 0, n}}, instance);
  }
  static Mpls::RouterId ospf(uint8_t n, uint16_t instance = 0) {
    return Mpls::RouterId::ospf({Zonet::AddressFamily::ipv4, {n, n, n, n}}, instance);
  }

  // Segment routing goes on or off. All else that the IGP has said stays.
  void enable(const Mpls::RouterId& self, Mpls::LabelRange srgb) const;
  void disable() const { status->igpRtrIdIs({}); }
  // The first one also publishes the table of next hops.
  void neighbourIs(const Mpls::FibVia& nextHop, const Mpls::RouterId& router) const;
  void globalBlockIs(const Mpls::RouterId& router, Mpls::LabelRange srgb) const {
    tables->globalBlockIs({router, srgb});
  }

  void prefixSegmentIs(const PrefixAlgoKey& key, const Memtab::SegmentRouting::PrefixSegmentInfo& info) const;
  void prefixSegmentDel(const PrefixAlgoKey& key) const;
  // The router advertises the segment, with these flags.
  void originatorIs(const PrefixAlgoKey& key, const Mpls::RouterId& router,
                    Mpls::SegmentRouting::PfxSegmentFlags flags = {}) const {
    status->pfxSegmentFlagsTableIs(router)->pfxSegmentFlagDataIs(key, flags);
  }
  // A route of level 2, or within an area, with the IGP's usual preference. deferred: held back against microloops.
  void routeIs(const PrefixAlgoKey& key, Memtab::Fib::FecId fecId, uint32_t metric = 30, bool deferred = false) const;
  // The path to the prefix ends here.
  void popAndLookupIs(const Zonet::IpGenPrefix& prefix) const;
  void routeDel(const PrefixAlgoKey& key) const;

  // A new one is `initialized` last, one that is there changes in place.
  void adjacencySegmentIs(const AdjacencySegmentKey& key, const Adjacency& adjacency) const;

  const Mpls::Protocol protocol;
  const Ptr<Mpls::SegmentRouting::Status> status;
  const Ptr<Memtab::SegmentRouting::Status> tables;
  // What the agent answers.
  const Ptr<const Memtab::SegmentRouting::ProtectedSegment> protectedSegments;
};

}  // namespace Testbed
