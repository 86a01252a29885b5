/*
 * Ties the base machine to the FIB: a change in an adjacency table becomes a call of handleVias,
 * and viasIdOf takes the same kind of number from an answer. The two must agree, or a change would
 * find no addresses.
 */
#pragma once
#include "platform/fib/ForwardingStatus.h"
#include "platform/kiv/Slot.h"
#include "platform/resolver/NexthopMonitorSm.h"

namespace Routing {

// The NexthopMonitorSm of a client that finds the vias of an answer in the FIB's adjacency.
class FibMonitorHelperSm final : public NexthopMonitorSm {
 public:
  using Slot = Kiv::Slot<FibMonitorHelperSm, Kiv::Replace::dropFirst, Lumo::String, Ptr<const NexthopVrfStatus>,
                         Ptr<NexthopBacklog>, Memtab::Fib::Adjacencies, Ptr<Zok::TaskScheduler>>;

  FibMonitorHelperSm(const Lumo::String& client, Ptr<const NexthopVrfStatus> status, Ptr<NexthopBacklog> backlog,
                     const Memtab::Fib::Adjacencies& adjacencies, const Ptr<Zok::TaskScheduler>& scheduler)
      : NexthopMonitorSm(client + "-FibMonitor", std::move(status), std::move(backlog), scheduler) {
    // One machine watches these tables together, so an id is matched by its number, whichever
    // table it changed in.
    for (const auto& table : adjacencies.tables())
      watch<Memtab::Fib::AdjacencyTable::fecAttr>(table, [this](Memtab::Fib::FecId id) { handleVias({id.value}); });
  }

 private:
  // A fecId of 0 gives the ViasId that names none.
  ViasId viasIdOf(const NexthopStatusEntry& answer) const override { return {answer.fecId.value}; }
};

}  // namespace Routing
