#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/TwoWayRelation.h"

// What make-before-break (MBB) keeps in the outputs. A held entry leaves no output, whether it is wanted there or not.
namespace MplsAgent {

// The splits of which it is known what the hardware has.
inline constexpr LfibSplitType reportedSplits[] = {LfibSplitType::transit, LfibSplitType::decap};

// False also for a route that is absent.
inline bool isMulticast(const Mpls::LfibRoute* route) { return route && route->viaSetKey.isMulticast(); }
inline bool isMulticast(const Mpls::LfibStatus& lfib, const Mpls::RouteKey& key) {
  return isMulticast(Mpls::LfibStatus::lfibRouteAttr::read(lfib, key));
}

// Some of the splits of some multicast routes: those in which they are programmed, or those for which they are held.
using RouteSplits = Kiv::Relation<Mpls::RouteKey, LfibSplitType>;

// The entries that each held entry leads to, and so holds in turn. reverse() has those, each with its holders.
template <class Parent, class Child>
struct MbbHolds final : Lumo::Object, Kiv::TwoWayRelation<Parent, Child> {
  using Kiv::TwoWayRelation<Parent, Child>::TwoWayRelation;
};
using ViaSetHolds = MbbHolds<Mpls::RouteKey, Mpls::LfibViaSetKey>;
using ViaHolds = MbbHolds<Mpls::LfibViaSetKey, Mpls::LfibViaKey>;
using Dot1qVlanHolds = MbbHolds<Mpls::LfibViaKey, Mpls::LfibDot1qTagToVlanKey>;

}  // namespace MplsAgent
