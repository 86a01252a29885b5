/*
 * Translates the state of two work queues into flags of the producer's restart state, once at the
 * start and again at each notice. A change of the resolver's default VRF takes a detour: it queues
 * an empty task, and the flag follows when `nextHops` reports.
 */
#include "MplsAgent/gr/ProducerBacklogSm.h"

namespace MplsAgent {

ProducerBacklogSm::ProducerBacklogSm(Inputs inputs, Ptr<Mpls::LibProducerGrState> producer)
    : in_(std::move(inputs)),
      producer_(std::move(producer)),
      vrfTask_(this, in_.nextHops->scheduler(), "ProducerBacklogSm", [] {}) {
  const auto handleVrf = [this](const L3::VrfName& vrfName) {
    if (vrfName == L3::DEFAULT_NS) vrfTask_.scheduleTask();
  };
  watch<Routing::NexthopStatus::vrfAttr>(in_.answers, handleVrf);
  watch<Routing::NexthopResolverForwardingStatus::vrfAttr>(in_.ways, handleVrf);
  watch<Zok::Backlog::emptyAttr>(in_.nextHops, [this] { handleNextHopsBacklog(); });
  watch<Zok::Backlog::emptyAttr>(in_.generation, [this] { handleGenerationBacklog(); });
}

void ProducerBacklogSm::handleInitialized() {
  handleNextHopsBacklog();
  handleGenerationBacklog();
}

void ProducerBacklogSm::handleNextHopsBacklog() {
  const bool empty = in_.nextHops->empty();
  // `ways` is read only when `answers` is set, so both must be given or neither. With an empty
  // queue but the default VRF in just one of them, the flag is written as false.
  if (in_.answers)
    producer_->nexthopSmBacklogEmptyIs(empty && in_.answers->vrfHas(L3::DEFAULT_NS) &&
                                       in_.ways->vrfHas(L3::DEFAULT_NS));
  else
    producer_->fibSmBacklogEmptyIs(empty);
}

void ProducerBacklogSm::handleGenerationBacklog() { producer_->lfibGenSmBacklogEmptyIs(in_.generation->empty()); }

}  // namespace MplsAgent
