/*
 * Runs waiting tasks one at a time, in slices, on a loop that several schedulers can share.
 * Between tasks it destroys what Kiv::Remains has collected. Scheduling or stopping a task goes
 * through expirationTimeIs(), which keeps the waiting set and the task's backlog in step.
 */
#include "platform/zok/TaskScheduler.h"

#include <chrono>

#include "platform/zok/Backlog.h"

namespace Zok {
namespace {

Seconds realTime() {
  return std::chrono::duration<Seconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

TaskScheduler::TaskScheduler() : loop_(Lumo::make<Loop>()) {}

TaskScheduler::TaskScheduler(const TaskScheduler& sameLoop, Ptr<Backlog> backlog)
    : loop_(sameLoop.loop_), backlog_(std::move(backlog)) {}

TaskScheduler::~TaskScheduler() = default;

bool TaskScheduler::runNext() {
  const bool due = nextDue() <= currentTime();
  // Destruction and due tasks take turns: after a slice of destruction a due task goes first, so
  // neither can starve the other.
  loop_->collected = Kiv::Remains::any() && !(due && loop_->collected);
  if (!due && !loop_->collected) return false;
  beginSlice();
  if (loop_->collected) {
    do Kiv::Remains::destroySome();
    while (Kiv::Remains::any() && !taskShouldYield());
    return true;
  }
  TimerTask& task = *loop_->waiting.begin()->task;
  const Ptr<Backlog> backlog(task.backlog_);
  // stopTimerTask() lowers the backlog. This extra count keeps it above zero until the task has
  // run and perhaps scheduled more work.
  if (backlog) backlog->raise();
  task.stopTimerTask();
  if (task.ownerReacts()) {
    // Keeps the owner alive during the run. The task itself may be gone afterwards, so what
    // follows uses only the local `backlog`.
    const Ptr<Kiv::StateMachine> owner(task.owner_);
    task.run_();
  }
  if (backlog) backlog->lower();
  return true;
}

void TaskScheduler::beginSlice() {
  loop_->keysLeft = loop_->sliceKeys;
  if (loop_->sliceTime > 0) loop_->sliceEnd = realTime() + loop_->sliceTime;
}

void TaskScheduler::runFor(Seconds time) {
  const Seconds end = currentTime() + time;
  // Time moves from one due moment to the next, so that tasks scheduled on the way also run if
  // they fall due by `end`.
  for (runUntilIdle(); nextDue() <= end; runUntilIdle()) currentTimeIs(nextDue());
  currentTimeIs(end);
}

bool TaskScheduler::taskShouldYield() {
  if (loop_->sliceTime > 0) return realTime() >= loop_->sliceEnd;
  // Without a slice time each call uses up one key: with 3 left, the third call returns true, and
  // so do later ones in that slice.
  return loop_->keysLeft == 0 || --loop_->keysLeft == 0;
}

TimerTask::TimerTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name,
                     std::function<void()> run, bool isWork)
    : owner_(owner),
      scheduler_(std::move(scheduler)),
      name_(std::move(name)),
      run_(std::move(run)),
      backlog_(isWork ? scheduler_->backlog_.get() : nullptr) {}

void TimerTask::expirationTimeIs(Seconds due) {
  TaskScheduler::Loop& loop = *scheduler_->loop_;
  const bool was = taskScheduled();
  // The set finds the entry by its old time and order, so it must go before either changes.
  if (was) loop.waiting.erase({due_, order_, this});
  due_ = due;
  if (taskScheduled()) {
    // A fresh number puts the task behind those already waiting for the same time.
    order_ = ++loop.orders;
    loop.waiting.insert({due_, order_, this});
  }
  // Moving the time of a task that waits already leaves the count alone; only starting or ceasing
  // to wait changes it.
  if (backlog_ && was != taskScheduled()) was ? backlog_->lower() : backlog_->raise();
}

}  // namespace Zok
