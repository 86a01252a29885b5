#pragma once
#include <map>
#include <optional>
#include <string>

#include "platform/host/CAgent.h"

// The host runs agents: plug-ins that know nothing of each other and meet in two stores of shared state.
//
// It loads libraries, which register their agents and the types of what these publish, and starts agents by type name.
// An agent mounts the paths that it reads and writes; who comes first creates the entity, so agents start in any order.
// From then on the event loop does everything. A due task changes an entity, the machines of all agents that watch it
// react within that change, and what they write wakes others, until nothing is left to do. Then time goes on.
//
// An agent may end at any time, cleanly or in a crash, and start again: what it has published stays meanwhile, and it
// finds that and its inputs where they were. Libraries are never unloaded.
//
// The program `agenthost` drives a host by the real clock and by commands. Tests and examples drive one by hand:
//
//   AgentBase::Host host;
//   host.load("libMplsAgent.so");
//   host.start("Mpls", "MplsAgent::Agent");
//   host.scheduler()->runFor(60);  // moves the clock by 60 s without waiting
namespace AgentBase {

// A call that can't be carried out reports an error that names the library, the type or the agent, and changes nothing.
// Agents that still run when the host ends, end cleanly, in the order of their names.
//
// stop(), crash() and switchover() must not be called inside a notice: the agent's machines may be at work then, and
// their end would crash the process.
class Host {
 public:
  Host();
  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;
  ~Host();

  bool load(const std::string& library);

  // The type may be left out for an agent that ran before.
  bool start(const std::string& agent, const std::string& typeName = "");
  bool stop(const std::string& agent);
  // Ends the agent as if its process had died: nothing that it has published is withdrawn.
  bool crash(const std::string& agent);
  // All running agents crash, and start again as after a switchover to another host that has the same state.
  void switchover();

  // Sends a command to one of the agent's callbacks and returns the answer.
  std::optional<std::string> command(const std::string& agent, const std::string& callback, const std::string& command);

  const Ptr<Zok::TaskScheduler>& scheduler() const { return scheduler_; }
  // Stands in for the forwarding driver, and has the commands that agents gave it.
  const Ptr<Zok::IoctlDrvFab>& driver() const { return driver_; }
  const Ptr<Kiv::EntityManager>& corestore() const { return corestore_; }
  const Ptr<Kiv::EntityManager>& sharedMemory() const { return sharedMemory_; }

 private:
  struct Place {
    std::string typeName;
    Ptr<Agent::StartupRecord> startupRecord = Lumo::make<Agent::StartupRecord>();
    Ptr<CAgent> agent;  // null while the agent doesn't run
  };
  // The entry of a running agent. Reports an error and returns null when the agent does not run.
  Place* running(const std::string& agent);

  const Ptr<Zok::TaskScheduler> scheduler_ = Lumo::make<Zok::TaskScheduler>();
  const Ptr<Zok::IoctlDrvFab> driver_ = Lumo::make<Zok::IoctlDrvFab>();
  const Ptr<Kiv::EntityManager> corestore_, sharedMemory_;
  std::map<std::string, Place> agents_;
};

}  // namespace AgentBase
