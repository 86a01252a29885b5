#pragma once
#include "MplsAgent/staticconfig/Dependencies.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopConfig.h"

namespace MplsAgent {

// The next hops of a machine's routes. The resolver is asked for each next hop while a route uses it. When the vias of
// a next hop may have changed, wake() is called for each of its routes.
//
// Requests outlive the machine, and their answers with them. So its successor withdraws none before it has seen all
// routes: a live route would lose its answer.
class NexthopRequests {
 public:
  using Nexthops = Kiv::SmallSet<Zonet::IpGenAddr, 2>;

  NexthopRequests(Kiv::StateMachine* owner, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                  Ptr<Routing::NexthopBacklog> nexthopBacklog, const Ptr<Zok::TaskScheduler>& scheduler,
                  const std::string& name, std::function<void(const Mpls::RouteKeyAndMetric&)> wake);

  // Sets the next hops of a route. New ones are requested before those that no route uses any more are withdrawn.
  void nexthopsAre(const Mpls::RouteKeyAndMetric& route, const Nexthops& hops);
  // To be called after nexthopsAre() for all routes. Withdraws the requests of an earlier machine that no route uses.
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
