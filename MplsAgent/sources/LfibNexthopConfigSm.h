#pragma once
#include <set>

#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Asks a next-hop resolver for the next hops to the address of each FEC, whatever the length of the FEC's prefix.
// Several FECs may share an address; its request stays while one of them is there.
//
// Requests of an earlier run, and with them their answers, stay for a minute after the start, so that the FECs have the
// time to come back. Then the requests without a FEC are removed. When the machine ends, all requests stay.
class LfibNexthopConfigSm final : public Kiv::StateMachine {
 public:
  LfibNexthopConfigSm(Ptr<const FecConfigMap> fecs, Ptr<Routing::NexthopVrfConfig> nexthopConfigs,
                      const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate);

 private:
  using Fec = Mpls::FwdEqvClass;

  void handleInitialized() override;
  void handleFecConfig(const Fec& fec);
  void handleCleanupTimer();
  bool isWanted(const Zonet::IpGenAddr& address) const;

  const Ptr<const FecConfigMap> fecs_;
  const Ptr<Routing::NexthopVrfConfig> nexthopConfigs_;
  // The FECs that are no host prefixes, by their address. Nearly all FECs are host prefixes, which isWanted() finds in
  // fecs_ by the address alone.
  std::set<std::pair<Zonet::IpGenAddr, Fec>> networkFecs_;
  Zok::SweepTimer cleanupTimer_;
  Zok::WalkQueue cleanup_;
};

}  // namespace MplsAgent
