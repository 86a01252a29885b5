#pragma once
#include <set>

#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Asks a next-hop resolver for the way to the address of each FEC, its host bits or none. Several FECs may share an
// address; it is asked for while one of them is there.
//
// Requests of an earlier run, and with them their answers, stay until the FECs have had the time to come back; then
// those that nobody wants go. The requests outlive the machine.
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
  // Nearly all FECs are host prefixes, which are found by their address; these are the others.
  std::set<std::pair<Zonet::IpGenAddr, Fec>> networkFecs_;
  Zok::SweepTimer cleanupTimer_;
  Zok::WalkQueue cleanup_;
};

}  // namespace MplsAgent
