#include "MplsAgent/split/LfibSplitSmManager.h"

#include "MplsAgent/split/LfibSplitCleanupSm.h"
#include "MplsAgent/split/LfibSplitMembershipSm.h"
#include "MplsAgent/split/LfibSplitWriterSm.h"
#include "MplsAgent/split/ViaSetKeyLfibSplitSm.h"
#include "MplsAgent/split/ViaSetKeyRouteKeySm.h"
#include "MplsAgent/split/ViaSetKeyViaKeySm.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitSmManager", Trace::HandlerName::brief);

void LfibSplitSmManager::handleInitialized() {
  TRACE_HANDLER();
  const auto viaSetSplits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  const auto& viaSetRoutes = status_->lfibViaSetKeyRouteKeyInfoColl;
  const auto& viaSetVias = status_->lfibViaSetKeyViaKeyInfoColl;
  const auto routeSplits = Lumo::make<LfibRouteKeyLfibSplitInfoColl>("lrklsic");
  const auto viaSplits = Lumo::make<LfibViaKeyLfibSplitInfoColl>("lvklsic");
  const auto cleanup = Lumo::make<LfibSplitCleanup>("lsc");

  machines_.run<ViaSetKeyLfibSplitSm>(lfib_, mplsConfig_, viaSetSplits, scheduler_);
  machines_.run<LfibSplitViaSetSm>(lfib_, viaSetSplits, cleanup, output_, scheduler_);
  machines_.run<ViaSetKeyRouteKeySm>(lfib_, viaSetRoutes);
  machines_.run<RouteKeyLfibSplitSm>(viaSetRoutes, viaSetSplits, routeSplits, scheduler_);
  machines_.run<LfibSplitRouteSm>(lfib_, routeSplits, cleanup, output_, scheduler_);
  machines_.run<ViaSetKeyViaKeySm>(lfib_, viaSetVias);
  machines_.run<ViaKeyLfibSplitSm>(viaSetVias, viaSetSplits, viaSplits, scheduler_);
  machines_.run<LfibSplitViaSm>(lfib_, viaSplits, cleanup, output_, scheduler_);
  machines_.run<LfibSplitCleanupSm>(mplsConfig_, cleanup, scheduler_);
}

}  // namespace MplsAgent
