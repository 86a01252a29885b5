#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/status/LibProducerGrState.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// Shows in a producer's entry whether work waits among the machines of its label source; nobody else writes the backlog
// flags. It starts after those machines, and so finds what they have queued at their start.
class ProducerBacklogSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<Zok::Backlog> nextHops, generation;
    // Of the resolver that is asked for the next hops, null where they come from the FIB. Until it has the default VRF
    // in both, all its answers are still to come.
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
  // Keeps the backlog from being empty until everybody has heard that the resolver's VRF has come or gone.
  Zok::WorkTask vrfTask_;
};

}  // namespace MplsAgent
