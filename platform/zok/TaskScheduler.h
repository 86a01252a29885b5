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

namespace Zok {
using Kiv::Seconds;
using Lumo::Ptr;

class TimerTask;

// The event loop and its clock. Whoever drives it tells the time and lets it run; between two readings time stands
// still, so everything in one turn sees the same moment.
class TaskScheduler final : public Lumo::Object {
 public:
  Seconds currentTime() const { return now_; }
  // Time never goes back.
  void currentTimeIs(Seconds now) { now_ = std::max(now_, now); }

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
  Seconds nextDue() const { return waiting_.empty() ? Kiv::kNever : waiting_.begin()->due; }

  // How long a task may keep the loop to itself: a number of keys, or, when given, real time.
  void sliceIs(uint32_t keys) { sliceKeys_ = keys, sliceTime_ = 0; }
  void sliceTimeIs(Seconds time) { sliceTime_ = time; }
  // Asked by a running task after each key.
  bool taskShouldYield();

 private:
  friend class TimerTask;
  struct Turn {
    Seconds due;
    uint64_t order;
    TimerTask* task;
    bool operator<(const Turn& other) const { return due != other.due ? due < other.due : order < other.order; }
  };
  void beginSlice();

  std::set<Turn> waiting_;
  Seconds now_ = 0;
  uint64_t orders_ = 0;
  uint32_t sliceKeys_ = 1000, keysLeft_ = 0;
  Seconds sliceTime_ = 0, sliceEnd_ = 0;
  Kiv::Remains::Collector collector_;
  bool collected_ = false;  // the last turn was for remains
};

// Work that its owner wants done later. It never runs inside the request, nor before its machine has started or after
// its end, and holds the machine while it runs.
class TimerTask {
 public:
  // A task without a machine must not end during its own run.
  TimerTask(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name, std::function<void()> run)
      : owner_(owner), scheduler_(std::move(scheduler)), name_(std::move(name)), run_(std::move(run)) {}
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

 private:
  friend class TaskScheduler;
  Kiv::StateMachine* const owner_;
  const Ptr<TaskScheduler> scheduler_;
  const std::string name_;
  const std::function<void()> run_;
  Seconds due_ = Kiv::kNever;
  uint64_t order_ = 0;
};

}  // namespace Zok
