#pragma once
#include "MplsAgent/state/Status.h"
#include "platform/kiv/Machines.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/TaskScheduler.h"

// From the merged LFIB to the outputs, from which the hardware is programmed.
//
// There are four, and each takes another kind of label routes; a split is what goes to one of them. The vias of a via
// set decide on its split. Its routes and its vias go the same way:
//
//   merged LFIB ─► via set ─► its split ─┬────────────────────────► via-set writer ─┐
//              ├─► via set ─► its routes ─┼─► route ─► its splits ─► route writer ───┼─► outputs
//              └─► via set ─► its vias ───┴─► via ───► its splits ─► via writer ─────┘
//
// All records follow the merged LFIB within the notice of its change, but for what concerns many entries at once: the
// split of a via set with many routes, or MPLS routing for the whole device. That is done in slices of the event loop.
// The writers work through queues, in slices too. So a route may be in an output before its via set, and an output is
// only right when the loop is idle.
//
// A writer copies an entry whenever the merged LFIB or the splits of the entry change. It takes one away only after the
// cleanup has begun, 5 s after the start or, when there is more to do, later: until then what an earlier run of the
// agent has left must stay.

namespace MplsAgent {
using Lumo::Ptr;

// Holds the machines of the split and the records between them.
class LfibSplitSmManager final : public Kiv::StateMachine {
 public:
  LfibSplitSmManager(Ptr<const Mpls::LfibStatus> lfib, Ptr<const Mpls::Config> mplsConfig, LfibOutput output,
                     Ptr<const Status> status, Ptr<Zok::TaskScheduler> scheduler)
      : lfib_(std::move(lfib)),
        mplsConfig_(std::move(mplsConfig)),
        output_(std::move(output)),
        status_(std::move(status)),
        scheduler_(std::move(scheduler)) {}

 private:
  void handleInitialized() override;

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<const Mpls::Config> mplsConfig_;
  const LfibOutput output_;
  const Ptr<const Status> status_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  Kiv::Machines machines_;
};

}  // namespace MplsAgent
