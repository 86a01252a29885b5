#pragma once
#include "MplsAgent/tilfa/RepairSelectionSm.h"

namespace MplsAgent::TiLfa {

// Writes the repair of each prefix segment into its FecConfig, raises the changeNum there, and lists the segments that
// have a repair in srProtectedSegment. A repair is withheld (see RepairSelectionSm) also while the IGP defers the
// segment's route.
class FecConfigUpdateSm final : public RepairSelectionSm<Mpls::SegmentRouting::PrefixAlgoKey> {
 public:
  FecConfigUpdateSm(const CspfResponseInputs& inputs, const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap);

 private:
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;

  void handleDelete() override;
  void select(const PrefixAlgoKey& key) override;
  const RepairVia* getBestRepairVia(const PrefixAlgoKey& key) const;
  bool isPrimaryPathIntfPresentInMvConfig(const PrefixAlgoKey& key) const override;
  void tracePathKey(const Cspf::PathKey& pathKey) const override;
};

}  // namespace MplsAgent::TiLfa
