#pragma once
#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatus.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/machines/LfibTrackingSm.h"

namespace MplsAgent {

using LfibMcastViaSetKeyRouteKeyMappingSm = Mpls::LfibViaSetKeyRouteKeyMappingSm<Mpls::LfibTrackingMode::multicast>;
using LfibViaKeyMcastViaSetKeyMappingSm = Mpls::LfibViaKeyViaSetKeyMappingSm<Mpls::LfibTrackingMode::multicast>;

// Writes into `programmable` the triples of route, multicast via set and via that are complete in the decapsulation
// LFIB: the route leads to the via set, the via set lists the via, and the via is there and looks the packet up. The
// two machines above keep `routes` and `viaSets`.
class LfibDecapProgrammableSm final : public Kiv::StateMachine {
 public:
  LfibDecapProgrammableSm(Ptr<const Mpls::LfibStatus> decapLfibStatus,
                          Ptr<const Mpls::LfibViaSetKeyRouteKeySetColl> routes,
                          Ptr<const Mpls::LfibViaKeyViaSetKeySetColl> viaSets,
                          Ptr<LfibRouteKeyViaSetKeyViaKeyColl> programmable);

 private:
  void handleInitialized() override;
  void handleVia(const Mpls::LfibViaKey& viaKey);
  void handleViaSetKeyRouteKey(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::RouteKey& routeKey);
  void handleViaKeyViaSetKey(const Mpls::LfibViaKey& viaKey, const Mpls::LfibViaSetKey& viaSetKey);
  void updateRouteKeyViaSetKeyViaKey(const LfibRouteKeyViaSetKeyViaKey& triple);

  const Ptr<const Mpls::LfibStatus> decapLfibStatus_;
  const Ptr<const Mpls::LfibViaSetKeyRouteKeySetColl> routes_;
  const Ptr<const Mpls::LfibViaKeyViaSetKeySetColl> viaSets_;
  const Ptr<LfibRouteKeyViaSetKeyViaKeyColl> programmable_;
};

}  // namespace MplsAgent
