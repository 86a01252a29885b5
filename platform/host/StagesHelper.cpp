#include "platform/host/StagesHelper.h"

namespace AgentBase {

StagesHelper::StagesHelper(std::string stageClass, Ptr<Stage::AgentStatus> agentStatus, CAgent* agent)
    : stageClass_(std::move(stageClass)),
      agentStatus_(agentStatus ? std::move(agentStatus) : Lumo::make<Stage::AgentStatus>(agent->name())),
      agent_(agent),
      task_(nullptr, agent->scheduler(), stageClass_, [this] { proceed(); }) {}

void StagesHelper::waitForStage(const std::string& stage) {
  waiting_.push_back(stage);
  task_.scheduleTask();
}

void StagesHelper::doStageComplete(const std::string& stage) {
  agentStatus_->completeIs({agentStatus_->name(), stage}, true);
  task_.scheduleTask();
}

bool StagesHelper::stageComplete(const std::string& stage) const {
  return agentStatus_->complete({agentStatus_->name(), stage});
}

void StagesHelper::proceed() {
  if (!current_.empty() && !stageComplete(current_)) return;
  if (waiting_.empty()) return agent_->startupRecord()->stateIs(Agent::StartupState::settled);
  current_ = std::move(waiting_.front());
  waiting_.pop_front();
  task_.scheduleTask();  // goes on if the stage was completed before a restart
  agent_->doStage(stageClass_, current_);
}

}  // namespace AgentBase
