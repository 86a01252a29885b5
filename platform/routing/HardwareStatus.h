#pragma once
#include "platform/kiv/Attributes.h"

namespace Routing::Hardware {

// What the forwarding hardware can do.
class Status final : public Kiv::Entity {
  // A label route may point to an adjacency of the FIB instead of listing its vias.
  KIV_VALUE(bool, lfibOptimizationSupported)
  // Tunnels name an adjacency of the FIB by a converted id: see Memtab::Fib::FecId::convertFecIdForUseByTunnel.
  KIV_VALUE(bool, tunnelFecIdConversion)
  // How many labels the hardware can put on a packet at once: its maximum SID depth, MSD.
  KIV_VALUE(uint8_t, nexthopGroupMplsLabelStackSize)

 public:
  // 0 and 13 mean that the hardware has not published the size yet.
  bool labelStackSizeKnown() const {
    return nexthopGroupMplsLabelStackSize() != 0 && nexthopGroupMplsLabelStackSize() != 13;
  }
};

}  // namespace Routing::Hardware
