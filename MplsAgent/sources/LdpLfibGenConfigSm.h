#pragma once
#include "MplsAgent/state/LfibGenConfig.h"
#include "platform/kiv/StateMachine.h"
#include "platform/protocols/LdpStatusColl.h"

namespace MplsAgent {

// Tells the label source LDP whether LDP uses entropy labels in the default VRF. The last word holds while there is no
// LDP in that VRF.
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
