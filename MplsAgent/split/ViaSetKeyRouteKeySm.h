#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Keeps the routes that lead to each via set of an LFIB.
class ViaSetKeyRouteKeySm final : public Kiv::StateMachine {
 public:
  ViaSetKeyRouteKeySm(Ptr<const Mpls::LfibStatus> lfib, Ptr<LfibViaSetKeyRouteKeyInfoColl> output);

 private:
  void handleInitialized() override;
  void handleLfibRoute(const Mpls::RouteKey& key, const Mpls::LfibRoute* before);
  void processLfibRouteAndViaSet(const Mpls::RouteKey& routeKey, const Mpls::LfibViaSetKey& viaSetKey);

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<LfibViaSetKeyRouteKeyInfoColl> output_;
};

}  // namespace MplsAgent
