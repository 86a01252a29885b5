#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"

// How an agent starts, and how it wants to start next time.
namespace Agent {

KIV_ENUM(StartupMode, uint32_t, cold = 0, switchover = 3)
KIV_ENUM(StartupState, uint8_t, takingOver = 0, settled = 5)

// What an agent records for its next life, at "agent/startupStatus/<agent>".
class StartupStatus final : public Kiv::Entity {
 public:
  KIV_VALUE(StartupMode, nextStartupMode)
  // After a switchover, too, the agent starts without a graceful restart.
  KIV_VALUE(bool, gracefulRestartDisabled)
};

// What the host knows of an agent's start, kept from one life of the agent to the next.
class StartupRecord final : public Kiv::Entity {
 public:
  // The mode that the agent recorded in its last life.
  KIV_VALUE(StartupMode, startMode)
  // Settled: the start is a normal one whatever the mode. Otherwise a switchover is under way.
  KIV_VALUE(StartupState, state, StartupState::settled)
};

}  // namespace Agent
