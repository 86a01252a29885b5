#pragma once
#include <deque>

#include "platform/kiv/Attributes.h"
#include "platform/zok/TaskScheduler.h"

namespace Zok {

// Keys that have changed and wait, each once, for a machine to look at them: a run calls review(key) for one after the
// other until its slice of the event loop is used up. A key that is added during its own review waits again.
template <class Key>
class ReviewQueue {
 public:
  ReviewQueue(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name,
              std::function<void(const Key&)> review, Seconds delay = 0)
      : review_(std::move(review)),
        delay_(delay),
        task_(owner, std::move(scheduler), std::move(name), [this] { run(); }) {}

  // The first waiting key starts the delay; later keys don't move it. A key added during a run gets no delay. False
  // when the key waits already: it keeps its place.
  bool add(const Key& key) {
    if (!waiting_.add({key})) return false;
    order_.push_back(key);
    if (!task_.taskScheduled()) task_.scheduleTaskDelay(running_ ? 0 : delay_);
    return true;
  }
  // Cuts the delay short for what waits.
  void runNow() {
    if (!order_.empty()) task_.scheduleTask();
  }
  // Sets a function to be called at the end of each run, even when keys are left for the next one.
  void endOfRunIs(std::function<void()> call) { endOfRun_ = std::move(call); }
  // Gives up all keys.
  void clear() {
    waiting_.clear();
    order_.clear();
    task_.stopTimerTask();
  }
  bool has(const Key& key) const { return waiting_.find(key); }
  // The key whose turn is next; null when none waits.
  const Key* next() const { return order_.empty() ? nullptr : &order_.front(); }
  uint32_t pending() const { return waiting_.size(); }
  // How many keys the present or the last run has taken out.
  uint32_t reviewed() const { return reviewed_; }

 private:
  void run() {
    running_ = true;
    reviewed_ = 0;
    while (!order_.empty() && task_.ownerReacts()) {
      const Key key = std::move(order_.front());
      order_.pop_front();
      waiting_.take(key);
      ++reviewed_;
      review_(key);
      if (task_.taskScheduler()->taskShouldYield()) break;
    }
    running_ = false;
    if (order_.empty())
      task_.stopTimerTask();
    else
      task_.scheduleTask();
    if (endOfRun_ && task_.ownerReacts()) endOfRun_();
  }

  Kiv::Set<Key> waiting_;
  std::deque<Key> order_;
  const std::function<void(const Key&)> review_;
  std::function<void()> endOfRun_;
  const Seconds delay_;
  bool running_ = false;
  uint32_t reviewed_ = 0;
  WorkTask task_;
};

}  // namespace Zok
