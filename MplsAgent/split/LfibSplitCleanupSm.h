#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent {

// Lets the outputs be cleaned up when all label sources have had the time to fill them again, or at once when the
// device doesn't route by labels.
//
// It may take longer to make a million routes again, and those still to come must not be taken for left over. So it
// also waits for the agent's backlog to be empty; but only so long, for until then no withdrawal reaches the hardware.
// Both delays begin when the gate is open.
class LfibSplitCleanupSm final : public Kiv::StateMachine {
 public:
  static constexpr Kiv::Seconds cleanupTimerDelay = 5;
  static constexpr Kiv::Seconds longestDelay = 60;

  LfibSplitCleanupSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Zok::Backlog> backlog, Ptr<LfibSplitCleanup> cleanup,
                     const Ptr<Zok::TaskScheduler>& scheduler, const Ptr<Zok::SweepGate>& sweepGate);

 private:
  void handleInitialized() override;
  void processLfibSplitCleanup();

  const Ptr<const Mpls::Config> mplsConfig_;
  const Ptr<const Zok::Backlog> backlog_;
  const Ptr<LfibSplitCleanup> cleanup_;
  Zok::SweepTimer cleanupTimerTask_, limitTask_;
};

}  // namespace MplsAgent
