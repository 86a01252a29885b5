#pragma once
#include <map>
#include <string>

#include "platform/lumo/Ptr.h"

// Commands that an operator sends to an agent, and their answers.
namespace Agent {

class AgentCommandCallback : public Lumo::Object {
 public:
  AgentCommandCallback(std::string name, std::string commandType)
      : name_(std::move(name)), commandType_(std::move(commandType)) {}

  // Writes the answer to the file descriptor `fd`, which stays open only for the call.
  virtual void handleCommand(unsigned fd, const std::string& command) = 0;

  const std::string& name() const { return name_; }
  const std::string& commandType() const { return commandType_; }

 private:
  const std::string name_, commandType_;
};

// An agent's callbacks by name. They end with the agent, so they may hold a plain pointer to it.
class AgentCommandRequestDirSm {
 public:
  // Takes the place of a callback of the same name.
  void agentCommandCallbackIs(Lumo::Ptr<AgentCommandCallback> callback) {
    const std::string& name = callback->name();
    callbacks_[name] = std::move(callback);
  }
  const std::map<std::string, Lumo::Ptr<AgentCommandCallback>>& agentCommandCallback() const { return callbacks_; }

 private:
  std::map<std::string, Lumo::Ptr<AgentCommandCallback>> callbacks_;
};

}  // namespace Agent
