#pragma once
#include "MplsAgent/agent/MplsAgentRoot.h"
#include "platform/host/CAgent.h"

namespace MplsAgent {

// The MPLS agent as the host knows it.
//
// At a normal start all machines run when doMountsComplete() returns. After a switchover they start with the stage
// "RibInitialized". By completing the next two, "TunnelTablesReady" and "SystemLfibReady", the agent tells other agents
// that its tunnels and its label routes are back.
class Agent : public AgentBase::CAgent {
 public:
  explicit Agent(std::string name) : CAgent(std::move(name)) {}

  void doInit() override;
  void doMountsComplete() override;
  void doStage(const std::string& stageClass, const std::string& stage) override;

  // Prints the state of the graceful restart, indented by so many blanks.
  void dumpState(std::ostream& out, unsigned indentCount) const;

  // Null before doInit().
  const Ptr<const RootContext>& ctx() const { return ctx_; }
  // Null before the machines run.
  const Ptr<MplsAgentRoot>& mplsAgentRoot() const { return mplsAgentRoot_; }

  // The stages that an earlier run of the agent had already completed when this run reached them.
  KIV_SET(std::string, ignoredStage)

 private:
  void startAllSms();

  Ptr<const RootContext> ctx_;
  Kiv::Machines platformSms_;
  bool ssoGracefulRestart_ = false;
  Ptr<AgentBase::StagesHelper> ssoStagesHelper_;  // null at a normal start
  Ptr<MplsAgentRoot> mplsAgentRoot_;
};

}  // namespace MplsAgent
