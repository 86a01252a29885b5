#pragma once
#include <deque>

#include "platform/kiv/Attributes.h"
#include "platform/zok/TaskScheduler.h"

namespace Zok {

// Keys that wait for review by a machine, each once. A run takes a key out, reviews it and asks whether to go on; a key
// that is added meanwhile, the one under review included, waits again.
template <class Key>
class ReviewQueue {
 public:
  ReviewQueue(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name,
              std::function<void(const Key&)> review, Seconds delay = 0)
      : review_(std::move(review)),
        delay_(delay),
        task_(owner, std::move(scheduler), std::move(name), [this] { run(); }) {}

  // The first key starts the delay; later ones don't move it.
  void add(const Key& key) {
    if (waiting_.find(key)) return;
    waiting_.insert({key});
    order_.push_back(key);
    if (!task_.taskScheduled()) task_.scheduleTaskDelay(running_ ? 0 : delay_);
  }
  uint32_t pending() const { return waiting_.size(); }

 private:
  void run() {
    running_ = true;
    while (!order_.empty() && task_.ownerReacts()) {
      const Key key = std::move(order_.front());
      order_.pop_front();
      waiting_.take(key);
      review_(key);
      if (task_.taskScheduler()->taskShouldYield()) break;
    }
    running_ = false;
    if (order_.empty())
      task_.stopTimerTask();
    else
      task_.scheduleTask();
  }

  Kiv::Collection<Kiv::SetMember<Key>> waiting_;
  std::deque<Key> order_;
  const std::function<void(const Key&)> review_;
  const Seconds delay_;
  bool running_ = false;
  TimerTask task_;
};

}  // namespace Zok
