#pragma once
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/Status.h"
#include "platform/kiv/Machines.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/SweepTimer.h"

// From the merged LFIB to the outputs, from which the hardware is programmed.
//
// There are four outputs, each for another kind of label routes. A split is the part of the merged LFIB that goes to
// one of them. The vias of a via set decide on its split. The routes that lead to the via set, its vias and their
// mappings of VLAN tags (dot1q entries) go the same way:
//
//   merged LFIB ─► via set ─► its split ─┬────────────────────────► via-set writer ─┐
//              ├─► via set ─► its routes ─┼─► route ─► its splits ─► route writer ───┤
//              ├─► via set ─► its vias ───┴─► via ───► its splits ─► via writer ─────┼─► outputs
//              └─► via ─────► its dot1q entry ───────► its splits ─► dot1q writer ───┘
//
// All records follow the merged LFIB within the notice of its change, but for what concerns many entries at once: the
// split of a via set with many routes, or MPLS routing for the whole device. That is done in slices of the event loop.
// The writers work through queues, in slices too. So a route may be in an output before its via set, and an output is
// only right when they are through.
//
// A writer copies an entry whenever the merged LFIB or the splits of the entry change. Two things make it wait before
// it takes one away:
// - The cleanup has not begun (LfibSplitCleanupSm): until then what an earlier run of the agent has left must stay.
// - The entry is held. A multicast route moves between decapsulation and transit when its tree gets a first branch to
//   another router or loses the last, and the receivers here must not notice. So the route stays in its old output
//   until the hardware has programmed it from the new one, and with it all that its copies lead to: make-before-break.
//   A via set whose many routes move in slices is held too, until the last of them has moved (LfibSplitMembershipSm.h).
namespace MplsAgent {

// Holds the machines of the split and the records between them.
class LfibSplitSmManager final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<const Mpls::LfibStatus> lfib;  // the merged LFIB
    Ptr<const Mpls::Config> mplsConfig;
    Ptr<const Mpls::LfibHwStatus> transitLfibHwStatus, decapLfibHwStatus;
    Ptr<const Zok::Backlog> backlog;  // of the agent: while work waits there, the merged LFIB may be incomplete
    Ptr<Zok::SweepGate> sweepGate;
    Ptr<MplsGrState> grState = Lumo::make<MplsGrState>();
    Ptr<LfibSplitCleanup> cleanup = Lumo::make<LfibSplitCleanup>("lsc");
  };

  // The status has the outputs, and the records that the split shares with hwstatus/.
  LfibSplitSmManager(Inputs inputs, Ptr<const Status> status, Ptr<Zok::TaskScheduler> scheduler)
      : inputs_(std::move(inputs)), status_(std::move(status)), scheduler_(std::move(scheduler)) {}

 private:
  void handleInitialized() override;

  const Inputs inputs_;
  const Ptr<const Status> status_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  Kiv::Machines machines_;
};

}  // namespace MplsAgent
