#pragma once
#include <utility>

namespace Kiv {

// Runs a handler whose own steps may cause the notice that calls it, such as one that builds other machines. When it is
// called during its run, it runs again from its beginning afterwards, never inside itself.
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
