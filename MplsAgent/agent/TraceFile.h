#pragma once
#include <string>

namespace MplsAgent {

// Opens the ring file to which the agent traces. Environment variables have a say: RINGLOG_DISABLE, with any value,
// that there be none; RLFILE its name; and where there is a RINGLOGDIR, the name doesn't tell the process.
void openTraceFile(const std::string& agent);

}  // namespace MplsAgent

// For a program that uses the library without an agent.
extern "C" void Mpls_ringlogInitialize() noexcept;
