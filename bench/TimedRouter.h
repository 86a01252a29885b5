#pragma once
#include <benchmark/benchmark.h>

#include <ctime>

#include "testbed/Router.h"

namespace bench {

// A router as the host runs it, with the trace file on (RINGLOG_DISABLE=1 leaves it out) and slices of 10 ms, that
// notes the longest turn of its event loop. What other agents publish at one time counts as a turn, with all that the
// agent does inside their notices.
class TimedRouter : public Testbed::Router {
 public:
  static constexpr uint32_t kBatch = 1000;

  TimedRouter() : Router(TraceFile::on) { host.scheduler()->sliceTimeIs(0.01); }

  // One turn, and all that follows from it at once.
  template <class F>
  void once(F f) {
    turn(f);
    settle();
  }
  // f(0) to f(count - 1), a batch a turn.
  template <class F>
  void forEach(uint32_t count, F f, uint32_t batch = kBatch) {
    for (uint32_t first = 0; first < count; first += batch)
      once([&] {
        for (uint32_t i = first; i < std::min(first + batch, count); ++i) f(i);
      });
  }
  void settle() {
    for (bool busy = true; busy;) turn([&] { busy = host.scheduler()->runNext(); });
  }
  // Lets time pass.
  void wait(Kiv::Seconds time) {
    Zok::TaskScheduler& scheduler = *host.scheduler();
    const Kiv::Seconds end = scheduler.currentTime() + time;
    for (settle(); scheduler.nextDue() <= end; settle()) scheduler.currentTimeIs(scheduler.nextDue());
    scheduler.currentTimeIs(end);
  }
  // Gives the longest turn since the last report.
  void report(benchmark::State& state) { state.counters["longest turn, ms"] = std::exchange(longestTurn_, 0); }

 private:
  // Of this thread's time on a processor: other programs don't count.
  static double milliseconds() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
  }
  template <class F>
  void turn(F f) {
    const double start = milliseconds();
    f();
    longestTurn_ = std::max(longestTurn_, milliseconds() - start);
  }

  double longestTurn_ = 0;
};

}  // namespace bench
