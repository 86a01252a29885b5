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
//   FanOut       a change that concerns all who use one thing
//   SweepTimer   the removal of what an earlier run has left
//   Backlog      tells whether work still waits: that of all these, but for the mere timers
namespace Zok {
using Kiv::Seconds;
using Lumo::Ptr;

class Backlog;
class TimerTask;

// The event loop and its clock. Whoever drives it tells the time and lets it run; between two readings time stands
// still, so everything in one turn sees the same moment.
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

  // Runs the task that is due first, in the order of request among equals; false when none is due. While there are
  // remains of large collections, every second turn is theirs.
  bool runNext();
  void runUntilIdle() {
    while (runNext()) {
    }
  }
  // For tests: lets time pass and everything that falls due meanwhile run, each task at its own time.
  void runFor(Seconds time);
  // When the next task is due; kNever when none waits.
  Seconds nextDue() const { return loop_->waiting.empty() ? Kiv::kNever : loop_->waiting.begin()->due; }

  // How long a task may keep the loop to itself: a number of keys, or, when given, real time.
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
    bool collected = false;  // the last turn was for remains
  };
  void beginSlice();

  const Ptr<Loop> loop_;
  const Ptr<Backlog> backlog_;  // null: nobody counts
};

// What its owner wants done later. It never runs inside the request, nor before its machine has started or
// after its end, and holds the machine while it runs.
class TimerTask {
 public:
  // A task without a machine must not end during its own run.
  TimerTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run)
      : TimerTask(owner, std::move(scheduler), std::move(name), std::move(run), false) {}
  TimerTask(const TimerTask&) = delete;
  TimerTask& operator=(const TimerTask&) = delete;
  ~TimerTask() { stopTimerTask(); }

  // At once; a task that is due already keeps its turn.
  void scheduleTask() { scheduleTaskLowestDelay(0); }
  // Moves the task to now + delay; kNever stops it.
  void scheduleTaskDelay(Seconds delay) { expirationTimeIs(scheduler_->currentTime() + std::max(delay, 0.0)); }
  // Moves it only forward.
  void scheduleTaskLowestDelay(Seconds delay) {
    if (scheduler_->currentTime() + delay < due_) scheduleTaskDelay(delay);
  }
  void stopTimerTask() { expirationTimeIs(Kiv::kNever); }

  bool taskScheduled() const { return due_ != Kiv::kNever; }
  // kNever when idle, and already so during its own run.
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
  Backlog* const backlog_;  // in which it counts, if any
  Seconds due_ = Kiv::kNever;
  uint64_t order_ = 0;
};

// A task without whose run its machine's output is not up to date, unlike one that only watches the clock. It counts in
// the Backlog of its scheduler from the request, delayed or not, to the end of its run.
class WorkTask : public TimerTask {
 public:
  WorkTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run)
      : TimerTask(owner, std::move(scheduler), std::move(name), std::move(run), true) {}
};

}  // namespace Zok
