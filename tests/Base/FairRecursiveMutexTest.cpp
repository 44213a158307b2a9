// labels: threads
#include "Base/FairRecursiveMutex.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Threads.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <vector>

namespace {

TEST(FairRecursiveMutex, ExcludesOthersUntilTheLastUnlock) {
    FairRecursiveMutex mutex;
    const auto isFree = [&] {
        bool taken = false;
        std::thread([&] {
            taken = mutex.try_lock();
            if (taken) mutex.unlock();
        }).join();
        return taken;
    };
    mutex.lock();
    EXPECT_TRUE(mutex.try_lock());
    mutex.unlock();
    EXPECT_FALSE(isFree());
    mutex.unlock();
    EXPECT_TRUE(isFree());
}

/// Whoever gives it back and wants it again at once comes after those who wait.
TEST(FairRecursiveMutex, ServesInTurn) {
    FairRecursiveMutex mutex;
    std::vector<int> order; // guarded by the mutex
    std::atomic<pid_t> coming = 0;
    std::vector<std::thread> threads;
    mutex.lock();
    for (const int number : {1, 2, 3}) {
        threads.emplace_back([&, number] {
            coming = gettid();
            const std::lock_guard lock(mutex);
            order.push_back(number);
        });
        EXPECT_TRUE(eventually([&] { return isAsleep(coming); }));
        coming = 0;
    }
    mutex.unlock();
    mutex.lock();
    order.push_back(0);
    mutex.unlock();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(order, std::vector({1, 2, 3, 0}));
}

} // namespace
