/*
 * Keeps a set of route, via set and via triples in step with the decapsulation LFIB and two link
 * collections. A notice names only one or two of the three keys, so the handlers look up the
 * others and pass each resulting triple to updateRouteKeyViaSetKeyViaKey(). That method alone
 * writes the result, and it decides from the present state, not from what the notice said.
 */
#include "MplsAgent/hwstatus/LfibDecapProgrammableSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibDecapProgrammableSm");

using Mpls::LfibStatus;
using Mpls::LfibViaKey;
using Mpls::LfibViaSetKey;

LfibDecapProgrammableSm::LfibDecapProgrammableSm(Ptr<const LfibStatus> decapLfibStatus,
                                                 Ptr<const Mpls::LfibViaSetKeyRouteKeySetColl> routes,
                                                 Ptr<const Mpls::LfibViaKeyViaSetKeySetColl> viaSets,
                                                 Ptr<LfibRouteKeyViaSetKeyViaKeyColl> programmable)
    : decapLfibStatus_(std::move(decapLfibStatus)),
      routes_(std::move(routes)),
      viaSets_(std::move(viaSets)),
      programmable_(std::move(programmable)) {
  // A via may stand in either of two tables, and one is enough. Both lead to the same handler, so
  // a via that leaves one table while it is in the other keeps its triples.
  watch<LfibStatus::ipLookupViaAttr>(decapLfibStatus_, [this](const LfibViaKey& key) { handleVia(key); });
  watch<LfibStatus::multicastIpLookupViaAttr>(decapLfibStatus_, [this](const LfibViaKey& key) { handleVia(key); });
  watch<Mpls::LfibViaSetKeyRouteKeySetColl::linkAttr>(
      routes_, [this](const auto& link) { handleViaSetKeyRouteKey(link.key, link.value); });
  watch<Mpls::LfibViaKeyViaSetKeySetColl::linkAttr>(
      viaSets_, [this](const auto& link) { handleViaKeyViaSetKey(link.key, link.value); });
}

void LfibDecapProgrammableSm::handleInitialized() {
  TRACE_HANDLER();
  // Walking the route links is enough here, as no triple is complete without one. A triple whose
  // via link is not in viaSets_ yet is turned down now and looked at again when that link is
  // announced.
  for (const auto& [viaSetKey, routeKey] : routes_->links()) handleViaSetKeyRouteKey(viaSetKey, routeKey);
}

// Fans out in two steps, first to the via sets that list the via and then to the routes of each. A
// via in 2 via sets with 3 routes each leads to 6 checks.
void LfibDecapProgrammableSm::handleVia(const LfibViaKey& viaKey) {
  TRACE_HANDLER(viaKey);
  for (const LfibViaSetKey& viaSetKey : viaSets_->values(viaKey)) handleViaKeyViaSetKey(viaKey, viaSetKey);
}

void LfibDecapProgrammableSm::handleViaSetKeyRouteKey(const LfibViaSetKey& viaSetKey, const Mpls::RouteKey& routeKey) {
  TRACE_HANDLER(viaSetKey, routeKey);
  const Mpls::LfibViaSet viaSet = decapLfibStatus_->viaSet(viaSetKey);
  for (const LfibViaKey& viaKey : viaSet.viaKey()) updateRouteKeyViaSetKeyViaKey({routeKey, viaSetKey, viaKey});
}

void LfibDecapProgrammableSm::handleViaKeyViaSetKey(const LfibViaKey& viaKey, const LfibViaSetKey& viaSetKey) {
  TRACE_HANDLER(viaKey, viaSetKey);
  for (const Mpls::RouteKey& routeKey : routes_->values(viaSetKey))
    updateRouteKeyViaSetKeyViaKey({routeKey, viaSetKey, viaKey});
}

// Serves additions and removals alike: after a link has gone, linkHas() is false and the triple is
// deleted. The delete is also called for triples that were never entered. The order of the checks
// only decides which reason is traced.
void LfibDecapProgrammableSm::updateRouteKeyViaSetKeyViaKey(const LfibRouteKeyViaSetKeyViaKey& triple) {
  const auto& [routeKey, viaSetKey, viaKey] = triple;
  TRACE_HANDLER(routeKey, viaSetKey, viaKey);
  bool create = false;
  if (!viaSets_->linkHas(viaKey, viaSetKey))
    TRACE_AT(5, "viaKey not mapped with viaSetKey");
  else if (!decapLfibStatus_->ipLookupViaHas(viaKey) && !decapLfibStatus_->multicastIpLookupViaHas(viaKey))
    TRACE_AT(5, "viaKey not in ipLookupVia or multicastIpLookupVia");
  else if (!routes_->linkHas(viaSetKey, routeKey))
    TRACE_AT(5, "viaSetKey not mapped with routeKey");
  else
    create = true;
  TRACE_AT(5, "Create: {}", create);
  if (create)
    programmable_->routeKeyViaSetKeyViaKeyIs(triple);
  else
    programmable_->routeKeyViaSetKeyViaKeyDel(triple);
}

}  // namespace MplsAgent
