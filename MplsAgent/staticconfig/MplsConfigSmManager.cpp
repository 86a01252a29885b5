/*
 * Decides whether the machine for static routes runs, and empties its LFIB when it doesn't. Each
 * watched change ends in handleInput(), which first asks the resolver for the default VRF or
 * withdraws that request, and then looks at what both sides hold. With a request and an answer
 * present, enable() fills the two slots of the container; otherwise disable() empties them and
 * deletes the routes through flush_. The writer belongs to the manager, so the routes outlast the
 * machine that published them.
 */
#include "MplsAgent/staticconfig/MplsConfigSmManager.h"

#include "platform/mpls/writer/ExtFecLfibWriter.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsConfigSmManager");

MplsConfigSmManager::MplsConfigSmManager(StaticRouteInputs inputs, Ptr<Routing::NexthopConfig> nexthopConfig,
                                         Ptr<const Routing::NexthopStatus> nexthopStatus,
                                         const Ptr<Mpls::LfibStatus>& memtabLfib, Ptr<Zok::TaskScheduler> scheduler)
    : in_(std::move(inputs)),
      nexthopConfig_(std::move(nexthopConfig)),
      nexthopStatus_(std::move(nexthopStatus)),
      lfibWriter_(Lumo::make<Mpls::ExtFecLfibWriter>(memtabLfib)),
      scheduler_(std::move(scheduler)),
      flush_(this, scheduler_, "MplsConfigSmManager-Flush") {
  watch<Mpls::Config::mplsRoutingAttr>(in_.mplsConfig, [this] { handleInput(); });
  // The route's key is ignored, because only whether there is a route at all matters here.
  watch<Mpls::RouteConfig::routeAttr>(in_.mplsRouteConfig, [this](auto&) { handleInput(); });
  watch<Routing::NexthopStatus::vrfAttr>(nexthopStatus_, [this](const L3::VrfName& vrf) {
    if (vrf == myVrf_) handleInput();
  });
}

// The resolver may answer inside vrfIs() or vrfDel(), and so call this handler again. inputRun_ then repeats the run
// when it is through.
void MplsConfigSmManager::handleInput() {
  TRACE_HANDLER();
  TRACE_DECISION(" mplsRouting: {}, config routes: {}", in_.mplsConfig->mplsRouting(), in_.mplsRouteConfig->routes());
  inputRun_([this] {
    if (in_.mplsConfig->mplsRouting() && in_.mplsRouteConfig->routes() > 0)
      nexthopConfig_->vrfIs(myVrf_, Routing::NexthopStatusFecIdType::fibFecId);
    else
      nexthopConfig_->vrfDel(myVrf_);
    // Read after the write above, so that an answer given inside vrfIs() already counts in this
    // run.
    const auto requests = nexthopConfig_->vrf(myVrf_);
    const auto answers = nexthopStatus_->vrf(myVrf_);
    if (requests && answers)
      enable(requests, answers);
    else
      disable();
  });
}

// Stops a flush that disable() has begun: the new MplsConfigSm reviews the routes that are still in the LFIB.
void MplsConfigSmManager::enable(const Ptr<Routing::NexthopVrfConfig>& requests,
                                 const Ptr<const Routing::NexthopVrfStatus>& answers) {
  TRACE_DECISION(" vrfName: {}, mplsConfigSm is enabled", myVrf_.stringValue());
  flush_.clear();
  container_.fibMonitorHelperSm.ensure("", answers, container_.nexthopBacklog, in_.adjacencies, scheduler_);
  container_.mplsConfigSm.ensure(in_, requests, container_.nexthopBacklog, answers, lfibWriter_, scheduler_);
}

void MplsConfigSmManager::disable() {
  TRACE_DECISION("vrfName: {}, mplsConfigSm is not enabled", myVrf_.stringValue());
  // The machines go before the walk starts, so that no review publishes a route again behind it.
  container_.mplsConfigSm.drop();
  container_.fibMonitorHelperSm.drop();
  const Mpls::LfibStatus& lfib = *lfibWriter_->lfib();
  // Further input changes can lead here while a walk is still under way; it then goes on, and no
  // second one is queued.
  if (flush_.empty() && lfib.lfibRoutes() > 0)
    flush_.add(lfib.lfibRoute(), [this](const Mpls::LfibRoute& route) { lfibWriter_->lfibRouteDel(route.routeKey); });
}

}  // namespace MplsAgent
