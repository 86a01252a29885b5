#pragma once
#include "platform/kiv/Attributes.h"

namespace Routing::Hardware {

// What the forwarding hardware can do.
class Status final : public Kiv::Entity {
  // A label route may point to an adjacency of the FIB instead of listing its vias.
  KIV_VALUE(bool, lfibOptimizationSupported)
  // Tunnels name such an adjacency by a converted id: see Memtab::Fib::FecId::convertFecIdForUseByTunnel.
  KIV_VALUE(bool, tunnelFecIdConversion)
};

}  // namespace Routing::Hardware
