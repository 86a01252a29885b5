#pragma once
#include <array>

#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "MplsAgent/state/LfibSplit.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// The merged LFIB, and the routes and the vias of each of its via sets.
struct TrackedLfib {
  Ptr<const Mpls::LfibStatus> lfib;
  Ptr<const LfibViaSetKeyRouteKeyInfoColl> routes;
  Ptr<const LfibViaSetKeyViaKeyInfoColl> vias;
};

// Joins the status of the transit LFIB and that of the decapsulation LFIB into the one that other agents read.
//
// Where both have an entry for a key, the programmed entry is taken; if both or neither are programmed, that of the
// transit LFIB. The entry of a unicast via set, or of a via of a multicast via set, only counts while the merged LFIB
// has a route to that via set which is programmed in the same status. A change is merged in its own notice; what the
// inputs and the output hold at the start, in slices of the event loop.
class LfibHwStatusMergeSm final : public Kiv::StateMachine {
 public:
  LfibHwStatusMergeSm(Ptr<const Mpls::LfibHwStatus> transitLfibHwStatus,
                      Ptr<const Mpls::LfibHwStatus> decapLfibHwStatus, TrackedLfib merged,
                      Ptr<Mpls::LfibHwStatus> systemLfibHwStatus, Ptr<Zok::TaskScheduler> scheduler);

 private:
  struct Input {
    const char* name;
    Ptr<const Mpls::LfibHwStatus> status;
    // The programmed routes of each via set that has too many routes to ask `status` for each.
    Ptr<LfibViaSetKeyRouteKeyInfoColl> programmed = Lumo::make<LfibViaSetKeyRouteKeyInfoColl>(name);
  };

  void handleInitialized() override;
  void processUnprogrammedRoute(const Mpls::RouteKey& key);
  void handleRouteKeyViaSetKeyViaKeyMapping(const Mpls::RouteKey& routeKey, const Mpls::LfibViaSetKey& viaSetKey);

  Mpls::LfibViaSetKey updateUnprogrammedRoute(const Mpls::RouteKey& key);
  void updateViasOf(const Mpls::LfibViaSetKey& key);
  void updateViaSet(const Mpls::LfibViaSetKey& key);
  void updateMcastVia(const LfibViaSetKeyViaKey& key);
  template <class Table>
  void update(const char* kind, const typename Table::Key& key, auto counts);

  bool viaSetKeyViaKeyMapsToProgrammedRoute(const Mpls::LfibViaSetKey& key, const Input& input) const;
  void noteRoute(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::RouteKey& routeKey, bool ofMany);

  const std::array<Input, 2> inputs_;
  const TrackedLfib merged_;
  const Ptr<Mpls::LfibHwStatus> systemLfibHwStatus_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
