/*
 * Publishes configured static MPLS routes in two queued steps. The first,
 * updateResolvedRouteStatus(), resolves the vias of one route, records the result in
 * routeResolvedViaSet_ and links its metric to the route key. The second, updateRoute(), writes
 * the resolved route of lowest metric for that key into the LFIB. Changes of the configuration
 * enter at the first step, as do those of next hops, next-hop groups and BGP sessions, which find
 * their routes through the dependencies stored there. A restart resolves the routes in a walk and
 * holds the second step back until that has ended.
 */
#include "MplsAgent/staticconfig/MplsConfigSm.h"

#include <limits>

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

using Mpls::LfibStatus;
using Mpls::Route;
using Mpls::RouteConfig;
using Zonet::IpGenAddr;

TRACE_MODULE("MplsConfigSm");

static constexpr Kiv::Seconds kRouteReviewDelay = 0.01;

// nexthops_ gets the member nexthopBacklog_, as the parameter has been moved from by then. The
// member must therefore stay declared before nexthops_.
MplsConfigSm::MplsConfigSm(StaticRouteInputs inputs, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                           Ptr<Routing::NexthopBacklog> nexthopBacklog,
                           Ptr<const Routing::NexthopVrfStatus> nexthopStatus, Ptr<Mpls::LfibWriter> lfibWriter,
                           const Ptr<Zok::TaskScheduler>& scheduler)
    : in_(std::move(inputs)),
      nexthopBacklog_(std::move(nexthopBacklog)),
      nexthopStatus_(std::move(nexthopStatus)),
      lfibWriter_(std::move(lfibWriter)),
      nexthops_(this, std::move(nexthopConfig), nexthopBacklog_, scheduler, "MplsConfigSm",
                std::bind_front(&MplsConfigSm::handleMplsConfigRoute, this)),
      routeToNhgs_(this, scheduler, "MplsConfigSm-RouteToNhgs",
                   std::bind_front(&MplsConfigSm::handleMplsConfigRoute, this)),
      bgpPeerMonitoredRoute_(this, scheduler, "MplsConfigSm-BgpPeerMonitoredRoute",
                             std::bind_front(&MplsConfigSm::handleMplsConfigRoute, this)),
      resolveRoute_(this, scheduler, "MplsConfigSm-ResolveRouteReview",
                    std::bind_front(&MplsConfigSm::updateResolvedRouteStatus, this), kRouteReviewDelay),
      updateRoute_(this, scheduler, "MplsConfigSm-UpdateRouteReview", std::bind_front(&MplsConfigSm::updateRoute, this),
                   kRouteReviewDelay),
      walks_(this, scheduler, "MplsConfigSm-AllRoutes") {
  resolveRoute_.endOfRunIs([this] { finishResolveRouteReview(); });
  updateRoute_.endOfRunIs([this] { finishUpdateRouteReview(); });

  const auto& routes = in_.mplsRouteConfig;
  watch<RouteConfig::readyAttr>(routes, [this] {
    if (in_.mplsRouteConfig->ready()) handleRestart();
  });
  watch<RouteConfig::routeAttr>(routes, [this](const Rkm& rkm) { handleMplsConfigRoute(rkm); });
  watch<RouteConfig::routeAttr, Route::viaAttr>(routes, [this](const Rkm& rkm, auto&) { handleMplsConfigRoute(rkm); });
  watch<RouteConfig::routeAttr, Route::versionIdAttr>(routes, [this](const Rkm& rkm) { handleMplsConfigRoute(rkm); });
  watch<Mpls::Config::nexthopResolutionAllowDefaultRouteAttr>(in_.mplsConfig,
                                                              [this] { handleNexthopResolutionAllowDefaultRoute(); });
  watch<Mpls::Config::optimizeStaticRoutesAttr>(in_.mplsConfig, [this] { handleOptimizeStaticRoutes(); });
  watch<NexthopGroup::EntryStatus::nexthopGroupEntryAttr>(
      in_.memtabNhgStatus, [this](const std::string& name) { handleNexthopGroup(name); });
  // Next hops that change while the routes are not ready can be skipped, because the restart that
  // follows readiness resolves each route again.
  watch<Routing::NexthopBacklog::backlogAttr>(nexthopBacklog_, [this](const IpGenAddr& hop) {
    if (routesReady()) nexthops_.handleNexthopBacklog(hop);
  });
  followEach<Kiv::Dir::entityPtrAttr>(in_.bgpPeerInfoStatusDir, [this](const std::string& vrf, auto& now, auto&) {
    if (vrf == L3::DEFAULT_NS) bgpPeerInfoStatusIs(Lumo::cast<BgpPeers>(now));
  });
}

