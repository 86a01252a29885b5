#include "MplsAgent/agent/TraceFile.h"

#include <cstdlib>

#include "platform/trace/Ringlog.h"

namespace MplsAgent {

void openTraceFile(const std::string& agent) {
  const auto open = [](const std::string& name, const Ringlog::Sizes* sizes) {
    Ringlog::initialize(name, sizes, nullptr, 0, 24, 0, true, 512);
  };
  // KiB for each trace level. Handlers trace at 8 and decisions at 9, so these have the most.
  constexpr Ringlog::Sizes kSizes = {8, 100, 8, 8, 200, 8, 8, 8, 2800, 1000};
  if (std::getenv("RINGLOG_DISABLE")) return;
  const char* name = std::getenv("RLFILE");
  if (name && *name)
    open(name, nullptr);
  else
    open(agent + (std::getenv("RINGLOGDIR") ? "" : "-%d") + ".rl", &kSizes);
}

}  // namespace MplsAgent

void Mpls_ringlogInitialize() noexcept { MplsAgent::openTraceFile("MplsAgent"); }
