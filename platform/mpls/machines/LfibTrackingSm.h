#pragma once
#include "platform/kiv/Kiv.h"
#include "platform/kiv/Machines.h"
#include "platform/kiv/Relation.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/zok/WalkQueue.h"

// From an LFIB of labels that end here to what the driver must know of them.
//
//   LFIB ─► LfibTrackingSm ─┬─► LfibIpLookupSm ─► the VRF of each label
//                           └─► LfibL2EvpnSm ───► the VLAN of each label and tag
//
// An LFIB leads from a route to its via set and on to the vias. Tracking keeps the way back, so that the change of a
// via finds the labels that it concerns. The agent joins the results with the VLANs of the VRFs, and gives them to the
// driver through LabelTagVlanMapIoctlHelper.
namespace Mpls {
using Lumo::Ptr;

// Which via sets are tracked.
KIV_ENUM(LfibTrackingMode, uint8_t, multicast = 1, all = 4)

// The routes that name each via set, and the via sets that list each via, even while the LFIB lacks the via set or the
// via. Backup vias are left out.
using LfibViaSetKeyRouteKeySetColl = Kiv::Relation<LfibViaSetKey, RouteKey>;
using LfibViaKeyViaSetKeySetColl = Kiv::Relation<LfibViaKey, LfibViaSetKey>;

// The two machines that keep these relations, which must be empty at first. A change of the LFIB is followed within its
// notice; what the LFIB holds at the start is added in slices of the event loop.
template <LfibTrackingMode mode>
class LfibViaSetKeyRouteKeyMappingSm final : public Kiv::StateMachine {
 public:
  LfibViaSetKeyRouteKeyMappingSm(Ptr<const LfibStatus> lfibStatus, Ptr<LfibViaSetKeyRouteKeySetColl> output,
                                 Ptr<Zok::TaskScheduler> scheduler, std::string name);

 private:
  void handleInitialized() override;
  void handleLfibRoute(const RouteKey& key, const LfibRoute* before);
  void processRouteKeyViaSetKey(const RouteKey& routeKey, const LfibViaSetKey& viaSetKey);

  const Ptr<const LfibStatus> lfibStatus_;
  const Ptr<LfibViaSetKeyRouteKeySetColl> output_;
  Zok::WalkQueue walks_;
};

template <LfibTrackingMode mode>
class LfibViaKeyViaSetKeyMappingSm final : public Kiv::StateMachine {
 public:
  LfibViaKeyViaSetKeyMappingSm(Ptr<const LfibStatus> lfibStatus, Ptr<LfibViaKeyViaSetKeySetColl> output,
                               Ptr<Zok::TaskScheduler> scheduler, std::string name);

 private:
  void handleInitialized() override;
  void handleViaSet(const LfibViaSetKey& key, const LfibViaSet* before);
  void processViaKeyViaSetKey(const LfibViaKey& viaKey, const LfibViaSetKey& viaSetKey, bool create);

  const Ptr<const LfibStatus> lfibStatus_;
  const Ptr<LfibViaKeyViaSetKeySetColl> output_;
  Zok::WalkQueue walks_;
};

struct LfibTrackingStatus final : Lumo::Object {
  explicit LfibTrackingStatus(const std::string& name)
      : routes(Lumo::make<LfibViaSetKeyRouteKeySetColl>(name)), viaSets(Lumo::make<LfibViaKeyViaSetKeySetColl>(name)) {}

  const Ptr<LfibViaSetKeyRouteKeySetColl> routes;
  const Ptr<LfibViaKeyViaSetKeySetColl> viaSets;
};

// Runs the two mapping machines above, for all via sets.
class LfibTrackingSm final : public Kiv::StateMachine {
 public:
  LfibTrackingSm(const Ptr<const LfibStatus>& lfib, const Ptr<LfibTrackingStatus>& status,
                 const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name);

 private:
  void handleInitialized() override {}

  Kiv::Machines machines_;
};

}  // namespace Mpls
