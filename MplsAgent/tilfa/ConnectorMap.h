#pragma once
#include <tuple>
#include <vector>

#include "platform/kiv/Attributes.h"
#include "platform/srstatus/RepairEntries.h"

// Which adjacency SIDs take a packet over one hop of a repair path.
namespace MplsAgent::TiLfa {

// A hop from a router to its neighbour, over any link.
struct SrcDstTuple {
  Mpls::RouterId src;
  Mpls::RouterId dst;
  KIV_FIELDS(MplsAgent::TiLfa::SrcDstTuple, src, dst)
};

// A hop over one certain link. A flexible algorithm may be allowed on only one of several parallel links.
struct ProtoLinkKey {
  uint16_t protoId = 0;  // the level in IS-IS, 0 in OSPF
  Cspf::LinkKey link;
  KIV_FIELDS(MplsAgent::TiLfa::ProtoLinkKey, protoId, link)
};

struct AdjSegmentEntry {
  bool isLocal = false;  // the SID is a label value
  uint32_t metric = 0;
  Mpls::SegmentRouting::SegmentIdentifier sid;
  KIV_FIELDS(MplsAgent::TiLfa::AdjSegmentEntry, isLocal, metric, sid)
};

// A segment whose SID is an index is tried before one whose SID is a label value, whatever their metrics: when it is
// global and leaves the P node, the repair needs no label for the P node itself.
inline bool isTriedBefore(const AdjSegmentEntry& a, const AdjSegmentEntry& b) {
  const auto rank = [](const AdjSegmentEntry& e) {
    return std::tuple(e.isLocal, e.metric, e.sid.number, !e.sid.isValue);
  };
  return rank(a) < rank(b);
}

// The adjacency segments for one hop, in the order in which RepairLabels tries them. When two segments give equal
// entries, the list has both.
using AdjSegmentList = std::vector<AdjSegmentEntry>;

template <class Hop>
class ConnectorMap final : public Kiv::Entity {
 public:
  struct Connector {
    Hop hop;
    AdjSegmentEntry entry;
    bool operator==(const Connector&) const = default;
  };
  using Connectors = std::vector<Connector>;

  // No list is empty.
  KIV_MAP(Hop, AdjSegmentList, map)
  // What each segment has put into the lists.
  KIV_MAP(Memtab::SegmentRouting::AdjacencySegmentKey, Connectors, cache)
};

using AdjSegmentConnectorMap = ConnectorMap<SrcDstTuple>;
using AdjSegmentConnectorMapV2 = ConnectorMap<ProtoLinkKey>;

}  // namespace MplsAgent::TiLfa
