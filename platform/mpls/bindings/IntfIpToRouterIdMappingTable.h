#pragma once
#include "platform/fib/FibVia.h"
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/RouterId.h"

namespace Mpls {

// Says which label-distributing router is behind a next hop.
class IntfIpToRouterIdMappingTable final : public Kiv::Entity {
 public:
  // What is known of the via's address on its interface. Where the via or an entry lies on a tunnel, the address alone
  // decides. Else what is known of the address; without any of them the empty id.
  RouterId routerIdFromVia(const FibVia& via) const;

  KIV_MAP(Zonet::IpGenAddr, RouterId, intfIpToId)
  // The keys have the default weight and flag.
  KIV_MAP(FibVia, RouterId, fibViaToId)
};

}  // namespace Mpls
