/*
 * Keeps two reverse relations in step with the LFIB: from a via set to the routes that name it,
 * and from a via to the via sets that list it. In both mapping machines, a watch hands a changed
 * key and its former value to a handler, and the walk begun in handleInitialized feeds existing
 * entries to that same handler with a null former value. The handlers read the present state from
 * the LFIB by key, so it doesn't matter whether a walk or a notice reaches an entry first.
 * LfibTrackingSm runs the two on one LFIB.
 */
#include "platform/mpls/machines/LfibTrackingSm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace Mpls {
namespace {

TRACE_MODULE("LfibTrackingSm");

// Mode `all` accepts a via set whatever its key; mode `multicast` leaves unicast ones out of the
// relations.
bool tracks(LfibTrackingMode mode, const LfibViaSetKey& key) {
  return mode == LfibTrackingMode::all || key.isMulticast();
}

}  // namespace

template <LfibTrackingMode mode>
LfibViaSetKeyRouteKeyMappingSm<mode>::LfibViaSetKeyRouteKeyMappingSm(Ptr<const LfibStatus> lfibStatus,
                                                                     Ptr<LfibViaSetKeyRouteKeySetColl> output,
                                                                     Ptr<Zok::TaskScheduler> scheduler,
                                                                     std::string name)
    : lfibStatus_(std::move(lfibStatus)),
      output_(std::move(output)),
      walks_(this, std::move(scheduler), std::move(name)) {
  watch<LfibStatus::lfibRouteAttr>(
      lfibStatus_, [this](const RouteKey& key, const LfibRoute* before) { handleLfibRoute(key, before); });
}

template <LfibTrackingMode mode>
void LfibViaSetKeyRouteKeyMappingSm<mode>::handleInitialized() {
  TRACE_HANDLER();
  // Without routes there is nothing to walk; later ones arrive through the watch.
  if (!lfibStatus_->lfibRoutes()) return;
  walks_.add(lfibStatus_->lfibRoute(), [this](const LfibRoute& route) { handleLfibRoute(route.key(), nullptr); });
}

// Checks the former via set as well as the present one, since the route may have moved. If label
// 100 moves from via set A to B, the first call unlinks A and the second links B. For a deleted
// route only the first call is made, and it unlinks.
template <LfibTrackingMode mode>
void LfibViaSetKeyRouteKeyMappingSm<mode>::handleLfibRoute(const RouteKey& key, const LfibRoute* before) {
  TRACE_HANDLER(key);
  if (before) processRouteKeyViaSetKey(key, before->viaSetKey);
  if (const auto route = lfibStatus_->lfibRouteFind(key)) processRouteKeyViaSetKey(key, route->viaSetKey);
}

template <LfibTrackingMode mode>
void LfibViaSetKeyRouteKeyMappingSm<mode>::processRouteKeyViaSetKey(const RouteKey& routeKey,
                                                                    const LfibViaSetKey& viaSetKey) {
  if (!tracks(mode, viaSetKey)) {
    TRACE_AT(5, "Not multicast");
    return;
  }
  const LfibRoute* route = LfibStatus::lfibRouteAttr::read(*lfibStatus_, routeKey);
  // No return here: a missing route leaves `create` false, so that the link of a deleted route is
  // removed below.
  if (!route) TRACE_AT(5, "No routeInfo");
  // The LFIB decides, not the caller: the link stays only if the route names this very via set
  // now.
  const bool create = route && route->viaSetKey == viaSetKey;
  TRACE_AT(5, "Create: {}", create);
  if (create)
    output_->linkIs(viaSetKey, routeKey);
  else
    output_->linkDel(viaSetKey, routeKey);
}

template <LfibTrackingMode mode>
LfibViaKeyViaSetKeyMappingSm<mode>::LfibViaKeyViaSetKeyMappingSm(Ptr<const LfibStatus> lfibStatus,
                                                                 Ptr<LfibViaKeyViaSetKeySetColl> output,
                                                                 Ptr<Zok::TaskScheduler> scheduler, std::string name)
    : lfibStatus_(std::move(lfibStatus)),
      output_(std::move(output)),
      walks_(this, std::move(scheduler), std::move(name)) {
  watch<LfibStatus::viaSetAttr>(
      lfibStatus_, [this](const LfibViaSetKey& key, const LfibViaSet* before) { handleViaSet(key, before); });
}

template <LfibTrackingMode mode>
void LfibViaKeyViaSetKeyMappingSm<mode>::handleInitialized() {
  TRACE_HANDLER();
  if (!lfibStatus_->viaSets()) return;
  walks_.add(lfibStatus_->viaSet(), [this](const LfibViaSet& viaSet) { handleViaSet(viaSet.key(), nullptr); });
}

// The via set gets its new vias before it loses the old ones.
template <LfibTrackingMode mode>
void LfibViaKeyViaSetKeyMappingSm<mode>::handleViaSet(const LfibViaSetKey& key, const LfibViaSet* before) {
  TRACE_HANDLER(key);
  if (!tracks(mode, key)) return;
  const LfibViaSet now = lfibStatus_->viaSet(key);
  for (const LfibViaKey& via : now.viaKey()) processViaKeyViaSetKey(via, key, true);
  if (!before) return;
  // Vias in both versions keep their links. From {X, Y} to {Y, Z}, the loop above links Y and Z,
  // and this one unlinks X alone.
  for (const LfibViaKey& via : before->viaKey())
    if (!std::ranges::count(now.viaKey(), via)) processViaKeyViaSetKey(via, key, false);
}

template <LfibTrackingMode mode>
void LfibViaKeyViaSetKeyMappingSm<mode>::processViaKeyViaSetKey(const LfibViaKey& viaKey,
                                                                const LfibViaSetKey& viaSetKey, bool create) {
  TRACE_AT(5, "Create: {}, viaKey: {}", create, viaKey);
  if (create)
    output_->linkIs(viaKey, viaSetKey);
  else
    output_->linkDel(viaKey, viaSetKey);
}

// The members are defined in this file, and nothing here runs the multicast machines, so other
// files could not link them without these two lines.
template class LfibViaSetKeyRouteKeyMappingSm<LfibTrackingMode::multicast>;
template class LfibViaKeyViaSetKeyMappingSm<LfibTrackingMode::multicast>;

LfibTrackingSm::LfibTrackingSm(const Ptr<const LfibStatus>& lfib, const Ptr<LfibTrackingStatus>& status,
                               const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name) {
  machines_.run<LfibViaSetKeyRouteKeyMappingSm<LfibTrackingMode::all>>(lfib, status->routes, scheduler, name);
  machines_.run<LfibViaKeyViaSetKeyMappingSm<LfibTrackingMode::all>>(lfib, status->viaSets, scheduler, name);
}

}  // namespace Mpls
