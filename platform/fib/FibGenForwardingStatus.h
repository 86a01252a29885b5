#pragma once
#include "platform/fib/FecId.h"
#include "platform/memtab/Table.h"

namespace Memtab::FibGen {

// An adjacency of the FIB, whatever its address family.
struct Fec {
  Fib::FecId fecId;
  bool ucmpEligible = false;  // its vias may share the traffic unequally
  KIV_FIELDS(Memtab::FibGen::Fec, fecId, ucmpEligible)

  const Fib::FecId& key() const { return fecId; }
};

class ForwardingStatus final : public Kiv::Entity {
  KIV_TABLE(Fec, fec)
};

}  // namespace Memtab::FibGen
