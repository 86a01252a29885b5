#pragma once
#include "platform/kiv/StateMachine.h"
#include "platform/routing/L3Config.h"

namespace Memtab::Fib {

// The FEC mode says in which tables the FIB publishes its adjacencies. An agent mounts those of the mode that it finds
// at its start, and stays with them.
class FecModeStatus final : public Kiv::Entity {
 public:
  explicit FecModeStatus(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_VALUE(L3::FecMode, fecMode)
};

}  // namespace Memtab::Fib

namespace Ira {
using Lumo::Ptr;

// Copies the FEC mode from the configuration to the FecModeStatus, at its start and whenever it changes.
class FecModeSm final : public Kiv::StateMachine {
 public:
  // Without a configuration the status keeps its default.
  FecModeSm(Ptr<const L3::Config> l3Config, Ptr<Memtab::Fib::FecModeStatus> fecModeStatus);

 private:
  void handleInitialized() override;

  const Ptr<const L3::Config> l3Config_;
  const Ptr<Memtab::Fib::FecModeStatus> fecModeStatus_;
};

// Logs for the operator that the agent needs a restart, when the mode is no longer that of the agent's start.
class FecModeRestartSm final : public Kiv::StateMachine {
 public:
  explicit FecModeRestartSm(Ptr<const Memtab::Fib::FecModeStatus> fecModeStatus);

 private:
  void handleInitialized() override {}
  void handleFecMode();

  const Ptr<const Memtab::Fib::FecModeStatus> fecModeStatus_;
  const L3::FecMode started_;
};

}  // namespace Ira
