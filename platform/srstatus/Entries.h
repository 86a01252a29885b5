#pragma once
#include "platform/fib/FecId.h"
#include "platform/mpls/sr/Segments.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/routing/MetricPref.h"
#include "platform/routing/RouteType.h"
#include "platform/routing/VrfId.h"

// The entries of an IGP's segment-routing tables in shared memory: see Status.h.
namespace Memtab::SegmentRouting {

using Mpls::SegmentRouting::PrefixAlgoKey;
using Mpls::SegmentRouting::SegmentIdentifier;

struct PrefixSegmentInfo {
  // Bits of `flags`.
  static constexpr uint8_t kNode = 0x04;     // the prefix is a loopback address of the originator
  static constexpr uint8_t kProxy = 0x08;    // a mapping server advertises it for a router without segment routing
  static constexpr uint8_t kAnycast = 0x10;  // several routers originate it, so it names none of them, even with kNode

  SegmentIdentifier sid;
  uint8_t flags = 0;
  Mpls::RouterId routerId;  // the originator
  uint8_t level = 0;
  bool needProtection = false;
  Mpls::SegmentRouting::FrrProtectionMode protectionMode{};
  Mpls::SegmentRouting::ProtectionSrlg protectionSrlg{};
  KIV_FIELDS(Memtab::SegmentRouting::PrefixSegmentInfo, sid, flags, routerId, level, needProtection, protectionMode,
             protectionSrlg)

  bool isNode() const { return flags & kNode; }
  bool isProxy() const { return flags & kProxy; }
  bool isAnycast() const { return flags & kAnycast; }
};

// A prefix segment of algorithm 0: packets follow the shortest paths to the prefix.
struct PrefixSegment {
  Zonet::IpGenPrefix prefix;
  PrefixSegmentInfo info;
  KIV_FIELDS(Memtab::SegmentRouting::PrefixSegment, prefix, info)

  const Zonet::IpGenPrefix& key() const { return prefix; }
};

// A prefix segment of another algorithm: packets follow the paths that this algorithm computes.
struct PrefixSegmentWithAlgo {
  PrefixAlgoKey prefixAlgo;
  PrefixSegmentInfo info;
  KIV_FIELDS(Memtab::SegmentRouting::PrefixSegmentWithAlgo, prefixAlgo, info)

  const PrefixAlgoKey& key() const { return prefixAlgo; }
};

// The SRGB of a router.
struct GlobalBlock {
  Mpls::RouterId routerId;
  Mpls::LabelRange labelRange;
  KIV_FIELDS(Memtab::SegmentRouting::GlobalBlock, routerId, labelRange)

  const Mpls::RouterId& key() const { return routerId; }
  Zonet::MplsLabel mplsLabel(SegmentIdentifier sid) const { return labelRange.label(sid); }
};

// The IGP's route to a prefix that has a segment.
struct SrRoute {
  Zonet::IpGenPrefix prefix;
  Fib::FecId fecId;
  Routing::MetricPref metricPref;
  Vrf::VrfIdMap::VrfId srcVrfId;
  Routing::Fib::RouteType routeType{};
  uint32_t topoWord = 0;      // names the topology of an OSPF route
  bool deferred = false;      // held back while the network converges, to avoid microloops
  bool popAndLookup = false;  // the path ends at this router: pop the label, look the packet up
  KIV_FIELDS(Memtab::SegmentRouting::SrRoute, prefix, fecId, metricPref, srcVrfId, routeType, topoWord, deferred,
             popAndLookup)

  const Zonet::IpGenPrefix& key() const { return prefix; }
};

// The IGP's route to a prefix segment of another algorithm than 0.
struct SrRouteForPfxAlgo {
  PrefixAlgoKey prefixAlgo;
  Fib::FecId fecId;
  Routing::MetricPref metricPref;
  Vrf::VrfIdMap::VrfId srcVrfId;
  Routing::Fib::RouteType routeType{};
  uint32_t topoWord = 0;
  bool deferred = false;
  KIV_FIELDS(Memtab::SegmentRouting::SrRouteForPfxAlgo, prefixAlgo, fecId, metricPref, srcVrfId, routeType, topoWord,
             deferred)

  const PrefixAlgoKey& key() const { return prefixAlgo; }
};

}  // namespace Memtab::SegmentRouting
