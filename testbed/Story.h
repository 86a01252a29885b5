#pragma once
#include <functional>
#include <vector>

#include "testbed/Published.h"

namespace Testbed {

// A router whose life is told on the standard output: what happens to it, and what the agent does about it.
//
//   story.config->mplsRoutingIs(true);
//   story.step("The operator switches MPLS on.");
//
// After each step come the commands that the driver got, in their order; then what is no longer published, and what is
// new, each sorted as text. It shows label routes, tunnels, requests and stages, and whatever else it is asked to.
class Story : public Router {
 public:
  // Prints the title. The agent has yet to be started.
  explicit Story(const std::string& title);

  void alsoShow(std::function<Lines(const Router&)> lines) { shows_.push_back(std::move(lines)); }
  // Lets the time pass, and everything run that is due by then.
  void step(const std::string& event, Kiv::Seconds time = 0);

 private:
  std::vector<std::function<Lines(const Router&)>> shows_{labelRoutes, tunnels, requests, stages};
  Lines shown_;
};

}  // namespace Testbed
