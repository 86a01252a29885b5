#pragma once
#include "MplsAgent/fec/FibSm.h"

namespace MplsAgent {

// Keeps the vias once for each adjacency, in the adjacency's FecIdInfo (see FibSm.h). When only the adjacency changes,
// the FecConfigs of its FECs stay as they are.
class FibFecIdInfoSm final : public FibSm {
 public:
  using FibSm::FibSm;

 private:
  void doUpdateFecVias(FecConfig& fecConfig, FecId oldFecId, const Routing::MetricPref& oldMetricPref) override;
  void handleFwdingStatusChange(FecId fecId) override;
};

}  // namespace MplsAgent
