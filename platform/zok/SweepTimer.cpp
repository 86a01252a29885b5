/*
 * Starts sweep timers, or lists them at their gate while it is closed; opening the gate starts
 * those listed with their full delay.
 */
#include "platform/zok/SweepTimer.h"

namespace Zok {

void SweepGate::open() {
  closed_ = false;
  // The gate must count as open by now, or start() would list the timers again. The loop walks a
  // list taken out of `held_`, which start() may change.
  for (SweepTimer* timer : std::exchange(held_, {})) timer->start(timer->delay_);
}

SweepTimer::SweepTimer(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, Ptr<SweepGate> gate, std::string name,
                       std::function<void()> sweep)
    : gate_(std::move(gate)), task_(owner, std::move(scheduler), std::move(name), std::move(sweep)) {}

void SweepTimer::start(Seconds delay) {
  stop();
  delay_ = delay;
  held_ = gate_ && gate_->closed_;
  if (held_)
    gate_->held_.push_back(this);
  else
    task_.scheduleTaskDelay(delay);
}

void SweepTimer::stop() {
  // The gate keeps plain pointers, so a timer that stops or is destroyed must leave its list.
  if (std::exchange(held_, false)) std::erase(gate_->held_, this);
  task_.stopTimerTask();
}

}  // namespace Zok
