#pragma once
#include "platform/kiv/value/Enum.h"
#include "platform/kiv/value/Fields.h"

namespace Tunnel::TunnelTable {

// Who made a tunnel. Other numbers belong to tunnels of other agents.
KIV_ENUM(TunnelType, uint8_t, ldpTunnel_ = 3)

// Names a tunnel everywhere in the system: its type from bit 44 up, below it an index. The default names none.
struct TunnelId {
  uint64_t value = 0;
  KIV_FIELDS(Tunnel::TunnelTable::TunnelId, value)

  // A Kiv::RangeError when there is no such id.
  static TunnelId convertToTunnelValue(TunnelType type, uint64_t index);

  TunnelType tunnelType() const { return static_cast<TunnelType>(value >> 44); }
  uint64_t index() const { return value & ((uint64_t{1} << 43) - 1); }
  // Whether it is a tunnel of IPv6.
  bool isIpv6() const { return value >> 43 & 1; }
  // Whether packets may get an entropy label on their way into the tunnel.
  bool supportsEntropyLabelPush() const { return tunnelType() == TunnelType::ldpTunnel_; }
  // Neighbouring numbers stay neighbours, so a table that is filled in their order is written in one sweep.
  size_t hash() const { return value; }
  // "0x300000000001"
  void print(std::ostream& out) const;
};

}  // namespace Tunnel::TunnelTable
