#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <semaphore>
#include <thread>
#include <vector>

/// The end of a way through the product: reached on any thread, awaited on the one that measures.
class Finish {
public:
    using Clock = std::chrono::steady_clock;

    void reach() {
        m_time = Clock::now();
        m_reached.release();
    }
    Clock::time_point wait() {
        m_reached.acquire();
        return m_time;
    }

private:
    std::atomic<Clock::time_point> m_time;
    std::counting_semaphore<> m_reached{0};
};

/// Measures the time from `start` to the finish, and tells its median and 99th percentile in microseconds.
/// Before each start everything rests for some milliseconds, as on a real desk.
inline void measureLatency(benchmark::State& state, Finish& finish, const std::function<void()>& prepare,
                           const std::function<void()>& start, const std::function<void()>& end) {
    std::vector<double> times;
    for (auto _ : state) {
        prepare();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        const Finish::Clock::time_point begin = Finish::Clock::now();
        start();
        const std::chrono::duration<double> time = finish.wait() - begin;
        state.SetIterationTime(time.count());
        times.push_back(time.count() * 1e6);
        end();
    }
    std::ranges::sort(times);
    state.counters["median_us"] = times[times.size() / 2];
    state.counters["p99_us"] = times[times.size() * 99 / 100];
}
