/*
 * Leads each change to the routes it concerns. A via goes through viaSetsOf_ to its via sets, a
 * via set through routesOf_ to its routes, and a route into routes_, which calls handleRoute().
 * That reads the LFIB afresh, so review() sees the present state, whatever the change was.
 */
#include "platform/mpls/machines/LfibRouteReviewSm.h"

namespace Mpls {

LfibRouteReviewSm::LfibRouteReviewSm(Ptr<const LfibStatus> lfib, const LfibTrackingStatus& tracking,
                                     const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name)
    : lfib_(std::move(lfib)),
      routes_(this, scheduler, name, [this](const RouteKey& key) { handleRoute(key); }),
      routesOf_(this, scheduler, name, tracking.routes, [this](auto&, const RouteKey& key) { routes_.add(key); }),
      viaSetsOf_(this, scheduler, name, tracking.viaSets,
                 [this](auto&, const LfibViaSetKey& key) { routesOf_.add(key); }) {
  watch<LfibViaSetKeyRouteKeySetColl::linkAttr>(tracking.routes, [this](const auto& link) { routes_.add(link.value); });
  watch<LfibViaKeyViaSetKeySetColl::linkAttr>(tracking.viaSets,
                                              [this](const auto& link) { routesOf_.add(link.value); });
  // The tracking reports the vias that a via set has got or lost, but not that their order has changed.
  watch<LfibStatus::viaSetAttr>(lfib_, [this](const LfibViaSetKey& key) { routesOf_.add(key); });
}

void LfibRouteReviewSm::handleRoute(const RouteKey& key) {
  const LfibRoute* route = LfibStatus::lfibRouteAttr::read(*lfib_, key);
  // A copy of the set, so the span stays valid during review() but not after it. Backup vias are
  // not passed on.
  const LfibViaSet viaSet = route ? lfib_->viaSet(route->viaSetKey) : LfibViaSet();
  review(key, viaSet.viaKey());
}

}  // namespace Mpls
