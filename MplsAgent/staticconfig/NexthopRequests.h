#pragma once
#include "MplsAgent/staticconfig/Dependencies.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopConfig.h"

namespace MplsAgent {

// The next hops of a machine's routes. A resolver is asked for each while a route uses it, and the routes are woken
// when it may lead elsewhere.
//
// Requests outlive the machine, and their answers with them. So its successor withdraws none before it has seen all
// routes: a live route would lose its answer.
class NexthopRequests {
 public:
  using Nexthops = Kiv::SmallSet<Zonet::IpGenAddr, 2>;

  NexthopRequests(Kiv::StateMachine* owner, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                  Ptr<Routing::NexthopBacklog> nexthopBacklog, const Ptr<Zok::TaskScheduler>& scheduler,
                  const std::string& name, std::function<void(const Mpls::RouteKeyAndMetric&)> wake);

  // The new ones are requested before the others are withdrawn.
  void nexthopsAre(const Mpls::RouteKeyAndMetric& route, const Nexthops& hops);
  // The next hops of all routes have been told. Withdraws what an earlier machine has left.
  void allRoutesSeen();
  // Takes an address out of the backlog, if it is there, and wakes its routes.
  void handleNexthopBacklog(const Zonet::IpGenAddr& hop);

 private:
  void withdrawIfUnused(const Zonet::IpGenAddr& hop);

  const Ptr<Routing::NexthopVrfConfig> nexthopConfig_;
  const Ptr<Routing::NexthopBacklog> nexthopBacklog_;
  Dependencies<Mpls::RouteKeyAndMetric, Zonet::IpGenAddr> routeToHop_;
  bool allRoutesSeen_ = false;
  Zok::WalkQueue cleanup_;
};

}  // namespace MplsAgent
