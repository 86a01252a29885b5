#pragma once
#include "MplsAgent/sources/NexthopResolver.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/Machines.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent {

// Finds the next hops of a label source whose labels lead to LDP peers.
//
// Two resolvers are asked for the address of each FEC (LfibNexthopConfigSm): one for the FIB's next hops, the other for
// next hops through an RSVP tunnel. What each of them answers becomes next hops and a metric (LfibNexthopStatusSm), and
// the tunnel, where there is one, wins (FecConfigRouteSelectorSm). FecConfig::viaAllIntf and metricPref are the result.
//
// The requests are withdrawn when the machine ends.
class LdpLfibNexthopSmManager final : public Kiv::StateMachine {
 public:
  // The answers of `ldp` are processed on ldpScheduler, all else on `scheduler`: a graceful restart waits only for the
  // tasks of ldpScheduler.
  LdpLfibNexthopSmManager(Ptr<FecConfigMap> fecConfigMap, NexthopResolver ldp, NexthopResolver ldpOverRsvp,
                          Ptr<Zok::TaskScheduler> ldpScheduler, Ptr<Zok::TaskScheduler> scheduler,
                          Ptr<Zok::SweepGate> sweepGate);

 private:
  void handleInitialized() override;
  void handleDelete() override;

  const Ptr<FecConfigMap> fecConfigMap_;
  const NexthopResolver ldp_, ldpOverRsvp_;
  const Ptr<Zok::TaskScheduler> ldpScheduler_, scheduler_;
  const Ptr<Zok::SweepGate> sweepGate_;
  Kiv::Machines machines_;
};

}  // namespace MplsAgent
