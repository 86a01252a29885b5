#pragma once
#include "platform/host/AgentCommand.h"
#include "platform/host/Startup.h"
#include "platform/kiv/EntityManager.h"
#include "platform/zok/IoctlDrv.h"
#include "platform/zok/TaskScheduler.h"

namespace AgentBase {
using Kiv::Ptr;

// The base of all agents. The host creates an agent by its type name (KIV_TYPE), with the agent's name, and calls
// doInit() and doMountsComplete(). The agent's StagesHelper, if it has one, calls doStage() from the event loop.
//
// At a clean end the host lets the agent go, and its machines with it. A crash does the same, but no machine runs its
// handleDelete(). So what an agent withdraws at its end, it withdraws in a handleDelete() and not in a destructor.
class CAgent : public Kiv::Entity {
 public:
  explicit CAgent(std::string name) : name_(std::move(name)) {}

  // Mounts what the agent needs. A refused mount leaves an error line, and the start goes on.
  virtual void doInit() {}
  // All mounts are done. The refused ones gave null, or an empty entity where the agent uses Mounts.
  virtual void doMountsComplete() {}
  // It is the agent's turn for this stage. StagesHelper::doStageComplete() tells that the agent is through with it.
  virtual void doStage(const std::string& /*stageClass*/, const std::string& /*stage*/) {}

  KIV_KEY(std::string, name)

 public:
  // These are set from doInit() on:
  // The state database: configuration and status by path.
  const Ptr<Kiv::EntityManager>& corestore() const { return corestore_; }
  // The tables in shared memory. Its paths are a name space of their own.
  const Ptr<Kiv::EntityManager>& sharedMemory() const { return sharedMemory_; }
  const Ptr<Zok::TaskScheduler>& scheduler() const { return scheduler_; }
  const Ptr<Zok::IoctlDrvInterface>& driver() const { return driver_; }
  const Ptr<Agent::StartupRecord>& startupRecord() const { return startupRecord_; }
  Agent::AgentCommandRequestDirSm& commandRequestDir() { return commandRequestDir_; }

 private:
  friend class Host;
  Ptr<Kiv::EntityManager> corestore_, sharedMemory_;
  Ptr<Zok::TaskScheduler> scheduler_;
  Ptr<Zok::IoctlDrvInterface> driver_;
  Ptr<Agent::StartupRecord> startupRecord_;
  Agent::AgentCommandRequestDirSm commandRequestDir_;
};

}  // namespace AgentBase
