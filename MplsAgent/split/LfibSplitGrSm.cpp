/*
 * Copies the change sequence numbers of the decap and transit outputs into grState_ as a snapshot.
 * A start with the completion already set takes it at once, otherwise the notice does. Later
 * changes of the outputs do not update the numbers.
 */
#include "MplsAgent/split/LfibSplitGrSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitGrSm", Trace::HandlerName::brief);

LfibSplitGrSm::LfibSplitGrSm(Ptr<MplsGrState> grState, Ptr<const LfibOutput> lfibOutput)
    : grState_(std::move(grState)), lfibOutput_(std::move(lfibOutput)) {
  // Only the completion is watched, so the handler's own writes to grState_ do not call it again.
  watch<MplsGrState::systemLfibReadyCompletionAttr>(grState_, [this] { handleSystemLfibReadyCompletion(); });
}

void LfibSplitGrSm::handleSystemLfibReadyCompletion() {
  TRACE_HANDLER();
  // A completion that is cleared leaves the numbers of the last snapshot in place.
  if (!grState_->systemLfibReadyCompletion()) return;
  const Mpls::LfibStatus& decap = *lfibOutput_->lfib(LfibSplitType::decap);
  grState_->decapLfibRouteSeqNumIs(decap.lfibRouteControl().sequence());
  grState_->decapViaSetSeqNumIs(decap.viaSetControl().sequence());
  grState_->decapIpLookupViaSeqNumIs(decap.ipLookupViaControl().sequence());
  grState_->decapMulticastIpLookupViaSeqNumIs(decap.multicastIpLookupViaControl().sequence());
  const Mpls::LfibStatus& transit = *lfibOutput_->lfib(LfibSplitType::transit);
  grState_->transitLfibRouteSeqNumIs(transit.lfibRouteControl().sequence());
  grState_->transitViaSetSeqNumIs(transit.viaSetControl().sequence());
  grState_->transitMplsViaSeqNumIs(transit.mplsViaControl().sequence());
  grState_->transitExtFecViaSeqNumIs(transit.extFecViaControl().sequence());
}

}  // namespace MplsAgent
