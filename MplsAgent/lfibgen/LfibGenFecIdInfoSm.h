#pragma once
#include "MplsAgent/lfibgen/LfibGenSm.h"
#include "MplsAgent/state/FecIdInfoTable.h"

namespace MplsAgent {

// Makes the label routes of a source whose vias are kept in a FecIdInfo for each adjacency of the FIB, not in each
// FecConfig.
//
// Such a source has no FecConfigSm. So this machine looks up the routers behind the vias itself, and watches the vias,
// the routers and their labels. A FEC that has an adjacency but no usable via keeps its routes for 5 s, whether the
// vias, the routers or the labels are missing. Its routes go at once when it has no adjacency, or when all routers
// behind its vias filter it.
class LfibGenFecIdInfoSm final : public LfibGenSm {
 public:
  // `inputs` are those of LfibGenSm.
  template <class... Inputs>
  explicit LfibGenFecIdInfoSm(Ptr<const FecIdInfoTable> fecIdInfoTable, Inputs&&... inputs)
      : LfibGenSm(std::forward<Inputs>(inputs)...), fecIdInfoTable_(std::move(fecIdInfoTable)) {}

 private:
  void handleInitialized() override;
  void handleFecIdInfo(const FecIdInfo& info);
  void handleFibViaToId(const Zonet::IpGenAddr& nextHop);

  bool isDownstreamLsr(const FecConfig& fecConfig, const Mpls::RouterId& router) const override;
  void addOrRemoveLfibForFec(FecConfig& fecConfig, const InLabels& inLabels) override;
  FecVias computeViaSetForFecFromFecIdInfo(const FecConfig& fecConfig) const;

  const Ptr<const FecIdInfoTable> fecIdInfoTable_;
};

}  // namespace MplsAgent
