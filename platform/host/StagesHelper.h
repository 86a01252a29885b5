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

// The stages that an agent has completed. It outlives the agent: one that starts again goes on where it was.
class AgentStatus final : public Kiv::Entity {
 public:
  explicit AgentStatus(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_MAP(Stage::AgentStatusKey, bool, complete)
};

}  // namespace Stage

namespace AgentBase {

// Takes an agent through the stages of one class, in the order in which it waits for them: the event loop calls the
// agent's doStage() for one when the one before is complete. A stage that was completed in an earlier life is called
// all the same. After the last one the switchover is over for this agent, and its next start is a normal one.
class StagesHelper final : public Lumo::Object {
 public:
  // The agent holds this object. Without a status, its next life begins with the first stage.
  StagesHelper(std::string stageClass, Ptr<Stage::AgentStatus> agentStatus, CAgent* agent);

  void waitForStage(const std::string& stage);
  // A stage that is complete already, be it from an earlier life, is not recorded again.
  void doStageComplete(const std::string& stage);
  bool stageComplete(const std::string& stage) const;

 private:
  void proceed();

  const std::string stageClass_;
  const Ptr<Stage::AgentStatus> agentStatus_;
  CAgent* const agent_;
  std::deque<std::string> waiting_;
  std::string current_;  // empty before the first
  Zok::TimerTask task_;
};

}  // namespace AgentBase
