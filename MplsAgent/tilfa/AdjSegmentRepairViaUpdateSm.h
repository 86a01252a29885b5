#pragma once
#include "MplsAgent/tilfa/RepairSelectionSm.h"

namespace MplsAgent::TiLfa {

// Keeps a RepairIdxStatus for each adjacency segment that has requests, and lists those with a repair in
// srProtectedSegment. The repairs are those of algorithm 0. They are withheld (see RepairSelectionSm) only for IS-IS.
class AdjSegmentRepairViaUpdateSm final : public RepairSelectionSm<Mpls::SegmentRouting::AdjacencySegmentKey> {
 public:
  AdjSegmentRepairViaUpdateSm(const CspfResponseInputs& inputs, const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap)
      : RepairSelectionSm(inputs, inputs.adjSegmentKeyPathKeyMapper, pqIdxToPathKeyMap) {}

 private:
  using Key = Mpls::SegmentRouting::AdjacencySegmentKey;

  void handleInitialized() override;
  void handleDelete() override;
  void select(const Key& key) override;
  void addOrUpdateRepairIdxStatus(const Key& key);
  void deleteRepairIdxStatus(const Key& key);
  const RepairVia* getBestRepairVia(const Key& key) const;
  bool isPrimaryPathIntfPresentInMvConfig(const Key& key) const override;
  void tracePathKey(const Cspf::PathKey& pathKey) const override;
};

}  // namespace MplsAgent::TiLfa
