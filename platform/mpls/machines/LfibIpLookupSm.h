#pragma once
#include "platform/mpls/machines/LfibRouteReviewSm.h"
#include "platform/mpls/status/LfibIpLookupStatus.h"

namespace Mpls {

// Lists in LfibIpLookupStatus the label, the VRF and the payload type of every IP-lookup via of every route. When a
// label changes, its old entry goes before the new one comes. It leaves out the explicit-null labels of the default
// VRF: the agent lists these itself while IP routing is on.
class LfibIpLookupSm final : public LfibRouteReviewSm {
 public:
  LfibIpLookupSm(Ptr<const LfibStatus> lfib, const Ptr<const LfibTrackingStatus>& tracking,
                 Ptr<LfibIpLookupStatus> output, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Written = Kiv::Relation<RouteKey, LfibIpLookupStatusLabelVrfAf>;

  void review(const RouteKey& route, std::span<const LfibViaKey> vias) override;

  const Ptr<LfibIpLookupStatus> output_;
  const Ptr<Written> written_ = Lumo::make<Written>("written");
};

}  // namespace Mpls
