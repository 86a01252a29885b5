#pragma once
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"

// The second link of a producer's chain: whether its FECs have their next hops.
namespace MplsAgent {

// Sets fibSmReady when the producer has its input and then, once, nothing is missing for its next hops.
class ProducerReadySm : public Kiv::StateMachine {
 protected:
  explicit ProducerReadySm(Ptr<Mpls::LibProducerGrState> producer);
  void maybeMarkFibSmReady();

  const Ptr<Mpls::LibProducerGrState> producer_;

 private:
  void handleInitialized() override { maybeMarkFibSmReady(); }
  virtual bool hasNextHops() const = 0;
  virtual void traceMarking() const = 0;
};

// The next hops are a resolver's answers.
class MplsGrLdpFibReadySm final : public ProducerReadySm {
 public:
  explicit MplsGrLdpFibReadySm(Ptr<Mpls::LibProducerGrState> ldpGrState);

 private:
  bool hasNextHops() const override { return producer_->nexthopSmBacklogEmpty(); }
  void traceMarking() const override;
};

// They are in the FIB's adjacencies, which must have settled; so must its routes, for a source that follows those.
class MplsGrSrFibReadySm final : public ProducerReadySm {
 public:
  MplsGrSrFibReadySm(Ptr<const MplsGrState> grState, Ptr<Mpls::LibProducerGrState> srGrState);

 private:
  bool hasNextHops() const override;
  void traceMarking() const override;

  const Ptr<const MplsGrState> grState_;
};

}  // namespace MplsAgent
