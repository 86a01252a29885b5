#pragma once
#include "MplsAgent/lfibgen/LfibGenSm.h"
#include "MplsAgent/state/FecIdInfoTable.h"

namespace MplsAgent {

// The generator of a source that keeps the vias for each adjacency of the FIB, not for each FEC.
//
// No FecConfigSm works for it, so it finds the routers behind the vias itself, and hears itself of all that happens to
// them and to their labels. A FEC that has an adjacency but no way over it keeps its routes for 5 s, whatever is
// missing; they go at once only when all its routers filter it.
class LfibGenFecIdInfoSm final : public LfibGenSm {
 public:
  // After the table come the inputs of any generator.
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
