#pragma once
#include <optional>
#include <tuple>

#include "platform/kiv/StateMachine.h"

namespace Kiv {

// Holds a machine that its owner builds again when the inputs change.
//
// Replace::buildFirst: the new machine is built while the old one, muted, still exists, and takes over what the old
// one has written to the outputs. The old one's handleDelete() sees replaced(), and withdraws nothing.
// Replace::dropFirst: the old machine ends first. For a machine that empties its outputs in handleDelete().
template <class T, Replace order, class... Inputs>
class Slot {
 public:
  // The machine for these inputs: the present one if it was built on equal ones, otherwise a new one.
  const Ptr<T>& ensure(Inputs... inputs) {
    std::tuple<Inputs...> now(inputs...);
    if (machine_ && inputs_ == now) return machine_;
    if constexpr (order == Replace::dropFirst) drop();
    if (machine_) machine_->hasNotificationActiveIs(false);
    Ptr<T> next = machine<T>(inputs...);
    inputs_ = std::move(now);
    if (machine_) static_cast<StateMachine&>(*machine_).replaced_ = true;
    std::swap(machine_, next);
    return machine_;
  }
  // Hands the machine out, muted; it ends with the last reference.
  Ptr<T> drop() {
    Ptr<T> machine = std::exchange(machine_, nullptr);
    inputs_.reset();
    if (machine) machine->hasNotificationActiveIs(false);
    return machine;
  }
  const Ptr<T>& get() const { return machine_; }
  T* operator->() const { return machine_.get(); }
  explicit operator bool() const { return static_cast<bool>(machine_); }

 private:
  Ptr<T> machine_;
  std::optional<std::tuple<Inputs...>> inputs_;
};

}  // namespace Kiv
