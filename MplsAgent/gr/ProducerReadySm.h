#pragma once
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"

// The second link of a producer's chain (see GracefulRestartSm.h): whether its FECs have their next hops.
namespace MplsAgent {

// Sets fibSmReady as soon as the producer has its input and hasNextHops() is true. It is never taken back.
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

// For a source whose next hops are a resolver's answers.
class MplsGrLdpFibReadySm final : public ProducerReadySm {
 public:
  explicit MplsGrLdpFibReadySm(Ptr<Mpls::LibProducerGrState> ldpGrState);

 private:
  bool hasNextHops() const override { return producer_->nexthopSmBacklogEmpty(); }
  void traceMarking() const override;
};

// For a source whose next hops come from the FIB. The FIB's adjacencies must have settled, and also its routes if the
// source follows them.
class MplsGrSrFibReadySm final : public ProducerReadySm {
 public:
  MplsGrSrFibReadySm(Ptr<const MplsGrState> grState, Ptr<Mpls::LibProducerGrState> srGrState);

 private:
  bool hasNextHops() const override;
  void traceMarking() const override;

  const Ptr<const MplsGrState> grState_;
};

}  // namespace MplsAgent
