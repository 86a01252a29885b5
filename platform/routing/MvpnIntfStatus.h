#pragma once
#include "platform/memtab/Table.h"
#include "platform/routing/VrfId.h"
#include "platform/zonet/IntfId.h"

namespace Routing::Multicast {

// The provider multicast service interface (PMSI) of a VRF: where the multicast packets of its VPN come in.
struct MvpnVrfIntfId {
  Vrf::VrfIdMap::VrfId vrfId;
  Zonet::IntfId intfId;
  KIV_FIELDS(Routing::Multicast::MvpnVrfIntfId, vrfId, intfId)
  const Vrf::VrfIdMap::VrfId& key() const { return vrfId; }
};

// "routing/multicast/vpn/intfStatus"
class MvpnIntfStatus final : public Kiv::Entity {
  KIV_TABLE(MvpnVrfIntfId, vrfIntfId)
};

}  // namespace Routing::Multicast
