#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/TaskScheduler.h"

namespace MplsAgent {
using Lumo::Ptr;

// Lets the outputs be cleaned up when all label sources have had the time to fill them again, and no work is waiting,
// or at once when the device doesn't route by labels.
class LfibSplitCleanupSm final : public Kiv::StateMachine {
 public:
  static constexpr Kiv::Seconds cleanupTimerDelay = 5;
  static constexpr Kiv::Seconds busyDelay = 0.1;  // before it looks again whether work is waiting

  LfibSplitCleanupSm(Ptr<const Mpls::Config> mplsConfig, Ptr<LfibSplitCleanup> cleanup,
                     Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void handleCleanupTimerTask();
  void processLfibSplitCleanup();

  const Ptr<const Mpls::Config> mplsConfig_;
  const Ptr<LfibSplitCleanup> cleanup_;
  Zok::TimerTask cleanupTimerTask_;
};

}  // namespace MplsAgent
