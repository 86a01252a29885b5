#pragma once
#include "platform/mpls/machines/LfibTrackingSm.h"
#include "platform/zok/FanOut.h"
#include "platform/zok/ReviewQueue.h"

namespace Mpls {

// The base of machines that derive an output from the vias of each route of an LFIB. Routes, via sets and vias come and
// go in any order. After each change of a route, of its via set or of a watched via, review() is called for the route
// in a later turn of the event loop. Such a machine learns of routes only from changes of the LfibTrackingStatus, so it
// must start while that is still empty.
class LfibRouteReviewSm : public Kiv::StateMachine {
 protected:
  LfibRouteReviewSm(Ptr<const LfibStatus> lfib, const LfibTrackingStatus& tracking,
                    const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name);

  // `vias` are the keys that the route's via set lists; none when the route or its via set is absent.
  virtual void review(const RouteKey& route, std::span<const LfibViaKey> vias) = 0;

  // To be called by the constructor of the derived machine: the routes of a via are then also reviewed when its entry
  // in one of these tables changes.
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
