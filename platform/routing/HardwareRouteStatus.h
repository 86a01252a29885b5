#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"
#include "platform/routing/VrfName.h"

namespace Routing {

// The EtherTypes of routed packets. VrfStatus::vlanId may have entries for other numbers too.
KIV_ENUM(Fwd0RoutingEthType, uint8_t, ipv4, ipv6)

namespace Hardware {

// The VLAN that stands for a VRF in the driver, one for each EtherType; 0: none.
class VrfStatus final : public Kiv::Entity {
 public:
  explicit VrfStatus(L3::VrfName vrfName) : vrfName_(std::move(vrfName)) {}

  KIV_KEY(L3::VrfName, vrfName)
  KIV_MAP(Fwd0RoutingEthType, uint16_t, vlanId)
};

// "routing/hardware/route/status"
class RouteStatus final : public Kiv::Entity {
  KIV_ENTRIES(VrfStatus, vrfStatus)
};

}  // namespace Hardware
}  // namespace Routing
