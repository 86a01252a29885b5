#pragma once
#include "platform/kiv/TwoWayRelation.h"
#include "platform/mpls/hwstatus/LfibHwStatus.h"

namespace MplsAgent {

// One via of a multicast via set, as the hardware's status names it.
using LfibViaSetKeyViaKey = Mpls::MulticastLfibViaInfoKey;

// The multicast routes of the merged LFIB whose packets also end here, each with those vias of its via set that look
// the packet up. Watch forward()'s linkAttr: by then both directions have changed.
class LfibRouteKeyViaSetKeyViaKeyMap final : public Lumo::Object,
                                             public Kiv::TwoWayRelation<Mpls::RouteKey, LfibViaSetKeyViaKey> {
 public:
  LfibRouteKeyViaSetKeyViaKeyMap() : TwoWayRelation("") {}
};

}  // namespace MplsAgent
