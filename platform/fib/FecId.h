#pragma once
#include "platform/kiv/value/Fields.h"
#include "platform/zonet/AddressFamily.h"
#include "platform/zonet/IntfId.h"

namespace Memtab::Fib {

// Names an adjacency of the FIB; its top byte says of which kind: 0 IPv4, 1 IPv6, 2 a tunnel, up to 26 others. The
// default names none.
struct FecId {
  uint64_t value = 0;
  KIV_FIELDS(Memtab::Fib::FecId, value)

  bool isValid() const { return value != 0 && value >> 56 <= 26; }
  // None for the kinds that belong to no family.
  Zonet::AddressFamily af() const;

  // The adjacency that leads into a tunnel.
  static FecId tunnelIdToFecId(uint64_t tunnelId) { return {uint64_t{2} << 56 | tunnelId}; }
  // 0 for an adjacency of any other kind.
  uint64_t tunnelId() const { return value >> 56 == 2 ? value - tunnelIdToFecId(0).value : 0; }
  // The interface that stands for a valid adjacency where a via needs one.
  static Zonet::IntfId fecIdToHierarchicalIntfId(FecId id) { return {Zonet::IntfId::Kind::fecId, id.value}; }
  // Some hardware wants tunnels to name IPv4 and IPv6 adjacencies by second ids, of the kinds 25 and 26. All other ids
  // stay as they are.
  static FecId convertFecIdForUseByTunnel(FecId id);
};

}  // namespace Memtab::Fib
