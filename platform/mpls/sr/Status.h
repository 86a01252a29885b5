#pragma once
#include "platform/fib/FecId.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/sr/Segments.h"

// What an IGP says of segment routing in the central database, at "segmentrouting/<igp>/<instance>": who this router
// is, its SRGB, its neighbours, the adjacency segments, and which router originates which prefix segment. The prefix
// segments themselves, the other routers' SRGBs and the routes are in shared memory (platform/srstatus/Status.h).
//
// The IGP publishes all of it in any order.
namespace Mpls::SegmentRouting {

struct AdjacencySegmentFlags {
  bool backup = false;   // the B flag: a backup path may protect the segment
  bool isLocal = false;  // the label holds only on the router that owns the segment
  KIV_FIELDS(Mpls::SegmentRouting::AdjacencySegmentFlags, backup, isLocal)
};

// A segment that leads over one link of its owner, or over several that share the packets.
class AdjacencySegment final : public Kiv::Entity {
 public:
  explicit AdjacencySegment(const AdjacencySegmentKey& key) : key_(key) {}

  // The lowest router id in ngbRtrid; the empty id when there is none.
  RouterId firstNgbRtrid() const {
    RouterId first;
    for (const RouterId& neighbour : ngbRtrid())
      if (!first || neighbour < first) first = neighbour;
    return first;
  }

  KIV_KEY(AdjacencySegmentKey, key)
  // The links over which the segment leads, if this router owns it.
  KIV_SET(FibVia, nexthop)
  // The neighbours at the far ends of the segment's links.
  KIV_SET(RouterId, ngbRtrid)
  // The router that owns the segment.
  KIV_VALUE(RouterId, rtrid)
  // The adjacency of the FIB that leads to the owner or, for an own segment, over the links. There may be none.
  KIV_VALUE(Memtab::Fib::FecId, fecId)
  KIV_VALUE(AdjacencySegmentFlags, flags)
  KIV_VALUE(uint8_t, level)
  KIV_VALUE(FrrProtectionMode, protectionMode, FrrProtectionMode::none)
  KIV_VALUE(ProtectionSrlg, protectionSrlg)
  // Set by the IGP when it has written all other attributes of the segment.
  KIV_VALUE(bool, initialized)
};

// What the originator of a prefix segment wants of the last router before it. Without a flag, that router pops the
// label.
struct PfxSegmentFlags {
  bool explicitNull = false;  // replace the label by explicit null
  bool noPhp = false;         // leave a label on the packet
  KIV_FIELDS(Mpls::SegmentRouting::PfxSegmentFlags, explicitNull, noPhp)
};
using PfxSegmentFlagsData = PfxSegmentFlags;

// The prefix segments that one router originates. An entry counts even if none of its flags is set.
class PfxSegmentFlagsTable final : public Kiv::Entity {
 public:
  explicit PfxSegmentFlagsTable(const RouterId& routerId) : routerId_(routerId) {}

  KIV_KEY(RouterId, routerId)
  KIV_MAP(PrefixAlgoKey, PfxSegmentFlagsData, pfxSegmentFlagData)
};

// The prefixes that one neighbour originates, even if another router advertises their segments.
class PeerOrigPfxTable final : public Kiv::Entity {
 public:
  explicit PeerOrigPfxTable(const RouterId& routerId) : routerId_(routerId) {}

  KIV_KEY(RouterId, routerId)
  KIV_SET(PrefixAlgoKey, peerOrigPfxList)
};

// The subnets of one neighbour's interfaces.
class PrefixList final : public Kiv::Entity {
 public:
  explicit PrefixList(const RouterId& routerId) : routerId_(routerId) {}

  KIV_KEY(RouterId, routerId)
  KIV_MAP(Zonet::IpGenPrefix, bool, prefix)
};

class IpReachabilityTable final : public Kiv::Entity {
  KIV_ENTRIES(PrefixList, ipReachability)
};

class Status final : public Kiv::Entity {
  // This router. Segment routing is on while it is not empty.
  KIV_VALUE(RouterId, igpRtrId)
  // All ids under which this router is known.
  KIV_SET(RouterId, routerId)
  // This router's SRGB.
  KIV_VALUE(LabelRange, srgb)
  // This router asks for its own prefix segments to be sent with their labels, without PHP.
  KIV_VALUE(bool, localNoPhp)
  // TI-LFA is on for the address family.
  KIV_VALUE(bool, v4FrrEnabled)
  KIV_VALUE(bool, v6FrrEnabled)
  // The subnets of this router's interfaces.
  KIV_MAP(Zonet::IpGenPrefix, bool, localReachability)
  // Which neighbour is behind each next hop, and the subnets of each neighbour. Both are null until the IGP publishes
  // them, and may be replaced or removed.
  KIV_VALUE(Kiv::Ptr<IntfIpToRouterIdMappingTable>, nhIpTable)
  KIV_VALUE(Kiv::Ptr<IpReachabilityTable>, peerReachabilityTable)
  KIV_ENTRIES(AdjacencySegment, adjacencySegment)
  KIV_ENTRIES(PfxSegmentFlagsTable, pfxSegmentFlagsTable)
  KIV_ENTRIES(PeerOrigPfxTable, peerOrigPfxTable)

 public:
  // The router behind a next hop. The empty id while the IGP doesn't say.
  RouterId routerIdFromVia(const FibVia& via) const {
    return nhIpTable() ? nhIpTable()->routerIdFromVia(via) : RouterId();
  }
  // Whether the segment is an adjacency of this router.
  bool isSelfOriginated(const AdjacencySegment& segment) const { return routerIdHas(segment.rtrid()); }
};

}  // namespace Mpls::SegmentRouting
