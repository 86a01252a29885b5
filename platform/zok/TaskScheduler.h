#pragma once
#include <cstdint>
#include <functional>
#include <limits>
#include <set>
#include <string>

#include "platform/kiv/Remains.h"
#include "platform/kiv/StateMachine.h"

namespace Kiv {
using Seconds = double;
inline constexpr Seconds kNever = std::numeric_limits<Seconds>::infinity();
}  // namespace Kiv

// What a machine does later, or a little at a time. All agents share one event loop, so none keeps it for long.
//
//   TimerTask    something at a certain time; a WorkTask when an output is not up to date without it
//   ReviewQueue  keys that have changed, each looked at once however often it did
//   WalkQueue    a pass over a whole table
//   FanOut       a change of one key that concerns all values linked with it
//   SweepTimer   the removal of what an earlier run has left
//   Backlog      tells whether any of these still has work waiting; a TimerTask and a SweepTimer don't count
namespace Zok {
using Kiv::Seconds;
using Lumo::Ptr;

class Backlog;
class TimerTask;

// The event loop and its clock. The program `agenthost`, or a test, sets the time with currentTimeIs() and calls
// runNext(). In between time stands still, so all code in one turn reads the same time.
//
// A Backlog hands out further schedulers for the same loop, which count the work that waits on them.
class TaskScheduler final : public Lumo::Object {
 public:
  TaskScheduler();
  TaskScheduler(const TaskScheduler& sameLoop, Ptr<Backlog> backlog);
  ~TaskScheduler() override;

  Seconds currentTime() const { return loop_->now; }
  // Time never goes back.
  void currentTimeIs(Seconds now) { loop_->now = std::max(loop_->now, now); }

  // Runs the task that is due first; of several that are due at the same time, the one requested first. While there are
  // Kiv::Remains, every second call destroys some of them instead, and so does every call when no task is due. False
  // when there was nothing to do.
  bool runNext();
  void runUntilIdle() {
    while (runNext()) {
    }
  }
  // For tests: lets time pass and everything that falls due meanwhile run, each task at its own time.
  void runFor(Seconds time);
  // When the next task is due; kNever when none waits.
  Seconds nextDue() const { return loop_->waiting.empty() ? Kiv::kNever : loop_->waiting.begin()->due; }

  // How long a task may run before it leaves the rest to a later turn: for so many keys, or for so much real time.
  void sliceIs(uint32_t keys) { loop_->sliceKeys = keys, loop_->sliceTime = 0; }
  void sliceTimeIs(Seconds time) { loop_->sliceTime = time; }
  // Asked by a running task after each key.
  bool taskShouldYield();

 private:
  friend class Backlog;
  friend class TimerTask;
  struct Turn {
    Seconds due;
    uint64_t order;
    TimerTask* task;
    bool operator<(const Turn& other) const { return due != other.due ? due < other.due : order < other.order; }
  };
  struct Loop final : Lumo::Object {
    std::set<Turn> waiting;
    Seconds now = 0;
    uint64_t orders = 0;
    uint32_t sliceKeys = 1000, keysLeft = 0;
    Seconds sliceTime = 0, sliceEnd = 0;
    Kiv::Remains::Collector collector;
    bool collected = false;  // whether the last runNext() destroyed Kiv::Remains
  };
  void beginSlice();

  const Ptr<Loop> loop_;
  const Ptr<Backlog> backlog_;  // counts the work that waits on this scheduler; may be null
};

// A function that its owner, a machine, wants to be called later. It is never called inside the request, nor while the
// machine doesn't react, as before its start, after its end or when it is muted: a task that falls due then is dropped.
// The call holds a reference to the machine.
class TimerTask {
 public:
  // The owner may be null. Nothing holds the task during its call then, so the call must not destroy it.
  TimerTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run)
      : TimerTask(owner, std::move(scheduler), std::move(name), std::move(run), false) {}
  TimerTask(const TimerTask&) = delete;
  TimerTask& operator=(const TimerTask&) = delete;
  ~TimerTask() { stopTimerTask(); }

  // Makes the task due now. A task that is due already keeps its place in the order.
  void scheduleTask() { scheduleTaskLowestDelay(0); }
  // Moves the task to now + delay; kNever stops it.
  void scheduleTaskDelay(Seconds delay) { expirationTimeIs(scheduler_->currentTime() + std::max(delay, 0.0)); }
  // Moves the task to now + delay only if it is not scheduled, or due later than that.
  void scheduleTaskLowestDelay(Seconds delay) {
    if (scheduler_->currentTime() + delay < due_) scheduleTaskDelay(delay);
  }
  void stopTimerTask() { expirationTimeIs(Kiv::kNever); }

  bool taskScheduled() const { return due_ != Kiv::kNever; }
  // When the task is due. kNever when it is not scheduled, which holds during its own call too.
  Seconds currentExpirationTime() const { return due_; }
  void expirationTimeIs(Seconds due);
  // False when the machine that owns the task no longer reacts.
  bool ownerReacts() const { return !owner_ || owner_->reacts(); }
  const std::string& taskName() const { return name_; }
  const Ptr<TaskScheduler>& taskScheduler() const { return scheduler_; }

 protected:
  TimerTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run,
            bool isWork);

 private:
  friend class TaskScheduler;
  Kiv::StateMachine* const owner_;
  const Ptr<TaskScheduler> scheduler_;
  const std::string name_;
  const std::function<void()> run_;
  Backlog* const backlog_;  // counts this task while it waits or runs; may be null
  Seconds due_ = Kiv::kNever;
  uint64_t order_ = 0;
};

// A TimerTask that brings its machine's output up to date, and doesn't only wait for a certain time. It counts in the
// Backlog of its scheduler from the request, delayed or not, to the end of its run.
class WorkTask : public TimerTask {
 public:
  WorkTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run)
      : TimerTask(owner, std::move(scheduler), std::move(name), std::move(run), true) {}
};

}  // namespace Zok
