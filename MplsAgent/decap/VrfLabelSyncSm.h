#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// Gives each VRF label a route that looks its packets up in the VRF, IPv4 and IPv6 alike. `lfib` is that of the source
// `vrfLabel`, and empty at first.
class VrfLabelSyncSm final : public Kiv::StateMachine {
 public:
  VrfLabelSyncSm(Ptr<const Mpls::VrfLabelConfig> mergedConfig, Ptr<Mpls::LfibStatus> lfib);

 private:
  void handleInitialized() override;
  void handleVrfLabel(Zonet::MplsLabel label);

  const Ptr<const Mpls::VrfLabelConfig> mergedConfig_;
  const Ptr<Mpls::LfibStatus> lfib_;
};

}  // namespace MplsAgent
