// labels: threads
#include "Base/Timer.h"

#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using Corvex::Timer;
using Platform::FasterClock;

namespace {

/// When the callback was called, in milliseconds after the start.
struct Ticks {
    const Platform::TimePoint begin = Platform::now();
    std::mutex mutex;
    std::vector<double> times;

    void add() {
        const std::lock_guard lock(mutex);
        times.push_back(std::chrono::duration<double, std::milli>(Platform::now() - begin).count());
    }
    size_t count() {
        const std::lock_guard lock(mutex);
        return times.size();
    }
};

void waitForEnd(const Timer& timer) {
    ASSERT_TRUE(eventually([&] { return !timer.IsRunning(); }));
}

} // namespace

TEST(Timer, FiresOnceAndIgnoresASecondStart) {
    const FasterClock fast(10);
    Ticks ticks;
    Timer timer("Timer_Test");
    timer.StartOnce([&] { ticks.add(); }, -5);
    EXPECT_FALSE(timer.IsRunning());
    timer.StartOnce([&] { ticks.add(); }, 1000);
    EXPECT_TRUE(timer.IsRunning());
    timer.StartOnce([] { ADD_FAILURE() << "the second start took effect"; }, 0);
    waitForEnd(timer);
    ASSERT_EQ(ticks.count(), 1u);
    EXPECT_GE(ticks.times[0], 1000);

    timer.StartOnce([&] { ticks.add(); }, 0);
    waitForEnd(timer);
    EXPECT_EQ(ticks.count(), 2u);
}

TEST(Timer, PeriodsFollowTheFunctionAndCountFromTheCallbacksReturn) {
    const FasterClock fast(10);
    Ticks ticks;
    Timer timer("Timer_Test");
    std::promise<void> third;
    timer.StartPeriodically(
        [&] {
            ticks.add();
            if (ticks.count() == 3) third.set_value();
            Platform::sleepFor(200ms);
        },
        500, [](Timer::duration_int interval) { return 2 * interval; });
    third.get_future().wait();
    timer.Stop();
    EXPECT_GE(ticks.times[0], 500);
    EXPECT_GE(ticks.times[1] - ticks.times[0], 200 + 1000);
    EXPECT_GE(ticks.times[2] - ticks.times[1], 200 + 2000);
}

TEST(Timer, ResetInAOneShotCallbackGivesExactlyOneMoreCall) {
    const FasterClock fast(10);
    for (const auto& [delay, expected] : {std::pair(500, 500.0), std::pair(0, 1000.0)}) {
        Ticks ticks;
        Timer timer("Timer_Test");
        timer.Reset(delay); // not from the callback: no effect
        EXPECT_FALSE(timer.IsRunning());
        timer.StartOnce(
            [&] {
                ticks.add();
                if (ticks.count() > 1) return;
                timer.Reset(delay);
                timer.Reset(50000); // one is pending already
            },
            1000);
        waitForEnd(timer);
        ASSERT_EQ(ticks.count(), 2u);
        EXPECT_GE(ticks.times[1] - ticks.times[0], expected);
        EXPECT_LT(ticks.times[1] - ticks.times[0], 50000);
    }
}

TEST(Timer, TheCallbackMayStopItsTimer) {
    std::atomic<int> calls = 0;
    Timer timer("Timer_Test");
    timer.StartPeriodically(
        [&] {
            ++calls;
            timer.Stop();
            throw std::runtime_error("callback");
        },
        1);
    waitForEnd(timer);
    EXPECT_EQ(calls, 1);
}

TEST(Timer, TheCallbackMayDestroyItsTimer) {
    auto* const timer = new Timer("Timer_Test");
    const auto held = std::make_shared<int>();
    timer->StartPeriodically([timer, held] { delete timer; }, 1);
    EXPECT_TRUE(eventually([&] { return held.use_count() == 1; })); // until its thread has ended
}

TEST(Timer, OperationsDuringAStopOnlyLog) {
    const LogCapture log(LogLevelDebug);
    std::promise<void> entered;
    Timer timer("Timer_UpdateNotifier");
    std::atomic<int> calls = 0;
    timer.StartPeriodically(
        [&] {
            ++calls;
            entered.set_value();
            EXPECT_TRUE(eventually([&] { return log.count("joining...") > 0; }));
            timer.Stop(); // would wait for itself
            timer.Reset(1);
            EXPECT_TRUE(timer.IsRunning());
        },
        1);
    entered.get_future().wait();
    timer.Stop();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(timer.IsRunning());
    EXPECT_EQ(log.count("Thread: Timer_UpdateNotifier: unable to acquire lock"), 3);
}

TEST(Timer, NeverTicksAfterAStopUnderLoad) {
    for (int round = 0; round < 1000; ++round) {
        std::atomic<bool> stopped = false, done = false;
        std::atomic<int> late = 0;
        Timer timer("Timer_Load");
        timer.StartPeriodically([&] { late += stopped; }, 1);
        std::thread polling([&] {
            while (!done)
                timer.IsRunning();
        });
        std::thread stopper([&] {
            std::this_thread::sleep_for(std::chrono::microseconds(round % 5 * 500));
            timer.Stop();
            stopped = true;
        });
        stopper.join();
        EXPECT_FALSE(timer.IsRunning());
        if (round % 50 == 0) std::this_thread::sleep_for(5ms);
        done = true;
        polling.join();
        ASSERT_EQ(late, 0);
    }
}
