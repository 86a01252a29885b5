/*
 * Brings the MPLS agent up and answers an operator's request for its state. doInit() makes the
 * context that the later steps read, and doMountsComplete() runs the platform's machines on it,
 * then either starts the agent's own machines at once or, after a switchover, leaves that to
 * doStage(). Both ways lead to startAllSms(), which makes the root object; until then later stages
 * are dropped and dumpState() prints a placeholder line.
 */
#include "MplsAgent/agent/Agent.h"

#include <cstdio>
#include <sstream>

#include "MplsAgent/agent/TraceFile.h"
#include "platform/fib/FecModeSm.h"
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/machines/PlatformMachines.h"
#include "platform/trace/Trace.h"

KIV_TYPE(MplsAgent::Agent)

namespace MplsAgent {
namespace {

TRACE_MODULE("Mpls");

// Answers the operator's command "send Mpls MplsCli DUMP_GR_STATE".
class MplsTechSupportExtCommandCallback final : public ::Agent::AgentCommandCallback {
 public:
  explicit MplsTechSupportExtCommandCallback(const Agent* agent)
      : AgentCommandCallback("MplsCli", "debug"), agent_(agent) {}

  void handleCommand(unsigned fd, const std::string& command) override {
    std::ostringstream answer;
    // The match is exact, so "dump_gr_state" counts as unknown.
    if (command != "DUMP_GR_STATE")
      answer << "Unknown command: " << command;
    else
      agent_->dumpState(answer, 0);
    // The answer can echo the operator's text, so it goes through "%s": a percent sign in it is
    // printed, not read as a format.
    dprintf(static_cast<int>(fd), "%s", answer.str().c_str());
  }

 private:
  const Agent* const agent_;
};

}  // namespace

void Agent::doInit() {
  openTraceFile(name());
  TRACE_HANDLER();
  ctx_ = Lumo::make<RootContext>(*this);
}

void Agent::doMountsComplete() {
  TRACE_HANDLER();
  const auto fecModeStatus = Lumo::make<Memtab::Fib::FecModeStatus>("fms");
  platformSms_.run<Ira::FecModeSm>(ctx_->l3Config, fecModeStatus);
  platformSms_.run<Ira::FecModeRestartSm>(fecModeStatus);
  ctx_->status->lfibOutputIs(
      Lumo::make<LfibOutput>("lfibOuptut", LfibOutput::Lfibs{ctx_->decapLfib, ctx_->transitLfib, ctx_->pseudowireLfib,
                                                             ctx_->evpnEthernetSegmentFilterLfib}));
  for (const auto& input : {ctx_->bgpL2EvpnLfib, ctx_->bgpL3VpnLfib, ctx_->bgpLuLfib})
    platformSms_.run<Mpls::LfibStatusConsumerSm>(input);
  for (const auto& output : {ctx_->decapLfib, ctx_->transitLfib, ctx_->evpnEthernetSegmentFilterLfib})
    platformSms_.run<Mpls::LfibStatusProducerSm>(output);

  // Both tests are needed: once the startup record is settled, its mode no longer counts and the
  // agent starts in the normal way.
  const bool switchover = startupRecord()->state() != ::Agent::StartupState::settled &&
                          startupRecord()->startMode() == ::Agent::StartupMode::switchover;
  // With graceful restart disabled the start still goes through the stages; this flag is just
  // handed on to the root.
  ssoGracefulRestart_ = switchover && !ctx_->startupStatus->gracefulRestartDisabled();
  TRACE_DECISION("Agent startup;  SSO graceful restart {}", ssoGracefulRestart_);
  if (switchover) {
    ssoStagesHelper_ = Lumo::make<AgentBase::StagesHelper>(kSwitchover, ctx_->stageAgentStatus, this);
    for (const char* stage : {kRibInitialized, kTunnelTablesReady, kSystemLfibReady})
      ssoStagesHelper_->waitForStage(stage);
  } else {
    startAllSms();
  }
  commandRequestDir().agentCommandCallbackIs(Lumo::make<MplsTechSupportExtCommandCallback>(this));
}

void Agent::doStage(const std::string& stageClass, const std::string& stage) {
  TRACE_HANDLER("stageClass: {}, stage: {}", stageClass, stage);
  const bool first = stage == kRibInitialized;
  // Needs a stage of this class, the helper made after a switchover and, past the first stage, the
  // root: "SystemLfibReady" before "RibInitialized" is dropped here.
  if (stageClass != kSwitchover || !ssoStagesHelper_ || !(first || mplsAgentRoot_)) {
    TRACE_DECISION("Not in switchover stage progression!");
    return;
  }
  const bool complete = ssoStagesHelper_->stageComplete(stage);
  // Runs even if the stage is complete, since a restarted agent has no machines yet and the later
  // stages need the root.
  if (first) startAllSms();
  if (complete) {  // by an earlier run of the agent
    TRACE_DECISION("Stage {} already completed. ( Ignored ) ", stage);
    ignoredStageIs(stage);
  } else if (first) {
    TRACE_DECISION("Stage 'RibInitialized' completed.");
    ssoStagesHelper_->doStageComplete(stage);
  }
  if (!first) mplsAgentRoot_->doStage(stage);  // even if complete: this run has yet to make its tunnels and routes
}

void Agent::dumpState(std::ostream& out, unsigned indentCount) const {
  if (mplsAgentRoot_)
    mplsAgentRoot_->dumpState(out, indentCount);
  else
    out << std::string(indentCount, ' ') << "MplsAgentRoot is not initialized\n";
}

// Also records for the host that the agent's next start is to go through the stages if it follows a switchover.
void Agent::startAllSms() {
  TRACE_HANDLER();
  ctx_->startupStatus->nextStartupModeIs(::Agent::StartupMode::switchover);
  // A second call must not replace the running root.
  if (!mplsAgentRoot_) mplsAgentRoot_ = Kiv::machine<MplsAgentRoot>(ctx_, ssoGracefulRestart_, ssoStagesHelper_);
}

}  // namespace MplsAgent
