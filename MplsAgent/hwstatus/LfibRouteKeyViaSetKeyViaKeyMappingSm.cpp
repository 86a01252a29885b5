/*
 * Keeps the map equal to a join of two inputs: which routes use a multicast via set, and which
 * vias that set lists. A change in either input is turned into candidate triples, and
 * processRouteKeyViaSetKeyViaKey() decides each of them afresh from the current inputs. So it does
 * not matter which input changed first, or whether a triple is visited twice. When something has
 * gone, the routes or pairs to visit come from the map itself, since the inputs may no longer lead
 * to them.
 */
#include "MplsAgent/hwstatus/LfibRouteKeyViaSetKeyViaKeyMappingSm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("LfibRouteKeyViaSetKeyViaKeyMappingSm");

bool looksUp(const Mpls::LfibViaKey& key) {
  return key.viaType == Mpls::LfibViaType::ipLookup || key.viaType == Mpls::LfibViaType::multicastIpLookup;
}

// A null via set lists nothing, so callers need no case of their own for a via set that is absent
// now or was absent before.
bool lists(const Mpls::LfibViaSet* viaSet, const Mpls::LfibViaKey& via) {
  return viaSet && std::ranges::count(viaSet->viaKey(), via);
}

}  // namespace

LfibRouteKeyViaSetKeyViaKeyMappingSm::LfibRouteKeyViaSetKeyViaKeyMappingSm(
    Ptr<const LfibViaSetKeyRouteKeyInfoColl> routes, Ptr<const Mpls::LfibStatus> lfib,
    Ptr<LfibRouteKeyViaSetKeyViaKeyMap> mcastDecapMap)
    : routes_(std::move(routes)), lfib_(std::move(lfib)), map_(std::move(mcastDecapMap)) {
  watch<LfibViaSetKeyRouteKeyInfoColl::linkAttr>(routes_, [this](const auto& link) {
    if (link.key.isMulticast()) handleViaSetKeyRouteKeyInfo(link.key, link.value);
  });
  watch<Mpls::LfibStatus::viaSetAttr>(lfib_, [this](const Mpls::LfibViaSetKey& key, const Mpls::LfibViaSet* before) {
    if (key.isMulticast()) handleViaSet(key, before);
  });
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleInitialized() {
  TRACE_HANDLER();
  // Links that the map already holds are checked first and dropped if the inputs no longer bear
  // them out. The second loop then adds what is missing.
  for (const auto& [routeKey, pair] : map_->forward()->links()) processRouteKeyViaSetKeyViaKey(routeKey, pair);
  for (const auto& [viaSetKey, routeKey] : routes_->links())
    if (viaSetKey.isMulticast()) handleViaSetKeyRouteKeyInfo(viaSetKey, routeKey);
}

// Goes through the routes of the via set only when a via that looks packets up has come or gone. The others, one for
// each branch of a multicast tree, change often, and the via set may have many routes.
void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleViaSet(const Mpls::LfibViaSetKey& viaSetKey,
                                                        const Mpls::LfibViaSet* before) {
  const Mpls::LfibViaSet now = lfib_->viaSet(viaSetKey);
  // With {A, B} before and {A, C} now, where A and C look packets up and B does not, only C is
  // passed on: A is in both versions and B is of no interest. If there was no version before, each
  // via that looks packets up counts as new.
  for (const Mpls::LfibViaKey& via : now.viaKey())
    if (looksUp(via) && !lists(before, via)) handleViaSetKeyViaKeyInfo(viaSetKey, via);
  if (!before) return;
  for (const Mpls::LfibViaKey& via : before->viaKey())
    if (looksUp(via) && !lists(&now, via)) handleViaSetKeyViaKeyInfo(viaSetKey, via);
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleViaSetKeyRouteKeyInfo(const Mpls::LfibViaSetKey& viaSetKey,
                                                                       const Mpls::RouteKey& routeKey) {
  TRACE_HANDLER(viaSetKey, routeKey);
  const Mpls::LfibViaSet viaSet = lfib_->viaSet(viaSetKey);
  if (routes_->linkHas(viaSetKey, routeKey)) {
    for (const Mpls::LfibViaKey& via : viaSet.viaKey())
      if (looksUp(via)) processRouteKeyViaSetKeyViaKey(routeKey, {viaSetKey, via});
  } else {
    // The via set may have changed or gone along with the link, so the map tells which pairs the
    // route still has. Pairs of the route's other via sets come along and pass the check: when a
    // route moves from set S to set T, the notice for S drops the pairs of S and keeps those of T.
    for (const LfibViaSetKeyViaKey& pair : map_->values(routeKey)) processRouteKeyViaSetKeyViaKey(routeKey, pair);
  }
}

void LfibRouteKeyViaSetKeyViaKeyMappingSm::handleViaSetKeyViaKeyInfo(const Mpls::LfibViaSetKey& viaSetKey,
                                                                     const Mpls::LfibViaKey& viaKey) {
  TRACE_HANDLER(viaSetKey, viaKey);
  const LfibViaSetKeyViaKey pair{viaSetKey, viaKey};
  // A via that is listed concerns all routes of the via set; one that has gone concerns only the
  // routes that the map still links with it.
  if (lists(Mpls::LfibStatus::viaSetAttr::read(*lfib_, viaSetKey), viaKey))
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
  else if (!lists(Mpls::LfibStatus::viaSetAttr::read(*lfib_, viaSetKey), viaKey))
    TRACE_AT(5, "ViaKey not associated with viaSetKey");
  else
    present = true;
  // Tested again although most callers have done so, because the links found in the map at the
  // start come here unfiltered.
  const bool decap = looksUp(viaKey);
  TRACE_AT(5, "Create: {} mcastDecap: {}", present, decap);
  if (present && decap)
    map_->linkIs(routeKey, pair);
  else
    map_->linkDel(routeKey, pair);
}

}  // namespace MplsAgent
