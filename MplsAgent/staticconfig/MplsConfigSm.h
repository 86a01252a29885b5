#pragma once
#include "MplsAgent/staticconfig/StaticRoutes.h"
#include "MplsAgent/staticconfig/StaticVias.h"
#include "platform/kiv/Dir.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/writer/LfibWriter.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent {

// What static routes are made from, but for the resolver's answers.
struct StaticRouteInputs {
  Ptr<const Mpls::Config> mplsConfig;
  Ptr<const Mpls::RouteConfig> mplsRouteConfig;
  Ptr<const NexthopGroup::EntryStatus> memtabNhgStatus;
  Ptr<const Kiv::Dir> bgpPeerInfoStatusDir;  // a table of peers for each VRF
  Memtab::Fib::Adjacencies adjacencies;
  Ptr<const Routing::Hardware::Status> routingHwStatus;

  bool operator==(const StaticRouteInputs&) const = default;
};

// Turns the static routes of the default VRF into the LFIB of their source, in two steps.
//
// A change of a route, or of a next hop, group or BGP peer that it depends on, puts it into the queue resolveRoute_.
// The review there records which vias are usable now (StaticVias.h), and puts the route into the queue updateRoute_.
// The review there publishes, of the label's resolved routes, the one with the lowest metric (StaticRoutes.h).
//
// The resolver and the FIB are two agents, so an answer may name an adjacency that is not there yet. A published route
// whose adjacency is missing stays as it is until the adjacency comes or the answer changes, or until a route for the
// same label with another metric can replace it.
//
// The routes in the LFIB and the requests to the resolver stay when the machine ends, and its successor takes them
// over.
class MplsConfigSm final : public Kiv::StateMachine {
 public:
  MplsConfigSm(StaticRouteInputs inputs, Ptr<Routing::NexthopVrfConfig> nexthopConfig,
               Ptr<Routing::NexthopBacklog> nexthopBacklog, Ptr<const Routing::NexthopVrfStatus> nexthopStatus,
               Ptr<Mpls::LfibWriter> lfibWriter, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Rkm = Mpls::RouteKeyAndMetric;
  using BgpPeers = Routing::Bgp::BgpPeerInfoStatusEntryTable;

  void handleInitialized() override;
  void handleRestart();
  void handleAllRoutesResolved();
  void reviewPublishedRoutes();
  bool routesReady() const;

  void handleMplsConfigRoute(const Rkm& rkm);
  void handleNexthopResolutionAllowDefaultRoute();
  void handleOptimizeStaticRoutes();
  void handleNexthopGroup(const std::string& name);
  void bgpPeerInfoStatusIs(const Ptr<const BgpPeers>& table);
  void handleBgpPeerInfoStatus(const Zonet::IpGenAddr& peer);

  void updateResolvedRouteStatus(const Rkm& rkm);
  void record(const Mpls::Route& route, Mpls::ViaSet viaSet, bool fecMissing);
  void updateDependencies(const Rkm& rkm, const ResolvedVias& vias);
  void updateResolvedRouteKeyMetric(bool isResolved, const Rkm& rkm);
  void finishResolveRouteReview();
  void updateRoute(const Rkm& rkm);
  void finishUpdateRouteReview();
  bool waitsForResolution(const Mpls::RouteKey& routeKey) const;
  const RouteToResolvedViaSet* bestRoute(const Mpls::RouteKey& routeKey) const;
  void deleteLfibRoute(const Mpls::RouteKey& routeKey);

  const StaticRouteInputs in_;
  const Ptr<Routing::NexthopBacklog> nexthopBacklog_;
  const Ptr<const Routing::NexthopVrfStatus> nexthopStatus_;
  const Ptr<Mpls::LfibWriter> lfibWriter_;
  Ptr<const BgpPeers> bgpPeerInfoStatus_;  // null while BGP doesn't run in the default VRF

  // The result of the last review of each configured route, and for each label the metrics of its resolved routes.
  Kiv::Collection<RouteToResolvedViaSet> routeResolvedViaSet_;
  const Ptr<Kiv::Relation<Mpls::RouteKey, Mpls::RouteMetric>> resolvedRouteKeyMetric_ =
      Lumo::make<Kiv::Relation<Mpls::RouteKey, Mpls::RouteMetric>>("resolvedRouteKeyMetric");

  NexthopRequests nexthops_;
  Dependencies<Rkm, std::string> routeToNhgs_;
  Dependencies<Rkm, Zonet::IpGenAddr> bgpPeerMonitoredRoute_;

  Zok::ReviewQueue<Rkm> resolveRoute_, updateRoute_;
  uint32_t resolved_ = 0;  // how many routes the present run of resolveRoute_ has reviewed, or handleRestart()'s walk
  Zok::WalkQueue walks_;
  bool restarting_ = false;
};

}  // namespace MplsAgent
