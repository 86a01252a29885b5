#pragma once
#include "MplsAgent/split/MbbHolds.h"
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Keeps where each multicast route of the merged LFIB is programmed: in decapsulation, in transit, or in both. A route
// counts as programmed in a split when the LfibHwStatus of that split says so of the route itself, and of each of its
// vias that look the packet up here (`decapVias`).
class RouteKeyLfibSplitDecapProgrammedSm final : public Kiv::StateMachine {
 public:
  RouteKeyLfibSplitDecapProgrammedSm(Ptr<const Mpls::LfibHwStatus> transitLfibHwStatus,
                                     Ptr<const Mpls::LfibHwStatus> decapLfibHwStatus,
                                     Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias,
                                     Ptr<const Mpls::LfibStatus> lfib, Ptr<RouteSplits> programmed);

 private:
  void handleInitialized() override;
  void handleRoute(const Mpls::RouteKey& key);
  void handleUnprogrammedRoute(const Mpls::RouteKey& key, LfibSplitType split);
  void handleMcastVia(const Mpls::MulticastLfibViaInfoKey& via, LfibSplitType split);
  void updateRouteKeyProgrammedLfibSplit(const Mpls::RouteKey& key, LfibSplitType split);
  bool isProgrammed(const Mpls::RouteKey& key, const Mpls::LfibHwStatus& status) const;
  const Ptr<const Mpls::LfibHwStatus>& statusOf(LfibSplitType split) const;

  const Ptr<const Mpls::LfibHwStatus> transitLfibHwStatus_, decapLfibHwStatus_;
  const Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias_;
  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<RouteSplits> programmed_;
};

}  // namespace MplsAgent
