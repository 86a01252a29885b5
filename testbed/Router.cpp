/*
 * Loads the agent's library when the router is made, but starts the agent separately, so players
 * can publish before it runs.
 */
#include "testbed/Router.h"

#include <cstdlib>

#include "platform/lumo/Assert.h"

namespace Testbed {

std::filesystem::path Router::folder() { return std::filesystem::canonical("/proc/self/exe").parent_path(); }

Router::Router(TraceFile traceFile, std::string agentType) : agentType_(std::move(agentType)) {
  if (traceFile == TraceFile::off) setenv("RINGLOG_DISABLE", "1", 1);
  // The final 0 keeps a value already set, unlike the 1 above.
  setenv("RINGLOGDIR", folder().c_str(), 0);
  const bool loaded = host.load(folder() / "libMplsAgent.so");
  LUMO_ASSERT(loaded);
}

void Router::start() {
  const bool started = host.start(kAgent, agentType_);
  LUMO_ASSERT(started);
}

}  // namespace Testbed