void MplsConfigSm::handleInitialized() {
  TRACE_HANDLER();
  handleRestart();
}

// Resolves each configured route once before any is published. Otherwise a label could first be published with a worse
// metric, whose route was resolved earlier. The walk that resolves the routes doesn't wait for missing answers of the
// resolver. Another walk, before it, drops the routes that were removed while the configuration was not ready.
void MplsConfigSm::handleRestart() {
  TRACE_HANDLER();
  walks_.clear();
  nexthopBacklog_->backlogDelAll();
  if (!routesReady()) return reviewPublishedRoutes();
  // While this is set, updateResolvedRouteStatus() records its results but queues nothing for the
  // LFIB.
  restarting_ = true;
  walks_.add(Kiv::Range(routeResolvedViaSet_), [this](const RouteToResolvedViaSet& route) {
    if (!in_.mplsRouteConfig->routeHas(route.rkm)) updateResolvedRouteStatus(route.rkm);
  });
  walks_.add(
      in_.mplsRouteConfig->route(), [this](const Route& route) { updateResolvedRouteStatus(route.rkm()); },
      [this] { handleAllRoutesResolved(); });
}

void MplsConfigSm::handleAllRoutesResolved() {
  restarting_ = false;
  // The restart's walk resolves routes without going through resolveRoute_, so the count is
  // reported and reset here and not by the end of a run.
  finishResolveRouteReview();
  reviewPublishedRoutes();
  // The review of published routes is not enough: a newly resolved label has no LFIB route yet and
  // is found only in the records.
  walks_.add(Kiv::Range(routeResolvedViaSet_),
             [this](const RouteToResolvedViaSet& route) { updateRoute_.add(route.rkm); });
  nexthops_.allRoutesSeen();
}

void MplsConfigSm::reviewPublishedRoutes() {
  walks_.add(lfibWriter_->lfib()->lfibRoute(), [this](const Mpls::LfibRoute& route) {
    // A published key without a configured route gets its turn this way too, and updateRoute()
    // then removes it.
    updateRoute_.add({route.routeKey, route.metric});
  });
}

bool MplsConfigSm::routesReady() const {
  if (!in_.mplsRouteConfig->ready()) TRACE_DECISION("mpls routes are not ready");
  return in_.mplsRouteConfig->ready();
}

void MplsConfigSm::handleMplsConfigRoute(const Rkm& rkm) {
  TRACE_HANDLER();
  if (!routesReady()) return;
  TRACE_DECISION("Adding to review list {}", rkm);
  resolveRoute_.add(rkm);
}

void MplsConfigSm::handleNexthopResolutionAllowDefaultRoute() {
  TRACE_HANDLER(in_.mplsConfig->nexthopResolutionAllowDefaultRoute());
  // The setting is an input of the resolution, so each configured route has to be resolved again,
  // whether or not it is resolved now.
  walks_.addOnce(in_.mplsRouteConfig->route(), [this](const Route& route) { handleMplsConfigRoute(route.rkm()); });
}

void MplsConfigSm::handleOptimizeStaticRoutes() {
  TRACE_HANDLER();
  TRACE_DECISION("Static route optimization is {}", in_.mplsConfig->optimizeStaticRoutes());
  // record() fixes the form of a route from this setting, so the routes must pass through
  // resolution again and not just be republished.
  walks_.addOnce(in_.mplsRouteConfig->route(), [this](const Route& route) {
    TRACE_DECISION("Adding to review list {}", route.rkm());
    resolveRoute_.add(route.rkm());
    resolveRoute_.runNow();
  });
  updateRoute_.runNow();
}

void MplsConfigSm::handleNexthopGroup(const std::string& name) {
  TRACE_HANDLER();
  if (const auto group = in_.memtabNhgStatus->nexthopGroupEntryFind(name))
    TRACE_DECISION("NHG: {} ID: {}", name, group->id);
  else
    TRACE_DECISION("No NHG: {}", name);
  routeToNhgs_.wakeUsersOf(name);
}

