#pragma once
#include "platform/kiv/TwoWayRelation.h"
#include "platform/mpls/machines/LfibRouteReviewSm.h"
#include "platform/mpls/status/LfibL2EvpnStatus.h"

namespace Mpls {

// Writes into LfibL2EvpnStatus in which VLAN the frames below each label are bridged. The first of a route's vias
// that names a VLAN or an LfibDot1qTagToVlan decides. A VLAN holds for all frames of the label. With an
// LfibDot1qTagToVlan the frame's tag decides: the label gets an entry for each tag that has a VLAN there.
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
