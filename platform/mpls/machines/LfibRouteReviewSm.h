#pragma once
#include "platform/mpls/machines/LfibTrackingSm.h"
#include "platform/zok/FanOut.h"
#include "platform/zok/ReviewQueue.h"

namespace Mpls {

// The base of machines that make something of the vias of each route of an LFIB. Routes, via sets and vias come and go
// in any order; a route is reviewed, in a later turn, after each change on the way to its vias. Such a machine
// learns of routes from the tracking, so it must start before that has found any.
class LfibRouteReviewSm : public Kiv::StateMachine {
 protected:
  LfibRouteReviewSm(Ptr<const LfibStatus> lfib, const LfibTrackingStatus& tracking,
                    const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name);

  // `vias` are those that its via set lists; none when the route or the set is absent.
  virtual void review(const RouteKey& route, std::span<const LfibViaKey> vias) = 0;

  // For the constructor: what the vias of these tables say matters.
  template <class... Table>
  void watchVias() {
    (watch<Table>(lfib_, [this](const LfibViaKey& key) { viaSetsOf_.add(key); }), ...);
  }
  void reviewLater(const RouteKey& route) { routes_.add(route); }
  const LfibStatus& lfib() const { return *lfib_; }

 private:
  void handleInitialized() final {}
  void handleRoute(const RouteKey& key);

  const Ptr<const LfibStatus> lfib_;
  Zok::ReviewQueue<RouteKey> routes_;
  Zok::FanOut<LfibViaSetKey, RouteKey> routesOf_;
  Zok::FanOut<LfibViaKey, LfibViaSetKey> viaSetsOf_;
};

}  // namespace Mpls
