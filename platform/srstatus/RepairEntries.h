#pragma once
#include "platform/cspf/Config.h"
#include "platform/kiv/value/SmallArray.h"
#include "platform/mpls/types/LabelRange.h"

// The entries of an IGP's segment-routing tables that only repair paths need: see Status.h.
namespace Memtab::SegmentRouting {

struct LevelAlgoInstNumKey {
  uint8_t level = 0;
  uint8_t algo = 0;
  uint16_t instNum = 0;
  KIV_FIELDS(Memtab::SegmentRouting::LevelAlgoInstNumKey, level, algo, instNum)
};

// The constraint that all paths of a flexible algorithm have to meet.
struct FlexAlgoConstraint {
  LevelAlgoInstNumKey algoKey;
  Cspf::PathConstraint constraint;
  KIV_FIELDS(Memtab::SegmentRouting::FlexAlgoConstraint, algoKey, constraint)

  const LevelAlgoInstNumKey& key() const { return algoKey; }
};

// Names an adjacency segment of any router in the network.
struct AdjacencySegmentKey {
  Mpls::SegmentRouting::SegmentIdentifier sid;
  Mpls::RouterId routerId;  // the router that advertises the segment
  KIV_FIELDS(Memtab::SegmentRouting::AdjacencySegmentKey, sid, routerId)
};

// A link over which an adjacency segment leads.
struct AdjSegmentNbr {
  Cspf::LinkKey link;       // lastRouterId is not set: `routerId` below has it
  Mpls::RouterId routerId;  // the router at the far end
  uint32_t metric = 0;
  uint8_t protoId = 0;  // the level in IS-IS, 0 in OSPF
  KIV_FIELDS(Memtab::SegmentRouting::AdjSegmentNbr, link, routerId, metric, protoId)
};

struct AdjacencySegment {
  static constexpr uint8_t kLocal = 0x08;  // a bit of `flags`: only the advertising router knows the label

  AdjacencySegmentKey segmentKey;
  uint8_t flags = 0;
  Kiv::SmallArray<AdjSegmentNbr, 1> nbr;  // at most 512
  KIV_FIELDS(Memtab::SegmentRouting::AdjacencySegment, segmentKey, flags, nbr)

  const AdjacencySegmentKey& key() const { return segmentKey; }
  bool isLocal() const { return flags & kLocal; }
};

}  // namespace Memtab::SegmentRouting
