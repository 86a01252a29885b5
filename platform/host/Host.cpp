#include "platform/host/Host.h"

#include <dlfcn.h>
#include <malloc.h>

#include <cstdio>
#include <memory>
#include <vector>

#include "platform/host/StagesHelper.h"
#include "platform/kiv/Cell.h"
#include "platform/lumo/Report.h"

namespace AgentBase {

Host::Host()
    : corestore_(Lumo::make<Kiv::EntityManager>("Corestore", "host")),
      sharedMemory_(Lumo::make<Kiv::EntityManager>("Memtab", "host")) {
  // Makes free() join each small block to its free neighbours at once. By default, after a million are freed, one
  // malloc() joins them all, which keeps the event loop busy for 50 to 150 ms.
  mallopt(M_MXFAST, 0);
}

Host::~Host() {
  for (auto& [name, place] : agents_) place.agent = nullptr;
}

bool Host::load(const std::string& library) {
  if (!library.empty() && dlopen(library.c_str(), RTLD_NOW)) return true;
  Lumo::report(library.empty() ? "can't load a library without a name"
                               : "can't load library " + library + ": " + dlerror());
  return false;
}

bool Host::start(const std::string& agent, const std::string& typeName) {
  const auto refuse = [&](const std::string& reason) {
    Lumo::report("can't start agent " + agent + ": " + reason);
    return false;
  };
  const auto known = agents_.find(agent);
  if (known != agents_.end() && known->second.agent) return refuse("it runs already");
  const std::string type = typeName.empty() && known != agents_.end() ? known->second.typeName : typeName;
  const Ptr<Kiv::Entity> entity = Kiv::createEntity(type, agent);
  if (!entity) return refuse(type.empty() ? "it needs a type" : "no loaded library has the type " + type);
  const Ptr<CAgent> created = Lumo::cast<CAgent>(entity);
  if (!created) return refuse(type + " is no agent");

  Place& place = agents_[agent];
  place.typeName = type;
  place.agent = created;
  created->corestore_ = corestore_->forAgent(agent);
  created->sharedMemory_ = sharedMemory_->forAgent(agent);
  created->scheduler_ = scheduler_;
  created->driver_ = driver_;
  created->startupRecord_ = place.startupRecord;
  const auto status = corestore_->entity<Agent::StartupStatus>(Cell::path("agent/startupStatus/" + agent, 0));
  const auto mode = status ? status->nextStartupMode() : Agent::StartupMode::cold;
  place.startupRecord->startModeIs(mode);
  if (mode != Agent::StartupMode::switchover) place.startupRecord->stateIs(Agent::StartupState::settled);

  created->doInit();
  created->doMountsComplete();
  return true;
}

Host::Place* Host::running(const std::string& agent) {
  const auto place = agents_.find(agent);
  if (place != agents_.end() && place->second.agent) return &place->second;
  Lumo::report("agent " + agent + " does not run");
  return nullptr;
}

bool Host::stop(const std::string& agent) {
  Place* place = running(agent);
  if (place) place->agent = nullptr;
  return place;
}

bool Host::crash(const std::string& agent) {
  Place* place = running(agent);
  if (place) Kiv::abandon(std::move(place->agent));
  return place;
}

void Host::switchover() {
  std::vector<std::string> running;
  for (const auto& [agent, place] : agents_)
    if (place.agent) running.push_back(agent);
  for (const auto& agent : running) crash(agent);
  for (const auto& agent : running) {
    const auto stages = corestore_->entity<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/" + agent, 0));
    if (stages) stages->completeDelAll();
    agents_[agent].startupRecord->stateIs(Agent::StartupState::takingOver);
    start(agent);
  }
}

std::optional<std::string> Host::command(const std::string& agent, const std::string& callback,
                                         const std::string& command) {
  const Place* place = running(agent);
  if (!place) return std::nullopt;
  const auto& callbacks = place->agent->commandRequestDir().agentCommandCallback();
  const auto found = callbacks.find(callback);
  if (found == callbacks.end()) {
    std::string others;
    for (const auto& [name, other] : callbacks) others += " " + name + " (" + other->commandType() + ")";
    Lumo::report("agent " + agent + " has no command callback " + callback + ", only:" + others);
    return std::nullopt;
  }
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
  if (!file) {
    Lumo::report("no temporary file for the answer of agent " + agent);
    return std::nullopt;
  }
  found->second->handleCommand(fileno(file.get()), command);
  std::rewind(file.get());
  std::string answer;
  for (int c; (c = std::getc(file.get())) != EOF;) answer += static_cast<char>(c);
  return answer;
}

}  // namespace AgentBase
