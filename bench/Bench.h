#pragma once
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <string>
#include <utility>

#include "platform/zok/TaskScheduler.h"

// What the agent costs at full size: time, memory, and the longest turn of the event loop, during which no other agent
// is heard.
//
// road_bench, bgp_bench, sr_bench, tilfa_bench and static_bench run the whole agent among the testbed's players
// (TimedRouter.h), and give the README's figures. The others run one folder's machines alone, to show where the time
// goes. Where there is a plain way to hold the same data, it runs beside them as the measure (StandardTables.h).
//
// A case checks what has come of its work, so that none is fast by doing less. The tests run all of them at a small
// size for these checks.
namespace bench {

// The size of a case. BENCH_SMALL=1 in the environment makes it a hundredth: enough for its checks.
inline uint32_t size(uint32_t full) { return std::getenv("BENCH_SMALL") ? std::max(full / 100, 1u) : full; }
inline uint32_t sizeOf(const benchmark::State& state) { return static_cast<uint32_t>(state.range(0)); }

// For Apply(): a case that changes what it runs on can't be repeated; one in two sizes shows whether it is linear.
inline void once(benchmark::internal::Benchmark* cases) { cases->Unit(benchmark::kMillisecond)->Iterations(1); }
template <uint32_t smaller, uint32_t full>
void sizes(benchmark::internal::Benchmark* cases) {
  cases->Arg(size(smaller))->Arg(size(full))->Unit(benchmark::kMillisecond);
}

// For differences, which may be below 0.
inline double bytesInUse() {
  const auto info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd);
}

// Of this thread's time on a processor: other programs don't count.
inline double milliseconds() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

// Drives an event loop, and notes its longest turn.
class Turns {
 public:
  explicit Turns(Lumo::Ptr<Zok::TaskScheduler> scheduler) : scheduler_(std::move(scheduler)) {}

  // f() counts as a turn, with all that happens inside its notices. Then all runs that follows from it at once.
  template <class F>
  void once(F f) {
    turn(f);
    settle();
  }
  void settle() {
    for (bool busy = true; busy;) turn([&] { busy = scheduler_->runNext(); });
  }
  // Lets time pass.
  void wait(Kiv::Seconds time) {
    const Kiv::Seconds end = scheduler_->currentTime() + time;
    for (settle(); scheduler_->nextDue() <= end; settle()) scheduler_->currentTimeIs(scheduler_->nextDue());
    scheduler_->currentTimeIs(end);
  }
  // Gives the longest turn since the last report.
  void report(benchmark::State& state, const std::string& name = "longest turn, ms") {
    state.counters[name] = std::exchange(longest_, 0);
  }

 private:
  template <class F>
  void turn(F f) {
    const double start = milliseconds();
    f();
    longest_ = std::max(longest_, milliseconds() - start);
  }

  const Lumo::Ptr<Zok::TaskScheduler> scheduler_;
  double longest_ = 0;
};

// Reports the time and the memory that one step of a case takes for each of so many things.
template <class F>
void step(benchmark::State& state, const std::string& name, uint32_t things, F f) {
  const double bytes = bytesInUse(), start = milliseconds();
  f();
  state.counters[name + "_ns"] = (milliseconds() - start) * 1e6 / things;
  state.counters[name + "_B"] = (bytesInUse() - bytes) / things;
}

// A case: add(0) to add(count - 1) on new Tables, whose holds(count) then says whether all is there.
template <class Tables>
void fillTables(benchmark::State& state) {
  const uint32_t count = sizeOf(state);
  for (auto _ : state) {
    state.PauseTiming();
    const double before = bytesInUse();
    auto tables = std::make_unique<Tables>();
    state.ResumeTiming();
    for (uint32_t i = 0; i < count; ++i) tables->add(i);
    state.PauseTiming();
    state.counters["bytes each"] = (bytesInUse() - before) / count;
    const bool complete = tables->holds(count);
    tables.reset();
    state.ResumeTiming();
    if (!complete) return state.SkipWithError("the tables are not complete");
  }
  state.SetItemsProcessed(state.iterations() * count);
}

}  // namespace bench
