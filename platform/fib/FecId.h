#pragma once
#include "platform/kiv/value/Fields.h"
#include "platform/zonet/AddressFamily.h"

namespace Memtab::Fib {

// Names an adjacency of the FIB; its top byte says of which kind: 0 IPv4, 1 IPv6, up to 26 others. The default names
// none.
struct FecId {
  uint64_t value = 0;
  KIV_FIELDS(Memtab::Fib::FecId, value)

  bool isValid() const { return value != 0 && value >> 56 <= 26; }
};

}  // namespace Memtab::Fib