// In the new table any peer's session may have another state than in the old one, or no entry. So all routes that track
// a BGP peer are reviewed.
void MplsConfigSm::bgpPeerInfoStatusIs(const Ptr<const BgpPeers>& table) {
  using Entries = BgpPeers::bgpPeerInfoStatusEntryAttr;
  const auto handlePeer = [this](const IpGenAddr& peer) { handleBgpPeerInfoStatus(peer); };
  watch<Entries>(table, handlePeer);
  watch<Entries, Entries::Entry::bgpPeerSessionStatusAttr>(table, handlePeer);
  // Replaced before the routes are walked, because updateResolvedRouteStatus() reads the sessions
  // from this member.
  bgpPeerInfoStatus_ = table;
  walks_.addOnce(in_.mplsRouteConfig->route(), [this](const Route& route) {
    if (bgpPeerMonitoredRoute_.keyHas(route.rkm())) handleMplsConfigRoute(route.rkm());
  });
}

void MplsConfigSm::handleBgpPeerInfoStatus(const IpGenAddr& peer) {
  TRACE_HANDLER(peer);
  bgpPeerMonitoredRoute_.wakeUsersOf(peer);
}

// The route goes into updateRoute_ even if its vias are the same as before: its version or its adjacency may have
// changed.
void MplsConfigSm::updateResolvedRouteStatus(const Rkm& rkm) {
  TRACE_HANDLER();
  ++resolved_;
  const Ptr<const Route> route = in_.mplsRouteConfig->route(rkm);
  const ViaTables tables{*in_.memtabNhgStatus, bgpPeerInfoStatus_.get(), *nexthopStatus_, in_.adjacencies,
                         in_.mplsConfig->nexthopResolutionAllowDefaultRoute()};
  // A removed route gets an empty result, which takes it through the same steps: its metric is
  // unlinked, its record dropped and its dependencies cleared.
  ResolvedVias vias = route ? buildResolvedViaSetFromConfig(*route, tables) : ResolvedVias();
  if (vias.viaSet)
    TRACE_DECISION("Route {} with versionId {} is resolved", rkm, route->versionId());
  else
    TRACE_DECISION("Route {} not resolved", rkm);

  // This has to come before record(), which is given the via set by move.
  updateResolvedRouteKeyMetric(bool(vias.viaSet), rkm);
  // A configured route that can't be resolved keeps a record with an empty via set, because
  // updateRoute() reads transientFailed from it.
  if (route)
    record(*route, std::move(vias.viaSet), vias.fecMissing);
  else
    routeResolvedViaSet_.take(rkm);
  updateDependencies(rkm, vias);
  if (!restarting_) updateRoute_.add(rkm);
}

// The form of the route (StaticRoutes.h) is decided here and not when it is published, so that vias and adjacency come
// from the same state of the inputs.
void MplsConfigSm::record(const Route& route, Mpls::ViaSet viaSet, bool fecMissing) {
  RouteToResolvedViaSet* recorded = routeResolvedViaSet_.find(route.rkm());
  if (!recorded) recorded = routeResolvedViaSet_.insert({route.rkm()});
  const bool optimize = in_.routingHwStatus->lfibOptimizationSupported() && in_.mplsConfig->optimizeStaticRoutes();
  recorded->versionId = route.versionId();
  // fecMissing alone is no failure: if one via is left, the flag is false and the route counts as
  // resolved with what it has. With fecMissing and no via it is true, and updateRoute() may then
  // keep the route that is in the LFIB.
  recorded->transientFailed = fecMissing && !viaSet;
  recorded->fecId = optimize ? getFecIdForConfigRoute(route, viaSet, *nexthopStatus_) : Memtab::Fib::FecId();
  // Moved last, since the lines above still read the via set.
  recorded->viaSet = std::move(viaSet);
}

void MplsConfigSm::updateDependencies(const Rkm& rkm, const ResolvedVias& vias) {
  // The loops only trace; valuesAre() below sets the groups that now count, and an empty set ends
  // the dependency.
  for (const std::string& group : routeToNhgs_.values(rkm))
    if (!vias.groups.contains(group)) TRACE_DECISION("Delete mapping from nhg {} to route {}", group, rkm);
  if (vias.groups.empty() && routeToNhgs_.keyHas(rkm)) TRACE_DECISION("Delete route->nhg mapping for route {}", rkm);
  for (const std::string& group : vias.groups) TRACE_DECISION("Add mapping between route {} and nhg {}", rkm, group);
  routeToNhgs_.valuesAre(rkm, vias.groups);

  if (!vias.peers.empty())
    TRACE_DECISION("Adding route to BGP peer monitored set{}", rkm);
  else if (bgpPeerMonitoredRoute_.keyHas(rkm))
    TRACE_DECISION("Deleting route from BGP peer monitored set{}", rkm);
  bgpPeerMonitoredRoute_.valuesAre(rkm, vias.peers);

  nexthops_.nexthopsAre(rkm, vias.hops);
}

