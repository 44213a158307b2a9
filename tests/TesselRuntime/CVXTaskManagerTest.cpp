// labels: threads
#include "TesselRuntime/CVXTaskManager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

namespace {

TEST(CVXTaskManager, RunsTheTasksOfAMomentAndWaitsForThemAtItsEnd) {
    using enum TaskType;
    std::atomic<int> atStart = 0, always = 0, removed = 0;
    {
        CVXTaskManager tasks;
        tasks.AddTask(std::make_unique<Task<5>>("start", std::vector{StartUp}, [&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            ++atStart;
            throw std::runtime_error("stays inside");
        }));
        tasks.AddTask(std::make_unique<Task<0>>("always", std::vector{StartUp, ShutDown}, [&] { ++always; }));
        tasks.AddTask(std::make_unique<Task<0>>("removed", std::vector{StartUp}, [&] { ++removed; }));
        tasks.RemoveTask("removed");
        tasks.ExecuteTasks({});
        tasks.ExecuteTasks({ShutDown});
        tasks.ExecuteTasks({ShutDown, StartUp});
    }
    EXPECT_EQ(atStart, 1);
    EXPECT_EQ(always, 2);
    EXPECT_EQ(removed, 0);
}

} // namespace
