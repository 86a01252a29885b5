#pragma once
#include <deque>

#include "platform/host/CAgent.h"
#include "platform/kiv/value/Fields.h"

// After a switchover agents start in stages, so that each builds on what others have restored.
namespace Stage {

struct AgentStatusKey {
  std::string agentStatusName;
  std::string stage;
  std::string instance = "default";
  KIV_FIELDS(Stage::AgentStatusKey, agentStatusName, stage, instance)
};

// The stages that an agent has completed, at "cell/0/stageAgentStatus/switchover/AGENT". The entity outlives the agent,
// which doesn't wait for these stages again when it restarts.
class AgentStatus final : public Kiv::Entity {
 public:
  explicit AgentStatus(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_MAP(Stage::AgentStatusKey, bool, complete)
};

}  // namespace Stage

namespace AgentBase {

// Takes an agent through the stages of one class, in the order of its calls of waitForStage(). The event loop calls the
// agent's doStage() for a stage when the one before is complete, also for a stage that was completed before the agent
// restarted. After the last one the switchover is over for this agent, and its next start is a normal one.
class StagesHelper final : public Lumo::Object {
 public:
  // The agent must outlive this object. Without an agentStatus, no stage counts as complete after a restart of the
  // agent.
  StagesHelper(std::string stageClass, Ptr<Stage::AgentStatus> agentStatus, CAgent* agent);

  void waitForStage(const std::string& stage);
  // Publishes nothing when the stage is complete already, as it may be after a restart of the agent.
  void doStageComplete(const std::string& stage);
  bool stageComplete(const std::string& stage) const;

 private:
  void proceed();

  const std::string stageClass_;
  const Ptr<Stage::AgentStatus> agentStatus_;
  CAgent* const agent_;
  std::deque<std::string> waiting_;
  std::string current_;  // the stage of the last doStage(); empty before the first
  Zok::TimerTask task_;
};

}  // namespace AgentBase
