/*
 * Decides when the input of a producer counts as ready and raises the matching flag in its state.
 * The shared base needs three things: its stage has started, a ReadyLatch over its collections has
 * fired, and its backlogs are empty. It then runs the subclass's callback once. The LFIB, LDP and
 * SR machines supply just the stage, collections, backlogs and callback. The stitching machine
 * derives its flag from other producers' flags instead, and the FIB machine latches two tables
 * straight into MplsGrState.
 */
#include "MplsAgent/gr/InputReadySm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsGrSm");

using KivMemtab::ReadyLatch;
using Mpls::LibProducerGrState;

InputReadySm::InputReadySm(Ptr<const MplsGrState> grState, From stage, Collections collections, Backlogs backlogs,
                           std::function<void()> mark)
    : grState_(std::move(grState)),
      stage_(stage),
      collections_(std::move(collections)),
      backlogs_(std::move(backlogs)),
      mark_(std::move(mark)) {
  // Both start flags are watched whichever stage applies. handleStage() checks the one that stage_
  // selects, so the start of the other stage has no effect by itself.
  watch<MplsGrState::tunnelTablesReadyStartAttr>(grState_, [this] { handleStage(); });
  watch<MplsGrState::systemLfibReadyStartAttr>(grState_, [this] { handleStage(); });
  for (const auto& backlog : backlogs_) watch<Zok::Backlog::emptyAttr>(backlog, [this] { maybeMarkInputReady(); });
}

// Runs at initialization as well as on the notices, so it makes no difference whether the stage
// began before or after this machine was set up.
void InputReadySm::handleStage() {
  TRACE_HANDLER();
  if (stage_ == From::tunnelTablesReady && !grState_->tunnelTablesReadyStart()) {
    TRACE_DECISION("TunnelTablesReady stage has not started yet");
  } else if (stage_ == From::systemLfibReady && !grState_->systemLfibReadyStart()) {
    TRACE_DECISION("SystemLfibReady stage didn't start yet!");
  } else if (!latch_ && !settled_) {
    // latch_ is assigned only after machine() returns. Should the callback run inside that call,
    // latch_ would still be null, and settled_ is what keeps a nested notice from creating a
    // second latch.
    latch_ = Kiv::machine<ReadyLatch>(collections_, [this] {
      const Ptr<InputReadySm> self(this);  // mark_() may end the producer, and this machine with it
      // Must come before the call below, which tests it. It is never reset, so if a backlog still
      // holds work at this moment, the watch on that backlog completes the marking later.
      settled_ = true;
      maybeMarkInputReady();
    });
  }
}

void InputReadySm::maybeMarkInputReady() {
  const auto idle = [](const auto& backlog) { return !backlog || backlog->empty(); };
  // The exchange clears mark_ before the callback runs, so a notice raised by the callback cannot
  // run it twice, and the callable stays alive in a temporary. With an empty backlog list all_of
  // is true, and settling alone is enough.
  if (mark_ && settled_ && std::ranges::all_of(backlogs_, idle)) std::exchange(mark_, nullptr)();
}

LfibStatusGrSm::LfibStatusGrSm(Ptr<const MplsGrState> grState, const Mpls::LfibStatus& lfibInput,
                               const Ptr<Mpls::LfibProducerGrState>& lfibGrState)
    : InputReadySm(std::move(grState), From::systemLfibReady,
                   {{lfibInput.lfibRouteControl(), " Marking the lfibRoute collection as ready"},
                    {lfibInput.viaSetControl(), " Marking the viaSet collection as ready"},
                    {lfibInput.ipLookupViaControl(), " Marking the ipLookupVia collection as ready"}},
                   {}, [lfibGrState] {
                     TRACE_DECISION(" Marking inputReady for {}", lfibGrState->source());
                     lfibGrState->inputReadyIs(true);
                   }) {}

// One latch covers all seven tables. If the last table settles while importBacklog still holds
// entries, the latch marks nothing, and the flag is raised on the notice that the backlog has
// become empty.
MplsGrLdpInputReadySm::MplsGrLdpInputReadySm(Ptr<const MplsGrState> grState,
                                             const CommonLibMemtab::LabelBindingTable& bindings,
                                             Ptr<const Zok::Backlog> importBacklog,
                                             const Ptr<LibProducerGrState>& ldpGrState)
    : InputReadySm(std::move(grState), From::tunnelTablesReady,
                   {{bindings.localLbtLabelControl(), " Marking the localLbtLabel collection as ready"},
                    {bindings.localLbtAdvertisedToControl(), " Marking the localLbtAdvertisedTo collection as ready"},
                    {bindings.localLbtFilteredFecControl(), " Marking the localLbtFilteredFec collection as ready"},
                    {bindings.localLbtLastUpdateControl(), " Marking the localLbtLastUpdate collection as ready"},
                    {bindings.peerLbtLabelControl(), " Marking the peerLbtLabel collection as ready"},
                    {bindings.peerLbtFilteredFecControl(), " Marking the peerLbtFilteredFec collection as ready"},
                    {bindings.peerLbtLastUpdateControl(), " Marking the peerLbtLastUpdateReady collection as ready"}},
                   {std::move(importBacklog)}, [ldpGrState] {
                     TRACE_DECISION(" Marking Ldp input ready");
                     ldpGrState->inputReadyIs(true);
                   }) {}

