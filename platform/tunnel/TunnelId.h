#pragma once
#include "platform/kiv/value/Enum.h"
#include "platform/kiv/value/Fields.h"

namespace Tunnel::TunnelTable {

// Who made a tunnel. Other numbers belong to tunnels of other agents.
KIV_ENUM(TunnelType, uint8_t,  //
         ldpTunnel_ = 3, staticTunnel_ = 5, isisSrTunnel_ = 11, tiLfaTunnel_ = 12, ospfSrTunnel_ = 13,
         flexAlgoTunnel_ = 21)

// Names a tunnel everywhere in the system. The bits from 44 up have its type, bit 43 is set for IPv6, and the lower
// bits have an index. For a tunnel of a flexible algorithm, bits 35 to 42 have the algorithm. The default names none.
struct TunnelId {
  uint64_t value = 0;
  KIV_FIELDS(Tunnel::TunnelTable::TunnelId, value)

  static constexpr bool kTracedAsBytes = true;

  // Throws a Kiv::RangeError when the id would need more than 49 bits.
  static TunnelId convertToTunnelValue(TunnelType type, uint64_t index);
  static TunnelId convertToFlexAlgoTunnelValue(TunnelType type, uint8_t algorithm, uint64_t index) {
    return convertToTunnelValue(type, uint64_t{algorithm} << 35 | index);
  }

  TunnelType tunnelType() const { return static_cast<TunnelType>(value >> 44); }
  uint64_t index() const { return value & ((uint64_t{1} << (isFlexAlgo() ? 35 : 43)) - 1); }
  // To be set in the index from which the id of an IPv6 tunnel is made.
  static constexpr uint64_t kIpv6 = uint64_t{1} << 43;
  bool isIpv6() const { return value & kIpv6; }
  bool isFlexAlgo() const { return tunnelType() == TunnelType::flexAlgoTunnel_; }
  uint8_t extractFlexAlgoId() const { return static_cast<uint8_t>(value >> 35); }
  // Whether packets may get an entropy label on their way into the tunnel.
  bool supportsEntropyLabelPush() const { return tunnelType() == TunnelType::ldpTunnel_; }
  // Neighbouring ids get neighbouring places in hashed tables, which are mostly filled in the order of the ids.
  size_t hash() const { return value; }
  // "0x300000000001"
  void print(std::ostream& out) const;
};

}  // namespace Tunnel::TunnelTable
