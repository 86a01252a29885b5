/*
 * Works out for which of the reported splits each multicast route is programmed, and keeps the
 * result as links in programmed_. Changes in either hardware status, in decapVias_ or in the
 * merged LFIB all end in updateRouteKeyProgrammedLfibSplit(). That method computes the answer
 * afresh from the current state, so neither the order of the events nor a repeated one changes the
 * result.
 */
#include "MplsAgent/split/RouteKeyLfibSplitDecapProgrammedSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::LfibHwStatus;
using Mpls::LfibStatus;
using Mpls::RouteKey;

TRACE_MODULE("RouteKeyLfibSplitDecapProgrammedSm", Trace::HandlerName::brief);

RouteKeyLfibSplitDecapProgrammedSm::RouteKeyLfibSplitDecapProgrammedSm(
    Ptr<const LfibHwStatus> transitLfibHwStatus, Ptr<const LfibHwStatus> decapLfibHwStatus,
    Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias, Ptr<const LfibStatus> lfib, Ptr<RouteSplits> programmed)
    : transitLfibHwStatus_(std::move(transitLfibHwStatus)),
      decapLfibHwStatus_(std::move(decapLfibHwStatus)),
      decapVias_(std::move(decapVias)),
      lfib_(std::move(lfib)),
      programmed_(std::move(programmed)) {
  for (const LfibSplitType split : reportedSplits) {
    watch<LfibHwStatus::unprogrammedRouteAttr>(statusOf(split), [this, split](const RouteKey& key) {
      if (isMulticast(*lfib_, key)) handleUnprogrammedRoute(key, split);
    });
    watch<LfibHwStatus::mcastViaAttr>(statusOf(split), [this, split](const auto& via) { handleMcastVia(via, split); });
  }
  // A new or lost via changes what isProgrammed() demands of the route, so both splits are
  // computed again.
  watch<LfibRouteKeyViaSetKeyViaKeyMap::Forward::linkAttr>(decapVias_->forward(),
                                                           [this](const auto& link) { handleRoute(link.key); });
  // The former route counts too: one that was multicast and is now removed or unicast must still
  // lose its links.
  watch<LfibStatus::lfibRouteAttr>(lfib_, [this](const RouteKey& key, const Mpls::LfibRoute* before) {
    if (isMulticast(before) || isMulticast(*lfib_, key)) handleRoute(key);
  });
}

void RouteKeyLfibSplitDecapProgrammedSm::handleInitialized() {
  TRACE_HANDLER();
  // Links from before are checked first, because the walk over the LFIB can't reach a link whose
  // route is gone.
  for (const auto& [key, split] : programmed_->links()) updateRouteKeyProgrammedLfibSplit(key, split);
  for (const Mpls::LfibRoute& route : lfib_->lfibRoute())
    if (isMulticast(&route)) handleRoute(route.routeKey);
}

void RouteKeyLfibSplitDecapProgrammedSm::handleRoute(const RouteKey& key) {
  TRACE_HANDLER(key);
  for (const LfibSplitType split : reportedSplits) updateRouteKeyProgrammedLfibSplit(key, split);
}

void RouteKeyLfibSplitDecapProgrammedSm::handleUnprogrammedRoute(const RouteKey& key, LfibSplitType split) {
  TRACE_HANDLER(key, split);
  updateRouteKeyProgrammedLfibSplit(key, split);
}

void RouteKeyLfibSplitDecapProgrammedSm::handleMcastVia(const Mpls::MulticastLfibViaInfoKey& via, LfibSplitType split) {
  TRACE_HANDLER(via.viaSetKey, via.viaKey, split);
  // Several routes may lead to the same via, and the report of one split can change the answer
  // only for that split.
  for (const RouteKey& key : decapVias_->keys(via)) updateRouteKeyProgrammedLfibSplit(key, split);
}

void RouteKeyLfibSplitDecapProgrammedSm::updateRouteKeyProgrammedLfibSplit(const RouteKey& key, LfibSplitType split) {
  TRACE_HANDLER(key, split);
  // The multicast test comes first, so a route that is absent or unicast loses its link whatever
  // the hardware status says.
  const bool programmed = isMulticast(*lfib_, key) && isProgrammed(key, *statusOf(split));
  TRACE_AT(5, "Create: {}", programmed);
  if (programmed)
    programmed_->linkIs(key, split);
  else
    programmed_->linkDel(key, split);
}

// A route that is not in decapVias_ has no via that must be programmed too.
bool RouteKeyLfibSplitDecapProgrammedSm::isProgrammed(const RouteKey& key, const LfibHwStatus& status) const {
  if (!status.programmed(key)) {
    TRACE_AT(5, "Route unprogrammed");
    return false;
  }
  if (!decapVias_->keyHas(key)) TRACE_AT(5, "Route key is not mapped");
  // One missing via is enough to fail: with two vias of which one is programmed, the route doesn't
  // count as programmed. The same vias are asked of the transit status and of the decapsulation
  // status.
  for (const LfibViaSetKeyViaKey& via : decapVias_->values(key)) {
    if (status.programmed(via)) continue;
    TRACE_AT(5, "Via unprogrammed");
    return false;
  }
  return true;
}

// Any split but decap gets the transit status, so callers should pass only reported splits. The
// constructor already uses this for its watches, which works because both pointers are set in the
// initializer list.
const Ptr<const LfibHwStatus>& RouteKeyLfibSplitDecapProgrammedSm::statusOf(LfibSplitType split) const {
  return split == LfibSplitType::decap ? decapLfibHwStatus_ : transitLfibHwStatus_;
}

}  // namespace MplsAgent
