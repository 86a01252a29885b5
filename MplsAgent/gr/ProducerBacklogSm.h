#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/status/LibProducerGrState.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// Writes the backlog flags of a producer's LibProducerGrState: whether work waits among the machines of its label
// source. It starts after those machines, and so finds what they have queued at their start.
class ProducerBacklogSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<Zok::Backlog> nextHops, generation;
    // What the next-hop resolver publishes; null where the next hops come from the FIB. As long as the default VRF is
    // missing in one of the two, all answers of the resolver are still to come.
    Ptr<const Routing::NexthopStatus> answers;
    Ptr<const Routing::NexthopResolverForwardingStatus> ways;
  };

  ProducerBacklogSm(Inputs inputs, Ptr<Mpls::LibProducerGrState> producer);

 private:
  void handleInitialized() override;
  void handleNextHopsBacklog();
  void handleGenerationBacklog();

  const Inputs in_;
  const Ptr<Mpls::LibProducerGrState> producer_;
  // Does nothing, but is queued in `nextHops` when the resolver's default VRF has come or gone. So that backlog becomes
  // empty only after all machines have heard of the VRF, and handleNextHopsBacklog() then reads the VRF again.
  Zok::WorkTask vrfTask_;
};

}  // namespace MplsAgent
