// What the trace guard at the top of nearly every function costs while debug logging is off, against the
// least that any such test costs: one relaxed atomic load with its branch.
#include "Base/Trace.h"

#include <benchmark/benchmark.h>

#include <atomic>

namespace {

constexpr int kPerRound = 64; // so that the loop around it does not count

std::atomic<int> level{0};
int taken = 0;

template <typename Function, size_t... Index>
[[gnu::always_inline]] inline void repeat(const Function& function, std::index_sequence<Index...>) {
    ((static_cast<void>(Index), function()), ...);
}

template <typename Function>
[[gnu::always_inline]] inline void measure(benchmark::State& state, const Function& function) {
    for (auto _ : state)
        repeat(function, std::make_index_sequence<kPerRound>());
    state.SetItemsProcessed(state.iterations() * kPerRound);
}

void relaxedLoad(benchmark::State& state) {
    measure(state, [] {
        if (level.load(std::memory_order_relaxed) > 0) [[unlikely]]
            benchmark::DoNotOptimize(++taken);
    });
}

void traceGuard(benchmark::State& state) {
    Portico_activeLevel = LogLevelInfo;
    measure(state, [] { FUNCLOG; });
}

BENCHMARK(relaxedLoad);
BENCHMARK(traceGuard);

} // namespace
