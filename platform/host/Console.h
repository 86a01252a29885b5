#pragma once
#include <optional>
#include <string>

#include "platform/host/Host.h"

namespace AgentBase {

// The lines by which a person or a script drives a host.
inline constexpr char kLines[] = R"(
  load LIBRARY
  start AGENT [TYPE]             the type may be left out for an agent that ran before
  stop AGENT                     a clean end
  restart AGENT                  a clean end and a new start
  crash AGENT
  switchover                     all agents crash and start again, as on another host that has the same state
  send AGENT CALLBACK [COMMAND]  the rest of the line, as it stands, is a command for the agent
)";

// Returns the answer to a "send" line; any other line that succeeds gives an empty text. A line that fails leaves an
// error line and gives nullopt.
std::optional<std::string> execute(Host& host, const std::string& line);

}  // namespace AgentBase
