#pragma once
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "platform/kiv/Relation.h"

// The records from which the status of the decapsulation LFIB is made.
namespace MplsAgent {

// A triple: a route, its multicast via set, and a via of that.
struct LfibRouteKeyViaSetKeyViaKey {
  Mpls::RouteKey routeKey;
  Mpls::LfibViaSetKey viaSetKey;
  Mpls::LfibViaKey viaKey;
  KIV_FIELDS(MplsAgent::LfibRouteKeyViaSetKeyViaKey, routeKey, viaSetKey, viaKey)
};

class LfibRouteKeyViaSetKeyViaKeyColl final : public Kiv::Entity {
  KIV_SET(LfibRouteKeyViaSetKeyViaKey, routeKeyViaSetKeyViaKey)
};

// The triples that count as programmed, by route and by via.
class LfibDecapProgrammedStatus final : public Kiv::Entity {
 public:
  Kiv::TwoWayRelation<Mpls::RouteKey, LfibViaSetKeyViaKey> programmed{"programmed"};

  auto programmedRouteKey() const { return programmed.forward(); }
  auto programmedViaSetKeyViaKey() const { return programmed.reverse(); }

  // The triples that the decapsulation LFIB held at the agent's start are programmed, or have gone.
  KIV_VALUE(bool, initialSyncComplete)
};

}  // namespace MplsAgent
