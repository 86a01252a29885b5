#pragma once
#include <vector>

#include "platform/kiv/StateMachine.h"

namespace Kiv {

// Machines that are set up one after the other, live side by side, and end together, in the same order.
class Machines {
 public:
  Machines() = default;
  Machines(const Machines&) = delete;
  Machines& operator=(const Machines&) = delete;
  ~Machines() { end(); }

  // Builds a machine on its inputs and starts it.
  template <class T, class... Inputs>
  Ptr<T> run(Inputs&&... inputs) {
    Ptr<T> started = machine<T>(std::forward<Inputs>(inputs)...);
    machines_.push_back(started);
    return started;
  }
  // Ends the machines now, though the object that contains them may still be referenced.
  void end() {
    for (auto& machine : machines_) machine = nullptr;
    machines_.clear();
  }

 private:
  std::vector<Ptr<StateMachine>> machines_;
};

}  // namespace Kiv
