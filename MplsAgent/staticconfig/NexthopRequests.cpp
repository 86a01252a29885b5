#include "MplsAgent/staticconfig/NexthopRequests.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

using Zonet::IpGenAddr;

TRACE_MODULE("NexthopRequests");

NexthopRequests::NexthopRequests(Kiv::StateMachine* owner, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                                 Ptr<Routing::NexthopBacklog> nexthopBacklog, const Ptr<Zok::TaskScheduler>& scheduler,
                                 const std::string& name, std::function<void(const Mpls::RouteKeyAndMetric&)> wake)
    : nexthopConfig_(std::move(nexthopConfig)),
      nexthopBacklog_(std::move(nexthopBacklog)),
      routeToHop_(owner, scheduler, name + "-RouteToHop", std::move(wake)),
      cleanup_(owner, scheduler, name + "-NexthopCleanup") {}

// Updates routeToHop_ before it writes any request. The resolver may answer inside that write, for any next hop, and
// the answer must find the route.
void NexthopRequests::nexthopsAre(const Mpls::RouteKeyAndMetric& route, const Nexthops& hops) {
  for (const IpGenAddr& hop : hops) routeToHop_.linkIs(route, hop);
  Nexthops left;
  for (const IpGenAddr& hop : routeToHop_.values(route)) {
    if (hops.contains(hop)) continue;
    TRACE_DECISION("Removing hopToRoute mapping for {} to {}", hop, route);
    TRACE_DECISION("Removing routeToHop mapping for {} to {}", route, hop);
    routeToHop_.linkDel(route, hop);
    if (!routeToHop_.valueHas(hop)) TRACE_DECISION("Removing hopToRoute for nexthop {}", hop);
    if (!routeToHop_.keyHas(route)) TRACE_DECISION("Removing routeToHop for routeKey {}", route);
    if (allRoutesSeen_) left.insert(hop);
  }
  for (const IpGenAddr& hop : hops)
    if (routeToHop_.valueHas(hop)) nexthopConfig_->nexthopIs(hop);
  for (const IpGenAddr& hop : left) withdrawIfUnused(hop);
}

void NexthopRequests::allRoutesSeen() {
  allRoutesSeen_ = true;
  cleanup_.addOnce(nexthopConfig_->nexthop(), [this](const IpGenAddr& hop) { withdrawIfUnused(hop); });
}

void NexthopRequests::withdrawIfUnused(const IpGenAddr& hop) {
  if (routeToHop_.valueHas(hop)) return;
  TRACE_DECISION("Removing NexthopConfig entry for nexthop {}", hop);
  nexthopConfig_->nexthopDel(hop);
}

// backlogDel() is itself a change of the backlog, which calls this handler again. That call finds the address gone and
// returns.
void NexthopRequests::handleNexthopBacklog(const IpGenAddr& hop) {
  if (!nexthopBacklog_->backlogDel(hop)) return;
  TRACE_HANDLER();
  TRACE_DECISION("hop {}", hop);
  if (!routeToHop_.wakeUsersOf(hop)) TRACE_DECISION("  no hopToRoute for hop {}", hop);
}

}  // namespace MplsAgent
