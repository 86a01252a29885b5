#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "MplsAgent/state/MplsGrState.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Writes into MplsGrState how many changes the outputs have seen when "SystemLfibReady" is complete.
class LfibSplitGrSm final : public Kiv::StateMachine {
 public:
  LfibSplitGrSm(Ptr<MplsGrState> grState, Ptr<const LfibOutput> lfibOutput);

 private:
  void handleInitialized() override { handleSystemLfibReadyCompletion(); }
  void handleSystemLfibReadyCompletion();

  const Ptr<MplsGrState> grState_;
  const Ptr<const LfibOutput> lfibOutput_;
};

}  // namespace MplsAgent
