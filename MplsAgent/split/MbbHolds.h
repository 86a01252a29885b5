#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/TwoWayRelation.h"

// What make-before-break (MBB) keeps in the outputs. A held entry is removed from none of them, even if it no longer
// belongs there.
namespace MplsAgent {

// The splits for which an LfibHwStatus says what the hardware has programmed.
inline constexpr LfibSplitType reportedSplits[] = {LfibSplitType::transit, LfibSplitType::decap};

// False also for a route that is absent.
inline bool isMulticast(const Mpls::LfibRoute* route) { return route && route->viaSetKey.isMulticast(); }
inline bool isMulticast(const Mpls::LfibStatus& lfib, const Mpls::RouteKey& key) {
  return isMulticast(Mpls::LfibStatus::lfibRouteAttr::read(lfib, key));
}

// For multicast routes: the splits in which each is programmed (RouteKeyLfibSplitDecapProgrammedSm), or those for which
// each is held (RouteKeyLfibSplitMbbSm).
using RouteSplits = Kiv::Relation<Mpls::RouteKey, LfibSplitType>;

// Links each held entry (Parent) with the entries that it leads to, and so holds in turn (Child). reverse() has each
// Child with its holders. A via set may also be held under the empty RouteKey: see LfibSplitMembershipSm::Holding.
template <class Parent, class Child>
struct MbbHolds final : Lumo::Object, Kiv::TwoWayRelation<Parent, Child> {
  using Kiv::TwoWayRelation<Parent, Child>::TwoWayRelation;
};
using ViaSetHolds = MbbHolds<Mpls::RouteKey, Mpls::LfibViaSetKey>;
using ViaHolds = MbbHolds<Mpls::LfibViaSetKey, Mpls::LfibViaKey>;
using Dot1qVlanHolds = MbbHolds<Mpls::LfibViaKey, Mpls::LfibDot1qTagToVlanKey>;

}  // namespace MplsAgent
