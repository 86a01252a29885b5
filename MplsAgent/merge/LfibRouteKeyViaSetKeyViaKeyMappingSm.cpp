#include "MplsAgent/merge/LfibRouteKeyViaSetKeyViaKeyMappingSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("LfibRouteKeyViaSetKeyViaKeyMappingSm");

bool isMulticast(const Mpls::LfibViaSetKey& key) { return key.viaSetType == Mpls::LfibViaSetType::multicast; }

bool looksUp(const Mpls::LfibViaKey& key) {
  return key.viaType == Mpls::LfibViaType::ipLookup || key.viaType == Mpls::LfibViaType::multicastIpLookup;
}

}  // namespace

LfibRouteKeyViaSetKeyViaKeyMappingSm::LfibRouteKeyViaSetKeyViaKeyMappingSm(
    Kiv::Ptr<const LfibViaSetKeyRouteKeyInfoColl> routes, Kiv::Ptr<const LfibViaSetKeyViaKeyInfoColl> vias,
    Kiv::Ptr<LfibRouteKeyViaSetKeyViaKeyMap> mcastDecapMap)
    : routes_(std::move(routes)), vias_(std::move(vias)), map_(std::move(mcastDecapMap)) {
  watch<LfibViaSetKeyRouteKeyInfoColl::linkAttr>(routes_, [this](const auto& link) {
    if (isMulticast(link.key)) handleViaSetKeyRouteKeyInfo(link.key, link.value);
  });
  watch<LfibViaSetKeyViaKeyInfoColl::linkAttr>(vias_, [this](const auto& link) {
    if (isMulticast(link.key) && looksUp(link.value)) handleViaSetKeyViaKeyInfo(link.key, link.value);
  });
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleInitialized() {
  TRACE_HANDLER();
  for (const auto& [routeKey, pair] : map_->forward()->links()) processRouteKeyViaSetKeyViaKey(routeKey, pair);
  for (const auto& [viaSetKey, routeKey] : routes_->links())
    if (isMulticast(viaSetKey)) handleViaSetKeyRouteKeyInfo(viaSetKey, routeKey);
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleViaSetKeyRouteKeyInfo(const Mpls::LfibViaSetKey& viaSetKey,
                                                                       const Mpls::RouteKey& routeKey) {
  TRACE_HANDLER(viaSetKey, routeKey);
  if (routes_->linkHas(viaSetKey, routeKey))
    for (const Mpls::LfibViaKey& via : vias_->values(viaSetKey))
      processRouteKeyViaSetKeyViaKey(routeKey, {viaSetKey, via});
  else
    for (const LfibViaSetKeyViaKey& pair : map_->values(routeKey)) processRouteKeyViaSetKeyViaKey(routeKey, pair);
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleViaSetKeyViaKeyInfo(const Mpls::LfibViaSetKey& viaSetKey,
                                                                     const Mpls::LfibViaKey& viaKey) {
  TRACE_HANDLER(viaSetKey, viaKey);
  const LfibViaSetKeyViaKey pair{viaSetKey, viaKey};
  if (vias_->linkHas(viaSetKey, viaKey))
    for (const Mpls::RouteKey& route : routes_->values(viaSetKey)) processRouteKeyViaSetKeyViaKey(route, pair);
  else
    for (const Mpls::RouteKey& route : map_->keys(pair)) processRouteKeyViaSetKeyViaKey(route, pair);
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::processRouteKeyViaSetKeyViaKey(const Mpls::RouteKey& routeKey,
                                                                          const LfibViaSetKeyViaKey& pair) {
  const auto& [viaSetKey, viaKey] = pair;
  TRACE_HANDLER(routeKey, viaSetKey, viaKey);
  bool present = false;
  if (!routes_->linkHas(viaSetKey, routeKey))
    TRACE_AT(5, "RouteKey not associated with viaSetKey");
  else if (!vias_->linkHas(viaSetKey, viaKey))
    TRACE_AT(5, "ViaKey not associated with viaSetKey");
  else
    present = true;
  const bool decap = looksUp(viaKey);
  TRACE_AT(5, "Create: {} mcastDecap: {}", present, decap);
  if (present && decap)
    map_->linkIs(routeKey, pair);
  else
    map_->linkDel(routeKey, pair);
}

}  // namespace MplsAgent
