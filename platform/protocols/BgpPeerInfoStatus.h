#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"
#include "platform/zonet/IpGenAddr.h"

namespace Routing::Bgp {

// Numbered as in the BGP-4 MIB.
KIV_ENUM(BgpPeerSessionStatus, uint8_t, idle = 1, connect, active, openSent, openConfirm, established)

class BgpPeerInfoStatusEntry final : public Kiv::Entity {
 public:
  explicit BgpPeerInfoStatusEntry(Zonet::IpGenAddr address) : peerAddr_(address) {}

  KIV_KEY(Zonet::IpGenAddr, peerAddr)
  KIV_VALUE(BgpPeerSessionStatus, bgpPeerSessionStatus, BgpPeerSessionStatus::idle)
};

// The peers of a VRF. BGP runs in the VRF when there is such a table.
class BgpPeerInfoStatusEntryTable final : public Kiv::Entity {
  KIV_ENTRIES(BgpPeerInfoStatusEntry, bgpPeerInfoStatusEntry)
};

}  // namespace Routing::Bgp
