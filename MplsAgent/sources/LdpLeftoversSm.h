#pragma once
#include <vector>

#include "MplsAgent/state/LfibGenSource.h"
#include "platform/mpls/config/Config.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Withdraws the tunnels and next-hop requests that an earlier run has left of LDP, if LDP doesn't come up: after a
// minute, or as soon as MPLS is off. If LDP does come up before that, its machines take over what they find, and FECs
// keep their tunnels.
class LdpLeftoversSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<const Mpls::Config> mplsConfig;
    Ptr<const LfibGenSourceColl> lfibGenSourceColl;
    Ptr<Tunnel::TunnelTable::LdpTunnelTable> tunnels;
    std::vector<Ptr<Routing::NexthopConfig>> requests;
  };

  LdpLeftoversSm(Inputs inputs, const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate);

 private:
  void handleInitialized() override;
  void handleInputs();
  void withdraw();

  const Inputs in_;
  Zok::SweepTimer timer_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
