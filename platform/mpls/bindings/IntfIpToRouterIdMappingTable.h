#pragma once
#include "platform/fib/FibVia.h"
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/RouterId.h"

namespace Mpls {

// Says which label-distributing router is behind a next hop.
class IntfIpToRouterIdMappingTable final : public Kiv::Entity {
 public:
  // Returns the first of these that exists, else the empty id:
  //   1. fibViaToId for the via's next hop and interface
  //   2. fibViaToId for the next hop alone, if the via's interface or that of the entry is a dynamic tunnel; of several
  //      such entries the one with the lowest router id
  //   3. intfIpToId for the next hop
  RouterId routerIdFromVia(const FibVia& via) const;

  KIV_MAP(Zonet::IpGenAddr, RouterId, intfIpToId)
  // Each key has only a next hop and an interface; weight and flag are the defaults.
  KIV_MAP(FibVia, RouterId, fibViaToId)
};

}  // namespace Mpls
