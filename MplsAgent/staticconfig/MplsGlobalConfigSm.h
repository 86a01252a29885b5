#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/config/Config.h"

namespace MplsAgent {

// Publishes the MPLS settings that hold for the box in Mpls::RoutingInfo, where the agent's own machines and all other
// agents read them: what the operator wants, as far as the hardware can do it. Each handler writes its settings from
// the inputs as they stand, whichever of them has changed. The settings outlive the machine.
class MplsGlobalConfigSm final : public Kiv::StateMachine {
 public:
  MplsGlobalConfigSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Mpls::Hardware::Capability> hwCapability,
                     Ptr<Mpls::RoutingInfo> mplsRoutingInfo);

 private:
  void handleInitialized() override;
  void handleMplsRouting();
  void handleMplsLookupLabelCount();
  void handleMplsLookupFallbackIp();
  void handleTerminationMode();
  void handleEncapsulationMode();
  void handleLabelPhpMode();
  void handleEntropyLabelPop();
  void handleMplsRoutingDisabledIntf(const Zonet::IntfId& intf);
  Mpls::LabelPopMode terminationMode() const;

  const Ptr<const Mpls::Config> mplsConfig_;
  const Ptr<const Mpls::Hardware::Capability> hwCapability_;
  const Ptr<Mpls::RoutingInfo> mplsRoutingInfo_;
};

}  // namespace MplsAgent
