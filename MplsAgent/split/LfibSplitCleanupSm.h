#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent {

// Allows entries to be removed from the outputs (LfibSplitCleanup) cleanupTimerDelay after the start, when the label
// sources have had the time to fill the outputs again, or at once when MPLS is off.
//
// It may take longer to make a million routes again, and those still to come must not be taken for left over. So it
// also waits for the agent's backlog to be empty, but no longer than longestDelay: until the removal is allowed, no
// withdrawal of a route reaches the hardware. Both delays begin when the sweep gate is open.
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
