#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"
#include "platform/routing/VrfName.h"
#include "platform/zonet/IpGenAddr.h"

// Next-hop resolution. Who has an address and needs the way there asks a resolver, which is another agent:
//
//   client                                resolver
//   NexthopConfig         address   ──►   finds the route
//   NexthopStatus                   ◄──   address -> resolver id, metric, preference
//   NexthopResolverForwardingStatus ◄──   resolver id -> vias
//
// Each table has one entry for each VRF. An address without an answer is unresolved. Vias may be published before the
// answers that name them, or after.
//
// Many addresses share a resolver id: when an interface fails, the resolver writes the vias of one id, and the answers
// of 100,000 addresses stand as they are. So a client that keeps something for each address lets a
// ResolverIdMonitorHelperSm watch both tables. That puts every address that may lead elsewhere now into a
// NexthopBacklog; the client takes the addresses out and reads their answers and vias afresh. A client that takes the
// vias from the FIB's adjacency, and not from the resolver, has a FibMonitorHelperSm instead.

namespace Routing {

// What leads a client from an answer to the vias: the id of the FIB's adjacency, or the resolver id.
KIV_ENUM(NexthopStatusFecIdType, uint8_t, fibFecId, resolverId)

// The addresses to resolve in one VRF.
class NexthopVrfConfig final : public Kiv::Entity {
 public:
  explicit NexthopVrfConfig(L3::VrfName vrfName) : vrfName_(std::move(vrfName)) {}
  KIV_KEY(L3::VrfName, vrfName)
  KIV_VALUE(NexthopStatusFecIdType, fecIdType)
  KIV_SET(Zonet::IpGenAddr, nexthop)
};

// What one client asks of one resolver.
class NexthopConfig final : public Kiv::Entity {
  KIV_ENTRIES(NexthopVrfConfig, vrf)

 public:
  // Finds or creates the requests of a VRF.
  Kiv::Ptr<NexthopVrfConfig> vrfIs(const L3::VrfName& name, NexthopStatusFecIdType type) {
    auto requests = vrfIs(name);
    requests->fecIdTypeIs(type);
    return requests;
  }
};

}  // namespace Routing
