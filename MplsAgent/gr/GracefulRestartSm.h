#pragma once
#include <map>

#include "MplsAgent/state/LfibMemtabInput.h"
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/SrContext.h"
#include "platform/fib/RouteStatus.h"
#include "platform/host/StagesHelper.h"
#include "platform/kiv/Machines.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"

// When the agent has caught up after a switchover.
//
// The hardware goes on forwarding by what the earlier run has published, while all agents start anew and fill their
// tables again, each in its own time. Other agents wait for two stages: "TunnelTablesReady", when the tunnels are back,
// and "SystemLfibReady", when the label routes are. The machines here make neither tunnels nor routes. They only watch,
// and write what they see into MplsGrState, which an operator reads with "DUMP_GR_STATE".
//
// A label source that is waited for is a producer. One whose routes are made here from label bindings goes through a
// chain of three links. Each is set when the one before is and no work of its own waits, and is never taken back:
//
//   inputReady      its protocols' tables have settled, and are imported     InputReadySm
//   fibSmReady      its FECs have their next hops                            ProducerReadySm
//   lfibGenSmReady  its routes and tunnels are made                          MplsGrSm
//
// A producer whose LFIB another agent makes has only inputReady. Work that waits is counted in a Zok::Backlog for each
// link. As a change passes from one link to the next inside its notice, the next is busy before the first is seen to be
// idle.
//
// Never waited for: an idle event loop, which all agents share; a resolver's answer for a single next hop; RSVP
// tunnels; TI-LFA; the hardware, which may itself be waiting for the stage. The stages have no time limit. But what the
// earlier run has left may be removed after kSweepLimit even if they are not complete (see MplsAgentRoot.cpp).
namespace MplsAgent {

class MplsGrSm;

// Holds the machines that judge a graceful restart, those of a producer while that has an entry in MplsGrState.
class GracefulRestartSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<MplsGrState> grState;
    Ptr<AgentBase::StagesHelper> stagesHelper;
    Ptr<const LfibMemtabInput> lfibMemtabInput;
    Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable;
    Ptr<const SrContext> srContext;
    Ptr<const Memtab::Fib::RouteTable> routeStatus;
    Memtab::Fib::Adjacencies adjacencies;
    Ptr<const Zok::Backlog> ldpImportBacklog;
    Ptr<const Zok::Backlog> outputBacklog;  // counts the work that waits in the merge and the split
    Ptr<Zok::TaskScheduler> scheduler;
  };

  explicit GracefulRestartSm(Inputs inputs);
  ~GracefulRestartSm() override;

  // The host has called for the stage: completes it when its producers are ready. Agent also passes on a stage that an
  // earlier run has completed, for this run has yet to catch up.
  void doStage(const std::string& stage);

 private:
  using Source = Mpls::LFib::Source;

  void handleInitialized() override;
  void handleLibProducer(Source source);
  void handleLfibProducer(Source source);
  void maybeSetupGrSrInputReadySm(const Ptr<Mpls::LibProducerGrState>& producer, Kiv::Machines& machines) const;
  void maybeStartSystemLfibReady();

  const Inputs in_;
  bool systemLfibReadyRequested_ = false;
  Ptr<MplsGrSm> grSm_;
  std::map<Source, Kiv::Machines> readySms_;
};

}  // namespace MplsAgent