// Each machine serves one source, and the source decides the backlogs. For srProxySegDefaultPop
// both must be empty; for another source the second entry is null, so only labelBindingBacklog()
// can hold the flag back.
MplsGrSrInputReadySm::MplsGrSrInputReadySm(Ptr<const MplsGrState> grState, const SrIgpContext& igp,
                                           const Ptr<LibProducerGrState>& srGrState)
    : InputReadySm(std::move(grState), From::tunnelTablesReady,
                   {{igp.srMemtabStatus()->prefixSegmentControl(), " Marking the prefixSegment collection as ready"},
                    {igp.srMemtabStatus()->globalBlockControl(), " Marking the globalBlock collection as ready"},
                    {igp.srMemtabStatus()->srRouteControl(), " Marking the srRoute collection as ready"}},
                   {igp.labelBindingBacklog(),
                    srGrState->source() == igp.mplsSource().srProxySegDefaultPop ? igp.proxySegBacklog() : nullptr},
                   [srGrState, igpName = igp.igpName()] {
                     TRACE_DECISION("Marking inputReady for {} ({})", igpName, srGrState->source());
                     srGrState->inputReadyIs(true);
                   }) {}

MplsGrStitchingInputReadySm::MplsGrStitchingInputReadySm(Ptr<const MplsGrState> grState,
                                                         Ptr<LibProducerGrState> producer)
    : grState_(std::move(grState)), producer_(std::move(producer)) {
  watch<MplsGrState::libProducerGrCollAttr, LibProducerGrState::inputReadyAttr>(
      grState_, [this](Mpls::LFib::Source) { maybeMarkInputReady(); });
}

// For a source with local protocol A and peer protocol B, this needs a ready producer for A and a
// ready producer for B. Both are looked up afresh on each notice, and the flag is only raised
// here, never cleared.
void MplsGrStitchingInputReadySm::maybeMarkInputReady() {
  const LfibGenTraits& traits = lfibGenTraits(producer_->source());
  if (hasInput(traits.local) && hasInput(traits.peer)) producer_->inputReadyIs(true);
}

// A protocol's own source is the one whose traits name it on both sides, which leaves out the
// stitching sources. While no such source is in the collection the answer is false, so stitching
// waits for it to appear.
bool MplsGrStitchingInputReadySm::hasInput(LabelProtocol protocol) const {
  for (const LibProducerGrState& other : grState_->libProducerGrColl()) {
    const LfibGenTraits& traits = lfibGenTraits(other.source());
    if (traits.local == protocol && traits.peer == protocol) return other.inputReady();
  }
  return false;
}

MemtabFibReadySm::MemtabFibReadySm(Ptr<MplsGrState> grState, Ptr<const Memtab::Fib::RouteTable> routeStatus,
                                   const Memtab::Fib::Adjacencies& adjacencies)
    : grState_(std::move(grState)),
      routeStatus_(std::move(routeStatus)),
      forwardingStatus_(adjacencies.forwardingGenStatus) {
  // The forwardingGenStatus table wins when it is present; the other one is a fallback for when it
  // is null.
  if (!forwardingStatus_) forwardingStatus_ = adjacencies.forwardingStatus;
}

void MemtabFibReadySm::handleInitialized() {
  TRACE_HANDLER();
  const ReadyLatch::Collection routes{routeStatus_->routeControl(), "Marking the routeStatus input as ready"};
  const ReadyLatch::Collection fecs{forwardingStatus_->fecControl(), "Marking the forwardingStatus input as ready"};
  // Two separate latches let routes and adjacencies be reported independently, in either order.
  // Each callback holds its own pointer to the state and does not touch this machine.
  latches_.run<ReadyLatch>(std::vector{routes}, [grState = grState_] { grState->routeStatusReadyIs(true); });
  latches_.run<ReadyLatch>(std::vector{fecs}, [grState = grState_] { grState->forwardingStatusReadyIs(true); });
}

}  // namespace MplsAgent
