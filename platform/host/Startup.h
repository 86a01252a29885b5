#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"

// How an agent starts, and how it wants to start next time.
namespace Agent {

KIV_ENUM(StartupMode, uint32_t, cold = 0, switchover = 3)
KIV_ENUM(StartupState, uint8_t, takingOver = 0, settled = 5)

// What an agent records for its next start, at "cell/0/agent/startupStatus/AGENT".
class StartupStatus final : public Kiv::Entity {
 public:
  KIV_VALUE(StartupMode, nextStartupMode)
  // The agent starts without a graceful restart even after a switchover.
  KIV_VALUE(bool, gracefulRestartDisabled)
};

// What the host tells an agent of its start. The host keeps it while the agent is down.
class StartupRecord final : public Kiv::Entity {
 public:
  // The StartupStatus::nextStartupMode that the agent recorded before.
  KIV_VALUE(StartupMode, startMode)
  // Settled: the start is a normal one whatever the mode. Otherwise a switchover is under way.
  KIV_VALUE(StartupState, state, StartupState::settled)
};

}  // namespace Agent
