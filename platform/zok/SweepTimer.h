#pragma once
#include <vector>

#include "platform/zok/TaskScheduler.h"

// An agent that starts again finds what its earlier run has published. It leaves that in place for a while, since most
// of it is about to be published again, and then sweeps away the rest. After a switchover there is no telling how long
// its inputs take to come back, so it closes its gate: no sweep's clock runs until the gate opens.
namespace Zok {

// The usual delay of a sweep: what is needed again should have been published again by then.
inline constexpr Seconds kSweepDelay = 60;

class SweepTimer;

class SweepGate final : public Lumo::Object {
 public:
  void close() { closed_ = true; }
  // Begins the delays of all timers that were started while the gate was closed.
  void open();

 private:
  friend class SweepTimer;
  bool closed_ = false;
  std::vector<SweepTimer*> held_;
};

// A TimerTask whose delay begins only when the SweepGate is open. The gate may be null, and then counts as open.
class SweepTimer {
 public:
  SweepTimer(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, Ptr<SweepGate> gate, std::string name,
             std::function<void()> sweep);
  ~SweepTimer() { stop(); }

  // If the timer runs already, its delay begins anew.
  void start(Seconds delay);
  void stop();
  // True from start() until the sweep is called, also while the gate holds the timer back.
  bool pending() const { return held_ || task_.taskScheduled(); }
  // When the sweep is due; kNever when the timer is stopped, or held by the gate.
  Seconds currentExpirationTime() const { return task_.currentExpirationTime(); }

 private:
  friend class SweepGate;
  const Ptr<SweepGate> gate_;
  TimerTask task_;
  Seconds delay_ = 0;
  bool held_ = false;
};

}  // namespace Zok
