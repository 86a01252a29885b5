#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Decides to which output LFIB each via set of the merged one belongs, by the kinds of vias that it has. All other
// entries follow their via sets. While the device doesn't route by labels, no via set belongs to any.
class ViaSetKeyLfibSplitSm final : public Kiv::StateMachine {
 public:
  ViaSetKeyLfibSplitSm(Ptr<const Mpls::LfibStatus> lfib, Ptr<const Mpls::Config> mplsConfig,
                       Ptr<LfibViaSetKeyLfibSplitInfoColl> output, Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override { handleMplsRouting(); }
  void handleMplsRouting();
  void handleViaSet(const Mpls::LfibViaSetKey& key);

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<const Mpls::Config> mplsConfig_;
  const Ptr<LfibViaSetKeyLfibSplitInfoColl> output_;
  Zok::WalkQueue viaSets_;
};

}  // namespace MplsAgent
