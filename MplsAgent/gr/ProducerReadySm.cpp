/*
 * Sets a producer's fibSmReady once its conditions hold together. Each watch leads to the same
 * check, which reads all the conditions anew, so they may come true in any order. The base class
 * watches the input, and each subclass watches what its own hasNextHops() reads.
 */
#include "MplsAgent/gr/ProducerReadySm.h"

#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsGrSm");

using Mpls::LibProducerGrState;

ProducerReadySm::ProducerReadySm(Ptr<LibProducerGrState> producer) : producer_(std::move(producer)) {
  watch<LibProducerGrState::inputReadyAttr>(producer_, [this] { maybeMarkFibSmReady(); });
}

void ProducerReadySm::maybeMarkFibSmReady() {
  if (producer_->fibSmReady() || !producer_->inputReady() || !hasNextHops()) return;
  traceMarking();
  producer_->fibSmReadyIs(true);
}

MplsGrLdpFibReadySm::MplsGrLdpFibReadySm(Ptr<LibProducerGrState> ldpGrState) : ProducerReadySm(std::move(ldpGrState)) {
  watch<LibProducerGrState::nexthopSmBacklogEmptyAttr>(producer_, [this] { maybeMarkFibSmReady(); });
}

void MplsGrLdpFibReadySm::traceMarking() const { TRACE_DECISION("Marking Ldp fibSmReady"); }

MplsGrSrFibReadySm::MplsGrSrFibReadySm(Ptr<const MplsGrState> grState, Ptr<LibProducerGrState> srGrState)
    : ProducerReadySm(std::move(srGrState)), grState_(std::move(grState)) {
  // One watch for each condition in hasNextHops(): a condition read there without a watch here
  // could come true last and leave the producer unmarked.
  watch<LibProducerGrState::fibSmBacklogEmptyAttr>(producer_, [this] { maybeMarkFibSmReady(); });
  watch<MplsGrState::forwardingStatusReadyAttr>(grState_, [this] { maybeMarkFibSmReady(); });
  watch<MplsGrState::routeStatusReadyAttr>(grState_, [this] { maybeMarkFibSmReady(); });
}

bool MplsGrSrFibReadySm::hasNextHops() const {
  // routeStatusReady() matters only to a source with fibRoutes. The others pass without it, but
  // still need forwardingStatusReady() and the empty backlog.
  const bool followsFibRoutes = lfibGenTraits(producer_->source()).nextHops == LfibGenTraits::NextHops::fibRoutes;
  return grState_->forwardingStatusReady() && (grState_->routeStatusReady() || !followsFibRoutes) &&
         producer_->fibSmBacklogEmpty();
}

void MplsGrSrFibReadySm::traceMarking() const { TRACE_DECISION("Marking fibSmReady for {}", producer_->source()); }

}  // namespace MplsAgent
