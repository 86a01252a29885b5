#include "platform/fib/FecId.h"

#include <string>

namespace Memtab::Fib {

Zonet::IntfId FecId::fecIdToHierarchicalIntfId(FecId id) { return Zonet::IntfId("Fec" + std::to_string(id.value)); }

FecId FecId::convertFecIdForUseByTunnel(FecId id) {
  const bool isOfFamily = id && id.value >> 56 <= 1;
  return {isOfFamily ? id.value + (uint64_t{25} << 56) : id.value};
}

}  // namespace Memtab::Fib