// Keeps, for each route key, the metrics whose routes are resolved. If 10 and 20 are linked and 10
// is then unlinked, bestRoute() falls back to 20.
void MplsConfigSm::updateResolvedRouteKeyMetric(bool isResolved, const Rkm& rkm) {
  if (isResolved)
    resolvedRouteKeyMetric_->linkIs(rkm.routeKey, rkm.metric);
  else
    resolvedRouteKeyMetric_->linkDel(rkm.routeKey, rkm.metric);
}

void MplsConfigSm::finishResolveRouteReview() {
  if (resolveRoute_.pending() > 0) TRACE_DECISION("Re-scheduling since routes pending resolution");
  TRACE_DECISION("Review finished (Route resolution updates: {}, Pending route resolution updates {})", resolved_,
                 resolveRoute_.pending());
  resolved_ = 0;
}

// rkm says which key to look at. The route that gets written is the best of that key and may have
// another metric.
void MplsConfigSm::updateRoute(const Rkm& rkm) {
  TRACE_HANDLER();
  const Mpls::LfibRoute* published = LfibStatus::lfibRouteAttr::read(*lfibWriter_->lfib(), rkm.routeKey);
  const RouteToResolvedViaSet* best = bestRoute(rkm.routeKey);
  if (!best) {
    TRACE_DECISION("No resolvable route for rk: {}", rkm.routeKey);
    if (!published) return;
    // The published route stays while its own record shows a transient failure, or while a route
    // of the key still waits to be resolved, so that traffic isn't cut for a gap that may close.
    // Otherwise no candidate is left, and the route is deleted.
    const RouteToResolvedViaSet* own = routeResolvedViaSet_.find({rkm.routeKey, published->metric});
    if ((own && own->transientFailed) || waitsForResolution(rkm.routeKey)) return;
    deleteLfibRoute(rkm.routeKey);
  } else if (published && published->metric == best->rkm.metric && rkm.metric > best->rkm.metric) {
    // With metric 10 both published and best, a turn for metric 20 changes nothing. A turn for
    // metric 10 itself goes to the branch below, as its vias may have changed, and so does the
    // case of 20 published and 10 newly resolved.
    TRACE_DECISION("Not publishing/updating route with worse metric{}", rkm);
  } else {
    TRACE_DECISION("Adding new route into LFIB {}", best->rkm);
    lfibWriter_->lfibRouteIs(computeStaticLfibRoute(*best));
  }
}

void MplsConfigSm::finishUpdateRouteReview() {
  if (updateRoute_.pending() > 0) TRACE_DECISION("Re-scheduling since routes pending updates");
  TRACE_DECISION("Review finished (Route updates: {}, Pending route updates: {})", updateRoute_.reviewed(),
                 updateRoute_.pending());
}

// Whether a route of the label waits in resolveRoute_. Its turn there brings the label to updateRoute() again.
bool MplsConfigSm::waitsForResolution(const Mpls::RouteKey& routeKey) const {
  if (!resolveRoute_.pending()) return false;
  // The queue holds pairs of key and metric, so each possible metric is tried. The counter is not
  // a RouteMetric, since no such value exceeds that type's maximum and the loop would never end.
  for (unsigned metric = 0; metric <= std::numeric_limits<Mpls::RouteMetric>::max(); ++metric)
    if (resolveRoute_.has({routeKey, static_cast<Mpls::RouteMetric>(metric)})) return true;
  return false;
}

// The resolved route of the lowest metric; null when none is resolved.
const RouteToResolvedViaSet* MplsConfigSm::bestRoute(const Mpls::RouteKey& routeKey) const {
  std::optional<Mpls::RouteMetric> best;
  for (const Mpls::RouteMetric metric : resolvedRouteKeyMetric_->values(routeKey))
    if (!best || metric < *best) best = metric;
  // A linked metric has a record with a via set, as updateResolvedRouteStatus() changes both in
  // one call.
  return best ? routeResolvedViaSet_.find({routeKey, *best}) : nullptr;
}

void MplsConfigSm::deleteLfibRoute(const Mpls::RouteKey& routeKey) {
  TRACE_HANDLER();
  TRACE_DECISION("Removing LFIB route, viaSet, and vias for: {}", routeKey);
  // Records and links stay as they are, so the key can be published again once one of its routes
  // resolves.
  lfibWriter_->lfibRouteDel(routeKey);
}

}  // namespace MplsAgent
