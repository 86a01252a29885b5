#pragma once
#include "MplsAgent/staticconfig/NexthopRequests.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/mpls/writer/LfibWriter.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent {

// What static multicast routes are made from, but for the resolver's answers.
struct StaticMulticastInputs {
  Ptr<const Mpls::LfibCorestoreStatus> lfibIn;       // for each label, the next hops that get a copy
  Ptr<const Mpls::LfibCorestoreStatus> lfibDecapIn;  // and the VPNs in which this router takes a copy itself
  Memtab::Fib::Adjacencies adjacencies;

  bool operator==(const StaticMulticastInputs&) const = default;
};

// Makes the route of each static multicast label: a via for each next hop that is resolved, and one for each VPN in
// which the packet is decapsulated. With both, this router is a bud node of the multicast tree; with neither, the label
// has no route.
//
// The routes in the LFIB and the requests to the resolver stay when the machine ends, and its successor takes them
// over.
class LfibMulticastStaticConfigSm final : public Kiv::StateMachine {
 public:
  LfibMulticastStaticConfigSm(StaticMulticastInputs inputs, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                              const Ptr<Routing::NexthopBacklog>& nexthopBacklog,
                              Ptr<const Routing::NexthopVrfStatus> nexthopStatus, const Ptr<Mpls::LfibStatus>& lfibOut,
                              const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  void handleInitialized() override;
  void handleStaticMulticastViaSet(Zonet::MplsLabel label);
  void handleStaticMulticastIpLookupViaSet(Zonet::MplsLabel label);
  void updateLfib(Zonet::MplsLabel label);
  void addMplsVia(Mpls::ConsolidatedLfibRoute& route, const Mpls::LfibCorestoreMplsVia& via) const;
  Zonet::IntfId getNexthopIntf(const Zonet::IpGenAddr& hop) const;

  StaticMulticastInputs in_;
  const Ptr<const Routing::NexthopVrfStatus> nexthopStatus_;
  const Ptr<Mpls::LfibWriter> lfibWriter_;
  NexthopRequests nexthops_;
  Zok::ReviewQueue<Zonet::MplsLabel> routeReviewBacklog_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
