#pragma once
#include "platform/memtab/Table.h"
#include "platform/srstatus/Entries.h"
#include "platform/srstatus/RepairEntries.h"

// What an IGP says of segment routing in shared memory, at "segmentrouting/<igp>/<instance>", for both address
// families: the prefix segments of the network, the routes to them, and the SRGB of every router. The rest is in the
// central database (platform/mpls/sr/Status.h).
namespace Memtab::SegmentRouting {

class Status final : public Kiv::Entity {
  KIV_TABLE(PrefixSegment, prefixSegment)
  KIV_TABLE(PrefixSegmentWithAlgo, prefixSegmentWithAlgo)
  KIV_TABLE(GlobalBlock, globalBlock)
  KIV_TABLE(SrRoute, srRoute)
  KIV_TABLE(SrRouteForPfxAlgo, srRouteForPfxAlgo)
  // The adjacency segments of all routers.
  KIV_TABLE(AdjacencySegment, v4AdjSegment)
  KIV_TABLE(AdjacencySegment, v6AdjSegment)
  KIV_TABLE(FlexAlgoConstraint, flexAlgoConstraint)

 public:
  // The route to a prefix segment: from srRoute for algorithm 0, from srRouteForPfxAlgo for all others.
  std::optional<SrRouteForPfxAlgo> route(const PrefixAlgoKey& key) const {
    if (key.algorithm) return srRouteForPfxAlgoFind(key);
    const SrRoute* r = srRoute_.read(key.prefix);
    if (!r) return {};
    return {{key, r->fecId, r->metricPref, r->srcVrfId, r->routeType, r->topoWord, r->deferred}};
  }

  // Null when there is no such segment; valid until the tables next change.
  const AdjacencySegment* adjSegment(Zonet::AddressFamily af, const AdjacencySegmentKey& key) const {
    return (af == Zonet::AddressFamily::ipv4 ? v4AdjSegment_ : v6AdjSegment_).read(key);
  }
  // Calls f<Table>() with the attribute of the family's adjacency segments.
  template <class F>
  static void adjSegmentTable(Zonet::AddressFamily af, F f) {
    if (af == Zonet::AddressFamily::ipv4)
      f.template operator()<v4AdjSegmentAttr>();
    else
      f.template operator()<v6AdjSegmentAttr>();
  }
};

// The segments for which this router has a repair path, at "segmentrouting/protectedSegments/<igp>/<instance>".
class ProtectedSegment final : public Kiv::Entity {
  KIV_SET(PrefixAlgoKey, protectedPfxSegment)
  KIV_SET(Mpls::SegmentRouting::AdjacencySegmentKey, protectedAdjSegment)
};

}  // namespace Memtab::SegmentRouting
