#include "platform/zok/TaskScheduler.h"

#include <chrono>

namespace Zok {
namespace {
Seconds realTime() {
  return std::chrono::duration<Seconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
}  // namespace

bool TaskScheduler::runNext() {
  const bool due = nextDue() <= now_;
  collected_ = Kiv::Remains::any() && !(due && collected_);
  if (!due && !collected_) return false;
  beginSlice();
  if (collected_) {
    do Kiv::Remains::destroySome();
    while (Kiv::Remains::any() && !taskShouldYield());
    return true;
  }
  TimerTask& task = *waiting_.begin()->task;
  task.stopTimerTask();
  if (!task.ownerReacts()) return true;
  const Ptr<Kiv::StateMachine> owner(task.owner_);
  task.run_();
  return true;
}

void TaskScheduler::beginSlice() {
  keysLeft_ = sliceKeys_;
  if (sliceTime_ > 0) sliceEnd_ = realTime() + sliceTime_;
}

void TaskScheduler::runFor(Seconds time) {
  const Seconds end = now_ + time;
  for (runUntilIdle(); nextDue() <= end; runUntilIdle()) currentTimeIs(nextDue());
  currentTimeIs(end);
}

bool TaskScheduler::taskShouldYield() {
  if (sliceTime_ > 0) return realTime() >= sliceEnd_;
  return keysLeft_ == 0 || --keysLeft_ == 0;
}

void TimerTask::expirationTimeIs(Seconds due) {
  if (due_ != Kiv::kNever) scheduler_->waiting_.erase({due_, order_, this});
  due_ = due;
  if (due_ == Kiv::kNever) return;
  order_ = ++scheduler_->orders_;
  scheduler_->waiting_.insert({due_, order_, this});
}

}  // namespace Zok
