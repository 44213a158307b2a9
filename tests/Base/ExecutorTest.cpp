// labels: threads
#include "Base/Executor.h"

#include "Portico/Clock.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <stdexcept>

TEST(Executor, RunsEverythingQueuedBeforeItsStop) {
    const Platform::FasterClock fast(50);
    std::atomic<int> ran = 0;
    Executor executor(3);
    executor.AddTask([&] { ++ran; }); // waits for the workers
    executor.Start();
    executor.AddTask([] { throw std::runtime_error("task"); });
    for (int i = 0; i < 9; ++i)
        executor.AddTask([&] { ++ran; });
    executor.Stop();
    EXPECT_EQ(ran, 10);

    executor.Start();
    executor.AddTask([&] { ++ran; });
    executor.Start();
    EXPECT_EQ(ran, 11);
    executor.Pause();
    executor.Stop(); // also ends paused workers
}

TEST(Executor, PauseDropsWhatWaits) {
    const Platform::FasterClock fast(50);
    std::atomic<int> ran = 0;
    std::promise<void> entered, leave;
    Executor executor(1);
    executor.Start();
    executor.AddTask([&] {
        entered.set_value();
        leave.get_future().wait();
    });
    entered.get_future().wait();
    executor.AddTask([&] { ran += 1; });
    executor.Pause();
    leave.set_value();
    executor.AddTask([&] { ran += 10; });
    Platform::sleepFor(std::chrono::seconds(2));
    EXPECT_EQ(ran, 0);
    executor.Continue();
    executor.Stop();
    EXPECT_EQ(ran, 10);
}

TEST(Executor, APauseDuringStopDoesNotKeepTheWorkersWaiting) {
    const Platform::FasterClock fast(50);
    for (int round = 0; round < 100; ++round) {
        Executor executor(2);
        executor.Start();
        // What an authentication error does at the end of the program.
        executor.AddTask([&] { executor.Pause(); });
        executor.AddTask([&] { executor.Pause(); });
        executor.Stop();
    }
}
