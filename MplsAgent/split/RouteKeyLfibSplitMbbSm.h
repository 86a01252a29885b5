#pragma once
#include "MplsAgent/split/MbbHolds.h"
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Holds a multicast route while it is wanted in decapsulation or transit and not programmed there: its copy in the
// other output goes on forwarding meanwhile. The hold has no time limit: it ends when the route is reported as
// programmed there, or is no longer wanted there.
//
// For decapsulation only routes are reported that have a via in `decapVias`, so no other route is held for it.
class RouteKeyLfibSplitMbbSm final : public Kiv::StateMachine {
 public:
  RouteKeyLfibSplitMbbSm(Ptr<const RouteSplits> programmed, Ptr<const LfibRouteKeyLfibSplitInfoColl> wanted,
                         Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias, Ptr<const Mpls::LfibStatus> lfib,
                         Ptr<RouteSplits> held);

 private:
  void handleInitialized() override;
  void handleLfibRoute(const Mpls::RouteKey& key);
  void processLfibRouteKeyLfibSplit(const Mpls::RouteKey& key, LfibSplitType split);

  const Ptr<const RouteSplits> programmed_;
  const Ptr<const LfibRouteKeyLfibSplitInfoColl> wanted_;
  const Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias_;
  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<RouteSplits> held_;
};

}  // namespace MplsAgent
