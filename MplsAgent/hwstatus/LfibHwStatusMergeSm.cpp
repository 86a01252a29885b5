#include "MplsAgent/hwstatus/LfibHwStatusMergeSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibHwStatusMergeSm");

using Mpls::LfibHwStatus;
using Mpls::LfibViaSetKey;
using Mpls::LfibViaSetType;
using Mpls::RouteKey;

static constexpr uint32_t kFewRoutes = 8;  // for a via set with more, Input::programmed lists the programmed routes

LfibHwStatusMergeSm::LfibHwStatusMergeSm(Ptr<const LfibHwStatus> transitLfibHwStatus,
                                         Ptr<const LfibHwStatus> decapLfibHwStatus, TrackedLfib merged,
                                         Ptr<LfibHwStatus> systemLfibHwStatus, Ptr<Zok::TaskScheduler> scheduler)
    : inputs_{Input{"transitLfibHwStatus", std::move(transitLfibHwStatus)},
              Input{"decapLfibHwStatus", std::move(decapLfibHwStatus)}},
      merged_(std::move(merged)),
      systemLfibHwStatus_(std::move(systemLfibHwStatus)),
      walks_(this, std::move(scheduler), "LfibHwStatusMergeSm") {
  for (const Input& input : inputs_) {
    watch<LfibHwStatus::unprogrammedRouteAttr>(input.status,
                                               [this](const RouteKey& key) { processUnprogrammedRoute(key); });
    watch<LfibHwStatus::viaSetAttr>(input.status, [this](const LfibViaSetKey& key) { updateViaSet(key); });
    watch<LfibHwStatus::mcastViaAttr>(input.status, [this](const LfibViaSetKeyViaKey& key) { updateMcastVia(key); });
  }
  watch<LfibViaSetKeyRouteKeyInfoColl::linkAttr>(
      merged_.routes, [this](const auto& link) { handleRouteKeyViaSetKeyViaKeyMapping(link.value, link.key); });
  watch<LfibViaSetKeyViaKeyInfoColl::linkAttr>(merged_.vias, [this](const auto& link) {
    if (link.key.isMulticast()) updateMcastVia({link.key, link.value});
  });
}

// All routes come first: they decide which of the other entries count.
void LfibHwStatusMergeSm::handleInitialized() {
  TRACE_HANDLER();
  const std::array<const LfibHwStatus*, 3> tables{systemLfibHwStatus_.get(), inputs_[0].status.get(),
                                                  inputs_[1].status.get()};
  for (const LfibHwStatus* table : tables)
    walks_.add(table->unprogrammedRoute(), [this](const auto& info) { updateUnprogrammedRoute(info.key()); });
  for (const LfibHwStatus* table : tables) {
    walks_.add(table->viaSet(), [this](const auto& info) { updateViaSet(info.key()); });
    walks_.add(table->mcastVia(), [this](const auto& info) { updateMcastVia(info.key()); });
  }
}

void LfibHwStatusMergeSm::processUnprogrammedRoute(const RouteKey& key) {
  TRACE_HANDLER(key);
  if (const LfibViaSetKey viaSetKey = updateUnprogrammedRoute(key)) updateViasOf(viaSetKey);
}

// A route has joined or left a via set. When the number of the set's routes rises above kFewRoutes, all its programmed
// routes are noted in Input::programmed. When it falls to kFewRoutes, they are removed from there.
void LfibHwStatusMergeSm::handleRouteKeyViaSetKeyViaKeyMapping(const RouteKey& routeKey,
                                                               const LfibViaSetKey& viaSetKey) {
  const auto routes = merged_.routes->values(viaSetKey);
  const bool many = routes.size() > kFewRoutes;
  const bool joined = merged_.routes->linkHas(viaSetKey, routeKey);
  noteRoute(viaSetKey, routeKey, many && joined);
  if (routes.size() == kFewRoutes || routes.size() == kFewRoutes + 1)
    for (const RouteKey& route : routes) noteRoute(viaSetKey, route, many);
  // A route that joins without being programmed changes nothing. A route that leaves always counts, even if it is not
  // programmed now: it may have been until just before, and the notice of that, if it is yet to come, updates only the
  // route's new via set.
  if (joined && !inputs_[0].status->programmed(routeKey) && !inputs_[1].status->programmed(routeKey)) return;
  TRACE_HANDLER(routeKey, viaSetKey);
  updateViasOf(viaSetKey);
}

