#include "platform/fib/FecId.h"

namespace Memtab::Fib {

static constexpr uint64_t kFirstTunnelKind = 25;

Zonet::AddressFamily FecId::af() const {
  const uint64_t kind = value >> 56;
  if (kind == 0 || kind == kFirstTunnelKind) return Zonet::AddressFamily::ipv4;
  if (kind == 1 || kind == kFirstTunnelKind + 1) return Zonet::AddressFamily::ipv6;
  return Zonet::AddressFamily::none;
}

FecId FecId::convertFecIdForUseByTunnel(FecId id) {
  const bool isOfFamily = id && id.value >> 56 <= 1;
  return {isOfFamily ? id.value + (kFirstTunnelKind << 56) : id.value};
}

}  // namespace Memtab::Fib
