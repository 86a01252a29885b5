/*
 * Here the machines of the split are created and joined by the records that one writes and the
 * next reads. Via sets come first, then routes, vias and dot1q entries; each kind has a machine
 * that finds its splits and a writer that copies its entries to the outputs. The last machines
 * work out which entries are held, from what the hardware reports down to the dot1q entries, and
 * the writers read these holds in turn. The records made here start empty, while the outputs come
 * from status_ and may already have entries.
 */
#include "MplsAgent/split/LfibSplitSmManager.h"

#include "MplsAgent/split/LfibSplitCleanupSm.h"
#include "MplsAgent/split/LfibSplitDot1qVlanSm.h"
#include "MplsAgent/split/LfibSplitGrSm.h"
#include "MplsAgent/split/LfibSplitMbbSm.h"
#include "MplsAgent/split/LfibSplitMembershipSm.h"
#include "MplsAgent/split/LfibSplitWriterSm.h"
#include "MplsAgent/split/RouteKeyLfibSplitDecapProgrammedSm.h"
#include "MplsAgent/split/RouteKeyLfibSplitMbbSm.h"
#include "MplsAgent/split/ViaSetKeyLfibSplitSm.h"
#include "MplsAgent/split/ViaSetKeyRouteKeySm.h"
#include "MplsAgent/split/ViaSetKeyViaKeySm.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitSmManager", Trace::HandlerName::brief);

void LfibSplitSmManager::handleInitialized() {
  TRACE_HANDLER();
  // The names bind by position, in the order of Inputs. The two hardware statuses have the same
  // type, so swapping them would compile and mix up transit and decapsulation.
  const auto& [lfib, mplsConfig, transitLfibHwStatus, decapLfibHwStatus, backlog, sweepGate, grState, cleanup] =
      inputs_;
  const auto& output = status_->lfibOutput();
  const auto& viaSetRoutes = status_->lfibViaSetKeyRouteKeyInfoColl();
  const auto& viaSetVias = status_->lfibViaSetKeyViaKeyInfoColl();
  const auto& decapVias = status_->lfibRouteKeyMcastViaSetKeyDecapViaKeyMap();
  const auto viaSetSplits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  const auto routeSplits = Lumo::make<LfibRouteKeyLfibSplitInfoColl>("lrklsic");
  const auto viaSplits = Lumo::make<LfibViaKeyLfibSplitInfoColl>("lvklsic");
  const auto viaDot1qVlans = Lumo::make<LfibViaKeyDot1qVlanKeyInfoColl>("lvkdvkic");
  const auto dot1qVlanSplits = Lumo::make<LfibDot1qVlanKeyLfibSplitInfoColl>("ldvklsic");
  const auto programmed = Lumo::make<RouteSplits>("lrklsipc");
  const auto heldRoutes = Lumo::make<RouteSplits>("lrklsimc");
  const auto viaSetHolds = Lumo::make<ViaSetHolds>("lvskrkimc");
  const auto viaHolds = Lumo::make<ViaHolds>("");
  const auto dot1qVlanHolds = Lumo::make<Dot1qVlanHolds>("ldvkvkimc");

  machines_.run<ViaSetKeyLfibSplitSm>(lfib, mplsConfig, viaSetSplits, scheduler_);
  // The holds are keyed by the entry that holds. A writer asks from the other end, whether its own
  // entry is held, hence reverse().
  machines_.run<LfibSplitViaSetSm>(lfib, viaSetSplits, cleanup, viaSetHolds->reverse(), output, scheduler_);

  machines_.run<ViaSetKeyRouteKeySm>(lfib, viaSetRoutes);
  // The route writer comes before the machine that feeds it, because the hold of a large via set
  // needs its afterQueuedWork().
  const auto routeWriter = machines_.run<LfibSplitRouteSm>(lfib, routeSplits, cleanup, heldRoutes, output, scheduler_);
  const auto afterRouteWriter = [routeWriter](std::function<void()> done) {
    routeWriter->afterQueuedWork(std::move(done));
  };
  machines_.run<RouteKeyLfibSplitSm>(viaSetRoutes, viaSetSplits, routeSplits, scheduler_,
                                     RouteKeyLfibSplitSm::Holding{viaSetHolds, afterRouteWriter});

  machines_.run<ViaSetKeyViaKeySm>(lfib, viaSetVias);
  // No Holding is passed here: ViaKeyViaSetKeyMbbSm below carries the hold of a via set on to its
  // vias.
  machines_.run<ViaKeyLfibSplitSm>(viaSetVias, viaSetSplits, viaSplits, scheduler_);
  machines_.run<LfibSplitViaSm>(lfib, viaSplits, cleanup, viaHolds->reverse(), output, scheduler_);

  machines_.run<ViaKeyDot1qVlanKeySm>(lfib, viaDot1qVlans);
  // The parents are now the vias, so the splits come from viaSplits, which the machine above
  // writes.
  machines_.run<Dot1qVlanKeyLfibSplitSm>(viaDot1qVlans, viaSplits, dot1qVlanSplits, scheduler_);
  machines_.run<LfibSplitDot1qVlanSm>(lfib, dot1qVlanSplits, cleanup, dot1qVlanHolds->reverse(), output, scheduler_);

  machines_.run<LfibSplitCleanupSm>(mplsConfig, backlog, cleanup, scheduler_, sweepGate);
  machines_.run<LfibSplitGrSm>(grState, output);

  machines_.run<RouteKeyLfibSplitDecapProgrammedSm>(transitLfibHwStatus, decapLfibHwStatus, decapVias, lfib,
                                                    programmed);
  machines_.run<RouteKeyLfibSplitMbbSm>(programmed, routeSplits, decapVias, lfib, heldRoutes);
  // This and the next two go down one step each: held routes hold via sets, these hold vias, and
  // these hold dot1q entries. The reverse of one record is the list of parents for the next.
  machines_.run<ViaSetKeyRouteKeyMbbSm>(heldRoutes, output, viaSetHolds);
  machines_.run<ViaKeyViaSetKeyMbbSm>(viaSetHolds->reverse(), output, viaHolds);
  machines_.run<Dot1qVlanKeyViaKeyMbbSm>(viaHolds->reverse(), output, dot1qVlanHolds);
}

}  // namespace MplsAgent
