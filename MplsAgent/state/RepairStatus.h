#pragma once
#include "platform/cspf/PqIdx.h"
#include "platform/memtab/Table.h"
#include "platform/mpls/sr/Segments.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/zok/TaskScheduler.h"
#include "platform/zonet/BoundedMplsLabelStack.h"
#include "platform/zonet/IntfId.h"

namespace Memtab::SegmentRouting {

// A repair path, and an algorithm of the IGP. The labels of a path differ from algorithm to algorithm.
struct PqIdxAlgoKey {
  Cspf::Lfa::PqIdx pqIdx = Cspf::Lfa::kNoPqIdx;
  uint8_t algo = 0;
  KIV_FIELDS(Memtab::SegmentRouting::PqIdxAlgoKey, pqIdx, algo)
};

}  // namespace Memtab::SegmentRouting

// The repairs of one IGP and address family, as tilfa/ hands them to the generators of label routes.
namespace MplsAgent::TiLfa {

// How a packet gets around a failure: over this next hop and with these labels it reaches the Q node.
struct RepairVia {
  Memtab::SegmentRouting::PqIdxAlgoKey pqIdxAlgoKey;
  Zonet::IpGenAddr nexthopIp;
  Zonet::IntfId nexthopIntf;
  Zonet::BoundedMplsLabelStack labelStack;
  Mpls::RouterId qNode;
  Kiv::Seconds lastUpdatedTime = 0;  // when it was built
  KIV_FIELDS(MplsAgent::TiLfa::RepairVia, pqIdxAlgoKey, nexthopIp, nexthopIntf, labelStack, qNode, lastUpdatedTime)

  const Memtab::SegmentRouting::PqIdxAlgoKey& key() const { return pqIdxAlgoKey; }
};

// The repair paths whose labels are all known and not too many.
class PqStatus final : public Kiv::Entity {
  KIV_TABLE(RepairVia, repairVia)
};

// The repair that was chosen for an adjacency segment.
class RepairIdxStatus final : public Kiv::Entity {
 public:
  explicit RepairIdxStatus(const Mpls::SegmentRouting::AdjacencySegmentKey& key) : key_(key) {}
  void changeNumInc() { changeNumIs(changeNum() + 1); }

  KIV_KEY(Mpls::SegmentRouting::AdjacencySegmentKey, key)
  KIV_VALUE(Cspf::Lfa::PqIdx, pqIdx, Cspf::Lfa::kNoPqIdx)
  // Raised last, for each change of the choice or of the chosen repair via.
  KIV_VALUE(uint32_t, changeNum)
  KIV_VALUE(Kiv::Seconds, repairPathLastUpdated)
};

class AdjSegmentKeyRepairViaMap final : public Kiv::Entity {
  KIV_ENTRIES(RepairIdxStatus, repairIdx)
};

}  // namespace MplsAgent::TiLfa
