/*
 * Measures the cost of one trace call by running small functions, alike except for their trace, in
 * a loop. The first three cases run with no ring file open; the others open one through
 * runWithRing() and then go through the same loop. The ring is state of the whole process, so the
 * order of registration at the end matters.
 */
#include <benchmark/benchmark.h>

#include <filesystem>

#include "platform/fib/FibVia.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/trace/Ringlog.h"
#include "platform/trace/Trace.h"

// What traces cost: while they are off, and while the ring file takes them.

TRACE_MODULE("TraceBench");

namespace {

const Mpls::FwdEqvClass fec(Zonet::IpGenPrefix("10.1.2.0/24"));
const Mpls::FibVia via{.nextHop = Zonet::IpGenAddr("10.0.0.1")};

// The baseline to subtract from the other cases. Without noinline the call itself could vanish
// from the loop.
__attribute__((noinline)) void withoutTrace(uint32_t index, uint32_t split) { benchmark::DoNotOptimize(index + split); }
__attribute__((noinline)) void handler(uint32_t index, uint32_t split) {
  TRACE_HANDLER(index, split);
  benchmark::DoNotOptimize(index + split);
}
__attribute__((noinline)) void decision(uint32_t index, uint32_t split) {
  TRACE_DECISION("Adding {} ---> {}", index, split);
  benchmark::DoNotOptimize(index + split);
}
__attribute__((noinline)) void handlerOfValues(uint32_t index, uint32_t split) {
  TRACE_HANDLER("FEC:{}, FibVia: {}", fec, via);
  benchmark::DoNotOptimize(index + split);
}

template <void traced(uint32_t, uint32_t)>
void run(benchmark::State& state) {
  // The index changes with each call, so the traced numbers are not constants.
  for (uint32_t i = 0; auto _ : state) traced(++i, 2);
}

template <void traced(uint32_t, uint32_t)>
void runWithRing(benchmark::State& state) {
  auto file = std::filesystem::temp_directory_path() / "trace_bench.rl";
  Ringlog::initialize(file, nullptr, nullptr, 0, 24, 0, true, 512u);
  std::filesystem::remove(file);  // it lives as long as the program
  run<traced>(state);
}

}  // namespace

// In this order: the ring stays open once it is.
BENCHMARK(run<withoutTrace>)->Name("without any trace");
BENCHMARK(run<handler>)->Name("off/handler");
BENCHMARK(run<decision>)->Name("off/decision");
// From here on the ring is open. A case for traces that are off must be registered above this
// line.
BENCHMARK(runWithRing<decision>)->Name("ring/decision, two numbers");
BENCHMARK(runWithRing<handler>)->Name("ring/handler, two numbers");
BENCHMARK(runWithRing<handlerOfValues>)->Name("ring/handler, FEC and via");
