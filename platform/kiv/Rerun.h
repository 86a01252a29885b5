#pragma once
#include <utility>

namespace Kiv {

// For a reaction that takes several steps and may wake itself by one of them, such as a machine that builds others: it
// then runs again from its beginning when it is through, never inside itself.
class Rerun {
 public:
  template <class Reaction>
  void operator()(Reaction reaction) {
    again_ = true;
    if (running_) return;
    running_ = true;
    while (std::exchange(again_, false)) reaction();
    running_ = false;
  }

 private:
  bool running_ = false, again_ = false;
};

}  // namespace Kiv
