#pragma once
#include "MplsAgent/state/LfibGenConfig.h"
#include "platform/kiv/StateMachine.h"
#include "platform/protocols/LdpStatusColl.h"

namespace MplsAgent {

// Tells the label source LDP whether LDP uses entropy labels in the default VRF. While LDP doesn't run in that VRF, the
// last value stays.
class LdpLfibGenConfigSm final : public Kiv::StateMachine {
 public:
  LdpLfibGenConfigSm(Ptr<const Ldp::LdpStatusColl> ldpStatusColl, Ptr<LfibGenConfig> lfibGenConfig);

 private:
  void handleInitialized() override { handleEntropyLabel(); }
  void handleEntropyLabel();

  const Ptr<const Ldp::LdpStatusColl> ldpStatusColl_;
  const Ptr<LfibGenConfig> lfibGenConfig_;
};

}  // namespace MplsAgent