// Returns the via set of the merged route, if there is one.
LfibViaSetKey LfibHwStatusMergeSm::updateUnprogrammedRoute(const RouteKey& key) {
  update<LfibHwStatus::unprogrammedRouteAttr>("route", key, [](const Input&) { return true; });
  const Mpls::LfibRoute* route = Mpls::LfibStatus::lfibRouteAttr::read(*merged_.lfib, key);
  if (!route) return {};
  noteRoute(route->viaSetKey, key, merged_.routes->values(route->viaSetKey).size() > kFewRoutes);
  return route->viaSetKey;
}

void LfibHwStatusMergeSm::updateViasOf(const LfibViaSetKey& key) {
  if (!key.isMulticast()) return updateViaSet(key);
  for (const Mpls::LfibViaKey& via : merged_.vias->values(key)) updateMcastVia({key, via});
}

void LfibHwStatusMergeSm::updateViaSet(const LfibViaSetKey& key) {
  TRACE_HANDLER(key);
  update<LfibHwStatus::viaSetAttr>("viaSet", key, [&](const Input& input) {
    TRACE_AT(5, "Getting viaSet from {}", input.name);
    return key.viaSetType == LfibViaSetType::unicast && viaSetKeyViaKeyMapsToProgrammedRoute(key, input);
  });
}

void LfibHwStatusMergeSm::updateMcastVia(const LfibViaSetKeyViaKey& key) {
  TRACE_HANDLER(key.viaSetKey, key.viaKey);
  update<LfibHwStatus::mcastViaAttr>("mcastVia", key, [&](const Input& input) {
    TRACE_AT(5, "Getting mcastVia from {}", input.name);
    return key.viaSetKey.isMulticast() && merged_.vias->linkHas(key.viaSetKey, key.viaKey) &&
           viaSetKeyViaKeyMapsToProgrammedRoute(key.viaSetKey, input);
  });
}

// counts(input) says whether the entry that an input has for the key is to be looked at.
template <class Table>
void LfibHwStatusMergeSm::update(const char* kind, const typename Table::Key& key, auto counts) {
  const typename Table::Before* chosen = nullptr;
  const char* from = nullptr;
  for (const Input& input : inputs_) {
    const auto* info = Table::read(*input.status, key);
    if (!info || (chosen && !info->isProgrammed()) || !counts(input)) continue;
    chosen = info;
    from = input.name;
    if (info->isProgrammed()) break;
  }
  if (chosen) {
    TRACE_AT(5, "Found {} {} in {}", chosen->isProgrammed() ? "programmed" : "non-programmed", kind, from);
    Table::is(*systemLfibHwStatus_, *chosen);
  } else {
    TRACE_AT(5, "No {}s found", kind);
    Table::del(*systemLfibHwStatus_, key);
  }
}

bool LfibHwStatusMergeSm::viaSetKeyViaKeyMapsToProgrammedRoute(const LfibViaSetKey& key, const Input& input) const {
  const auto routes = merged_.routes->values(key);
  if (routes.size() > kFewRoutes) {
    const uint32_t programmed = input.programmed->values(key).size();
    TRACE_AT(5, "ViaSetKeyViaKey maps to {} programmed routeKeys", programmed);
    return programmed > 0;
  }
  for (const RouteKey& route : routes) {
    if (!input.status->programmed(route)) continue;
    TRACE_AT(5, "ViaSetKeyViaKey maps to programmed routeKey: {}", route);
    return true;
  }
  TRACE_AT(5, "ViaSetKeyViaKey does not map to a programmed routeKey");
  return false;
}

// ofMany: the route is on the via set, and that has more than kFewRoutes routes.
void LfibHwStatusMergeSm::noteRoute(const LfibViaSetKey& viaSetKey, const RouteKey& routeKey, bool ofMany) {
  for (const Input& input : inputs_) {
    if (ofMany && input.status->programmed(routeKey))
      input.programmed->linkIs(viaSetKey, routeKey);
    else
      input.programmed->linkDel(viaSetKey, routeKey);
  }
}

}  // namespace MplsAgent
