#pragma once
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/host/StagesHelper.h"
#include "platform/kiv/Machines.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// Completes the stages of a graceful restart, each once, and then sets ssoGrDone.
//
// "TunnelTablesReady" waits for the producers of tunnels. "SystemLfibReady" waits for all producers, since a producer
// of tunnels may have come after the first stage, and then for their routes to reach the outputs. A producer that goes
// is no longer waited for, but only from the next turn on, for LabelSources may just be building its source anew.
class MplsGrSm final : public Kiv::StateMachine {
 public:
  MplsGrSm(Ptr<AgentBase::StagesHelper> stagesHelper, Ptr<MplsGrState> grState,
           Ptr<const Memtab::Fib::RouteTable> routeStatus, Memtab::Fib::Adjacencies adjacencies,
           Ptr<const Zok::Backlog> outputBacklog, Ptr<Zok::TaskScheduler> scheduler);

  // Starts the stage, and completes it at once if there is nothing to wait for.
  void doStage(const std::string& stage);

 private:
  void handleInitialized() override;
  void handleLfibGenSmReady(Mpls::LFib::Source source);
  void calculateProgression();
  void calculateTunnelReadyProgression();
  void calculateSystemLfibProgression();
  bool libProducersReady(bool onlyOfTunnels) const;

  const Ptr<AgentBase::StagesHelper> stagesHelper_;
  const Ptr<MplsGrState> grState_;
  const Ptr<const Memtab::Fib::RouteTable> routeStatus_;
  const Memtab::Fib::Adjacencies adjacencies_;
  const Ptr<const Zok::Backlog> outputBacklog_;
  Ptr<Kiv::StateMachine> memtabFibReadySm_;  // null until "TunnelTablesReady" starts
  Zok::TimerTask producersChangedTask_;
};

}  // namespace MplsAgent
