/*
 * Keeps the relation from via sets to routes in step with the LFIB. The start and each route
 * change lead to the same check, which compares one pair with the LFIB as it is now and sets or
 * removes the link.
 */
#include "MplsAgent/split/ViaSetKeyRouteKeySm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("ViaSetKeyRouteKeySm");

using Mpls::LfibStatus;

ViaSetKeyRouteKeySm::ViaSetKeyRouteKeySm(Ptr<const LfibStatus> lfib, Ptr<LfibViaSetKeyRouteKeyInfoColl> output)
    : lfib_(std::move(lfib)), output_(std::move(output)) {
  watch<LfibStatus::lfibRouteAttr>(
      lfib_, [this](const Mpls::RouteKey& key, const Mpls::LfibRoute* before) { handleLfibRoute(key, before); });
}

void ViaSetKeyRouteKeySm::handleInitialized() {
  TRACE_HANDLER();
  // The output may have links from an earlier machine. Those whose route has gone can only be
  // found here, since the second loop sees just the present routes.
  for (const auto& [viaSetKey, routeKey] : output_->links()) processLfibRouteAndViaSet(routeKey, viaSetKey);
  for (const Mpls::LfibRoute& route : lfib_->lfibRoute()) processLfibRouteAndViaSet(route.routeKey, route.viaSetKey);
}

// The route leaves its old via set before it joins the new one.
void ViaSetKeyRouteKeySm::handleLfibRoute(const Mpls::RouteKey& key, const Mpls::LfibRoute* before) {
  TRACE_HANDLER("routeKey: {}", key);
  if (before) processLfibRouteAndViaSet(key, before->viaSetKey);
  if (const Mpls::LfibRoute* route = LfibStatus::lfibRouteAttr::read(*lfib_, key))
    processLfibRouteAndViaSet(key, route->viaSetKey);
}

void ViaSetKeyRouteKeySm::processLfibRouteAndViaSet(const Mpls::RouteKey& routeKey,
                                                    const Mpls::LfibViaSetKey& viaSetKey) {
  TRACE_HANDLER("routeKey: {}, viaSetKey: {}", routeKey, viaSetKey);
  const Mpls::LfibRoute* route = LfibStatus::lfibRouteAttr::read(*lfib_, routeKey);
  // When a route moves from via set A to B, the pair with A no longer matches and is deleted, then
  // the pair with B matches and is linked.
  if (route && route->viaSetKey == viaSetKey) {
    TRACE_DECISION("Adding mapping between routeKey and viaKey");
    output_->linkIs(viaSetKey, routeKey);
  } else {
    TRACE_DECISION("Deleting mapping between routeKey and viaKey");
    if (output_->linkDel(viaSetKey, routeKey) && !output_->keyHas(viaSetKey))
      TRACE_DECISION("viaSetKeyRouteKeyInfo empty, deleting");
  }
}

}  // namespace MplsAgent
