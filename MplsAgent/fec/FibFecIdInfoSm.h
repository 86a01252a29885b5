#pragma once
#include "MplsAgent/fec/FibSm.h"

namespace MplsAgent {

// Keeps the vias once for each adjacency, in its FecIdInfo: see FibSm.h. A FecConfig changes only with its route.
class FibFecIdInfoSm final : public FibSm {
 public:
  using FibSm::FibSm;

 private:
  void doUpdateFecVias(FecConfig& fecConfig, FecId oldFecId, const Routing::MetricPref& oldMetricPref) override;
  void handleFwdingStatusChange(FecId fecId) override;
};

}  // namespace MplsAgent
