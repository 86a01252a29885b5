#pragma once
#include "platform/kiv/TwoWayRelation.h"
#include "platform/mpls/machines/LfibRouteReviewSm.h"
#include "platform/mpls/status/LfibL2EvpnStatus.h"

namespace Mpls {

// Says in which VLAN the frames below each label are bridged; the first of a route's VLAN and EVPN vias decides. One
// that is not VLAN-aware names the VLAN. A VLAN-aware one leaves it to the frame's tag: the label gets an entry for
// each tag that has a VLAN in the via's dot1q entry.
class LfibL2EvpnSm final : public LfibRouteReviewSm {
 public:
  LfibL2EvpnSm(const Ptr<const LfibStatus>& lfib, const Ptr<const LfibTrackingStatus>& tracking,
               Ptr<LfibL2EvpnStatus> output, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  void review(const RouteKey& route, std::span<const LfibViaKey> vias) override;
  void updateTags(const RouteKey& route, const LfibDot1qTagToVlanKey& key);

  const Ptr<LfibL2EvpnStatus> output_;
  const Ptr<Kiv::Relation<RouteKey, uint16_t>> tags_ = Lumo::make<Kiv::Relation<RouteKey, uint16_t>>("tags");
  Kiv::TwoWayRelation<RouteKey, LfibDot1qTagToVlanKey> dot1qKeys_{"dot1qKeys"};
  Zok::FanOut<LfibDot1qTagToVlanKey, RouteKey> routesOf_;
};

}  // namespace Mpls
