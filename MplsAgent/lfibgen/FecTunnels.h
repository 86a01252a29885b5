#pragma once
#include "MplsAgent/state/FecConfig.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/types/Via.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Publishes the label-switched paths of a label source as tunnels, so that other agents can route over them. The
// tunnels go when the machine ends.
class FecTunnels : public Kiv::StateMachine {
 public:
  using Fec = Mpls::FwdEqvClass;

  // Takes over what an earlier run has published, as one of the walks, and calls done(). Before that, nothing else may
  // be asked.
  virtual void adopt(Zok::WalkQueue& walks, std::function<void()> done) = 0;
  // The FEC can be reached along these vias, of which there is at least one. ucmp: their weights count. entropyLabel:
  // the routers behind them take one.
  virtual void publish(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool ucmp, bool entropyLabel) = 0;
  virtual void withdraw(const Fec& fec) = 0;
};

}  // namespace MplsAgent
