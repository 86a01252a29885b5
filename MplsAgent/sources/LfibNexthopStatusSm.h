#pragma once
#include "MplsAgent/sources/FecConfigNexthopStatus.h"
#include "MplsAgent/sources/NexthopResolver.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/Slot.h"
#include "platform/resolver/ResolverIdMonitorHelperSm.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Keeps, for each FEC of a label source, the way (FecConfigNexthopStatus) that one next-hop resolver gives to the FEC's
// address in the default VRF.
//
// Only FECs that are host prefixes get a way, and it has only vias that labelled packets can take. While the resolver's
// answer names a resolver id whose vias are still to come, the last way stays. Without the resolver's tables of the
// default VRF there are no ways.
//
// All that may change a way only puts the address into a queue, or starts a walk over all FECs; the output changes in
// turns of the event loop of its own.
class LfibNexthopStatusSm final : public Kiv::StateMachine {
 public:
  // `name` stands for the resolver in traces, such as "LDP", and `client` in the names of tasks, such as "ldp".
  LfibNexthopStatusSm(Lumo::String name, Lumo::String client, NexthopResolver resolver,
                      Ptr<const FecConfigMap> fecConfigMap, Ptr<FecConfigNexthopStatusMap> fecConfigNexthopStatus,
                      Ptr<Zok::TaskScheduler> scheduler);

 private:
  using VrfStatus = Routing::NexthopVrfStatus;
  using VrfForwardingStatus = Routing::NexthopResolverVrfForwardingStatus;

  void handleInitialized() override;
  void handleNexthopVrf(const L3::VrfName& vrfName);
  void handleFecConfig(const Mpls::FwdEqvClass& fec);
  void handleBacklog(const Zonet::IpGenAddr& address);
  void processNexthop(const Zonet::IpGenAddr& address);
  static FecConfigNexthopStatus::Vias usableVias(const Routing::NexthopResolverIdVia& vias);

  const Lumo::String name_, client_;
  const NexthopResolver resolver_;
  const Ptr<const FecConfigMap> fecConfigMap_;
  const Ptr<FecConfigNexthopStatusMap> fecConfigNexthopStatus_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  const Ptr<Routing::NexthopBacklog> nexthopBacklog_ = Lumo::make<Routing::NexthopBacklog>();
  Zok::ReviewQueue<Zonet::IpGenAddr> nexthopWorkQueue_;
  Zok::WalkQueue walks_;

  // The resolver's tables of the default VRF. monitorSm_ runs while both tables are there.
  Ptr<const VrfStatus> nexthopStatus_;
  Ptr<const VrfForwardingStatus> nexthopForwardingStatus_;
  Kiv::Slot<Routing::ResolverIdMonitorHelperSm, Kiv::Replace::dropFirst, Lumo::String, Ptr<const VrfStatus>,
            Ptr<Routing::NexthopBacklog>, Ptr<const VrfForwardingStatus>, Ptr<Zok::TaskScheduler>,
            Ptr<const Routing::NexthopVrfConfig>>
      monitorSm_;
};

}  // namespace MplsAgent
