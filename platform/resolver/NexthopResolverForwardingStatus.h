#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/routing/ResolverId.h"
#include "platform/routing/VrfName.h"
#include "platform/zonet/IntfId.h"
#include "platform/zonet/IpGenAddr.h"
#include "platform/zonet/MplsLabel.h"

namespace Routing {

// A way on to a resolved address.
struct NexthopResolverVia {
  Zonet::IpGenAddr nextHop;
  Zonet::IntfId intf;
  Zonet::MplsLabel mplsLabel;  // the label to push on this way; mostly none
  uint32_t weight = 1;
  bool backup = false;  // used only when all vias that are no backups have failed
  KIV_FIELDS(Routing::NexthopResolverVia, nextHop, intf, mplsLabel, weight, backup)
};

using NexthopResolverIdVia = Kiv::SmallSet<NexthopResolverVia, 1>;

// The vias behind the resolver ids of one VRF. An id may be missing for a moment while answers name it already, and may
// have no vias. Nothing is ever published under id 0.
class NexthopResolverVrfForwardingStatus final : public Kiv::Entity {
 public:
  explicit NexthopResolverVrfForwardingStatus(L3::VrfName vrfName) : vrfName_(std::move(vrfName)) {}
  KIV_KEY(L3::VrfName, vrfName)
  KIV_MAP(ResolverId, NexthopResolverIdVia, nexthopResolverIdVia)
};

// Where the resolver ids of one resolver lead.
class NexthopResolverForwardingStatus final : public Kiv::Entity {
  KIV_ENTRIES(NexthopResolverVrfForwardingStatus, vrf)
};

}  // namespace Routing
