#pragma once
#include "platform/kiv/value/Fields.h"
#include "platform/zonet/AddressFamily.h"
#include "platform/zonet/IntfId.h"

namespace Memtab::Fib {

// Names an adjacency of the FIB; its top byte says of which kind: 0 IPv4, 1 IPv6, 2 a tunnel, 3 to 26 others. The
// default names none.
struct FecId {
  uint64_t value = 0;
  KIV_FIELDS(Memtab::Fib::FecId, value)

  bool isValid() const { return value != 0 && value >> 56 <= 26; }
  // AddressFamily::none for the kinds that belong to no family.
  Zonet::AddressFamily af() const;

  // The adjacency that leads into a tunnel.
  static FecId tunnelIdToFecId(uint64_t tunnelId) { return {uint64_t{2} << 56 | tunnelId}; }
  // The tunnel that the adjacency leads into; 0 for an adjacency of another kind.
  uint64_t tunnelId() const { return value >> 56 == 2 ? value - tunnelIdToFecId(0).value : 0; }
  // Stands for the adjacency in a via, which names its way out by an interface. The id must be valid.
  static Zonet::IntfId fecIdToHierarchicalIntfId(FecId id) { return {Zonet::IntfId::Kind::fecId, id.value}; }
  // For hardware on which tunnels name IPv4 and IPv6 adjacencies by ids of the kinds 25 and 26 instead of 0 and 1
  // (Routing::Hardware::Status::tunnelFecIdConversion). Returns all other ids unchanged.
  static FecId convertFecIdForUseByTunnel(FecId id);
};

}  // namespace Memtab::Fib
