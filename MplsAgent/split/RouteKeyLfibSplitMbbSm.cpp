/*
 * Decides for which splits a multicast route is held, and keeps these holds as links in held_.
 * Each event leads to processLfibRouteKeyLfibSplit(), which weighs all conditions again and sets
 * or drops one link. LfibSplitWriterSm only asks whether a route has any link at all, so a hold
 * for one split blocks removal from every output.
 */
#include "MplsAgent/split/RouteKeyLfibSplitMbbSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::LfibStatus;
using Mpls::RouteKey;

TRACE_MODULE("RouteKeyLfibSplitMbbSm", Trace::HandlerName::brief);

RouteKeyLfibSplitMbbSm::RouteKeyLfibSplitMbbSm(Ptr<const RouteSplits> programmed,
                                               Ptr<const LfibRouteKeyLfibSplitInfoColl> wanted,
                                               Ptr<const LfibRouteKeyViaSetKeyViaKeyMap> decapVias,
                                               Ptr<const LfibStatus> lfib, Ptr<RouteSplits> held)
    : programmed_(std::move(programmed)),
      wanted_(std::move(wanted)),
      decapVias_(std::move(decapVias)),
      lfib_(std::move(lfib)),
      held_(std::move(held)) {
  watch<RouteSplits::linkAttr>(programmed_,
                               [this](const auto& link) { processLfibRouteKeyLfibSplit(link.key, link.value); });
  // Only the presence of the route in decapVias_ matters here, not which vias it has, so the keys
  // are watched and not the links.
  watch<LfibRouteKeyViaSetKeyViaKeyMap::Forward::keyAttr>(decapVias_->forward(),
                                                          [this](const RouteKey& key) { handleLfibRoute(key); });
  watch<LfibRouteKeyLfibSplitInfoColl::keyAttr>(wanted_, [this](const RouteKeyLfibSplitPair& pair) {
    if (isMulticast(*lfib_, pair.routeKey)) handleLfibRoute(pair.routeKey);
  });
  watch<LfibStatus::lfibRouteAttr>(lfib_, [this](const RouteKey& key, const Mpls::LfibRoute* before) {
    if (isMulticast(before) || isMulticast(*lfib_, key)) handleLfibRoute(key);
  });
}

void RouteKeyLfibSplitMbbSm::handleInitialized() {
  TRACE_HANDLER();
  // A held route that is no longer wanted may be missing from wanted_, so the loop below would not
  // reach its old hold.
  for (const auto& [key, split] : held_->links()) processLfibRouteKeyLfibSplit(key, split);
  for (const auto& link : wanted_->links()) handleLfibRoute(link.key.routeKey);
}

void RouteKeyLfibSplitMbbSm::handleLfibRoute(const RouteKey& key) {
  TRACE_HANDLER(key);
  for (const LfibSplitType split : reportedSplits) processLfibRouteKeyLfibSplit(key, split);
}

void RouteKeyLfibSplitMbbSm::processLfibRouteKeyLfibSplit(const RouteKey& key, LfibSplitType split) {
  TRACE_HANDLER(key, split);
  // A route wanted in both splits but programmed only in transit is held for decap if decapVias_
  // has it. Without that condition, a route that is never reported for decap would stay held for
  // as long as it is wanted there.
  const bool getsReported = split == LfibSplitType::transit || decapVias_->keyHas(key);
  if (getsReported && isMulticast(*lfib_, key) && wanted_->keyHas({key, split}) && !programmed_->linkHas(key, split))
    held_->linkIs(key, split);
  else
    held_->linkDel(key, split);
}

}  // namespace MplsAgent
