#pragma once
#include <string>

namespace MplsAgent {

// Opens the ring file to which the agent traces. Its name is AGENT-PID.rl, or AGENT.rl when RINGLOGDIR names a folder
// for it; RLFILE gives it another name. If RINGLOG_DISABLE is set, to any value, there is no file.
void openTraceFile(const std::string& agent);

}  // namespace MplsAgent

// Opens the trace file for a program that uses this library without an Agent.
extern "C" void Mpls_ringlogInitialize() noexcept;
