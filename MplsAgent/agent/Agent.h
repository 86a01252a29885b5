#pragma once
#include "MplsAgent/agent/MplsAgentRoot.h"
#include "platform/host/CAgent.h"

namespace MplsAgent {

// The MPLS agent as the host knows it.
//
// At a normal start all machines run when doMountsComplete() returns. After a switchover to this device they wait for
// the stage "RibInitialized", when the routes are back; two later stages tell others that the label routes are, too.
class Agent : public AgentBase::CAgent {
 public:
  explicit Agent(std::string name) : CAgent(std::move(name)) {}

  void doInit() override;
  void doMountsComplete() override;
  void doStage(const std::string& stageClass, const std::string& stage) override;

  // The state of the graceful restart, behind so many blanks.
  void dumpState(std::ostream& out, unsigned indentCount) const;

  // From doInit() on.
  const Ptr<const RootContext>& ctx() const { return ctx_; }
  // Null before the machines run.
  const Ptr<MplsAgentRoot>& mplsAgentRoot() const { return mplsAgentRoot_; }

  // The stages that an earlier life had completed.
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
