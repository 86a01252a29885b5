#pragma once
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/Kiv.h"

namespace MplsAgent {

// Links each multicast route of the merged LFIB with those vias of its via set that look the packet up. The split reads
// in this map which vias must be programmed before such a route counts as programmed. Backup vias are left out, since
// no hardware status reports them.
class LfibRouteKeyViaSetKeyViaKeyMappingSm final : public Kiv::StateMachine {
 public:
  LfibRouteKeyViaSetKeyViaKeyMappingSm(Ptr<const LfibViaSetKeyRouteKeyInfoColl> routes,
                                       Ptr<const Mpls::LfibStatus> lfib,
                                       Ptr<LfibRouteKeyViaSetKeyViaKeyMap> mcastDecapMap);

 private:
  void handleInitialized() override;
  void handleViaSet(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::LfibViaSet* before);
  void handleViaSetKeyRouteKeyInfo(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::RouteKey& routeKey);
  void handleViaSetKeyViaKeyInfo(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::LfibViaKey& viaKey);
  void processRouteKeyViaSetKeyViaKey(const Mpls::RouteKey& routeKey, const LfibViaSetKeyViaKey& pair);

  const Ptr<const LfibViaSetKeyRouteKeyInfoColl> routes_;
  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<LfibRouteKeyViaSetKeyViaKeyMap> map_;
};

}  // namespace MplsAgent
