#pragma once
#include "MplsAgent/staticconfig/LfibMulticastStaticConfigSm.h"
#include "platform/resolver/FibMonitorHelperSm.h"

namespace MplsAgent {

// Asks the multicast resolver to serve the default VRF, and never withdraws that request. Runs a
// LfibMulticastStaticConfigSm while the resolver serves the VRF. At other times, the static multicast routes stay as
// they were.
class LfibMulticastStaticConfigSmManager final : public Kiv::StateMachine {
 public:
  LfibMulticastStaticConfigSmManager(StaticMulticastInputs inputs, Ptr<Routing::NexthopConfig> nexthopConfig,
                                     Ptr<const Routing::NexthopStatus> nexthopStatus, Ptr<Mpls::LfibStatus> lfibOut,
                                     Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override { handleMulticastNexthopVrf(L3::DEFAULT_NS); }
  void handleMulticastNexthopVrf(const L3::VrfName& vrf);

  const StaticMulticastInputs in_;
  const Ptr<Routing::NexthopConfig> nexthopConfig_;
  const Ptr<const Routing::NexthopStatus> nexthopStatus_;
  const Ptr<Mpls::LfibStatus> lfibOut_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  Routing::FibMonitorHelperSm::Slot staticMulticastFibMonitorHelperSm_;
  Kiv::Slot<LfibMulticastStaticConfigSm, Kiv::Replace::dropFirst, StaticMulticastInputs, Ptr<Routing::NexthopVrfConfig>,
            Ptr<Routing::NexthopBacklog>, Ptr<const Routing::NexthopVrfStatus>, Ptr<Mpls::LfibStatus>,
            Ptr<Zok::TaskScheduler>>
      lfibMulticastStaticConfigSm_;
};

}  // namespace MplsAgent
