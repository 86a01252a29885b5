#pragma once
#include "platform/kiv/EntityManager.h"
#include "platform/kiv/value/Enum.h"

namespace Tunnel::TunnelTable {

// The tables, by who fills them.
KIV_ENUM(TunnelTableIdentifier, uint8_t,  //
         none = 0, ldp = 3, isisSr = 7, ospfSr = 8, staticMpls = 9, tiLfa = 16, isisFlexAlgo = 19)

// Knows the paths of the tunnel tables in shared memory.
class TunnelTableMounter {
 public:
  explicit TunnelTableMounter(Kiv::Ptr<Kiv::EntityManager> store) : store_(std::move(store)) {}

  // The table, for the agent that writes it. Null when there is no such table or the store refuses the mount.
  Kiv::Ptr<Kiv::Entity> mountWriter(TunnelTableIdentifier table) const;
  // Null until an agent has mounted the table.
  Kiv::Ptr<Kiv::Entity> find(TunnelTableIdentifier table) const;

 private:
  const Kiv::Ptr<Kiv::EntityManager> store_;
};

}  // namespace Tunnel::TunnelTable
