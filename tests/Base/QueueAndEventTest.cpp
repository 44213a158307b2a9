// labels: threads
#include "Base/BlockingQueue.h"
#include "Base/ManualResetEvent.h"

#include "Portico/Clock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <list>
#include <memory>
#include <thread>
#include <vector>

using Corvex::BlockingQueue;
using Corvex::ManualResetEvent;

TEST(BlockingQueue, KeepsTheOrderAndRemovesAllEqualItems) {
    BlockingQueue<int> queue;
    int item = 7;
    EXPECT_FALSE(queue.DequeueNonblocking(item));
    EXPECT_EQ(item, 7);
    for (const int next : {1, 2, 1, 3})
        queue.Enqueue(next);
    queue.Remove(9);
    EXPECT_EQ(queue.getCount(), 4);
    queue.Remove(1);
    EXPECT_EQ(queue.GetItems(), (std::list<int>{2, 3}));
    queue.Dequeue(item);
    EXPECT_EQ(item, 2);
    EXPECT_TRUE(queue.DequeueNonblocking(item));
    EXPECT_EQ(item, 3);
}

TEST(BlockingQueue, ItemsMayUseTheQueueWhileTheyAreDestroyed) {
    BlockingQueue<std::shared_ptr<int>> queue;
    int destroyed = 0;
    const auto item = [&] {
        return std::shared_ptr<int>(new int, [&](int* number) {
            destroyed += queue.getCount() == 0;
            delete number;
        });
    };
    queue.Enqueue(item());
    queue.Clear();
    std::shared_ptr<int> taken = item();
    queue.Enqueue(nullptr);
    queue.Dequeue(taken);
    EXPECT_EQ(destroyed, 2);
}

TEST(BlockingQueue, EachItemReachesOneOfTheWaitingConsumers) {
    constexpr int kItems = 3000, kConsumers = 3;
    BlockingQueue<int> queue;
    std::atomic<int> sum = 0, taken = 0;
    std::vector<std::thread> consumers;
    for (int i = 0; i < kConsumers; ++i)
        consumers.emplace_back([&] {
            for (int item = 0;; ++taken) {
                queue.Dequeue(item);
                if (item < 0) return;
                sum += item;
            }
        });
    queue.Clear(); // wakes and confuses nobody
    for (int item = 1; item <= kItems; ++item)
        queue.Enqueue(item);
    for (int i = 0; i < kConsumers; ++i)
        queue.Enqueue(-1);
    for (std::thread& consumer : consumers)
        consumer.join();
    EXPECT_EQ(taken, kItems);
    EXPECT_EQ(sum, kItems * (kItems + 1) / 2);
    EXPECT_EQ(queue.getCount(), 0);
}

TEST(ManualResetEvent, StaysSetUntilReset) {
    const Platform::FasterClock fast(20);
    ManualResetEvent event(true);
    EXPECT_TRUE(event.WaitOne(2000));
    event.WaitOne();
    event.Reset();
    EXPECT_FALSE(event.WaitOne(0));
    const Platform::TimePoint begin = Platform::now();
    EXPECT_FALSE(event.WaitOne(2000));
    EXPECT_GE(Platform::now() - begin, std::chrono::milliseconds(2000));

    std::vector<std::thread> waiting;
    std::atomic<int> woken = 0;
    for (int i = 0; i < 2; ++i)
        waiting.emplace_back([&] {
            event.WaitOne();
            woken += event.WaitOne(60000);
        });
    event.Set();
    for (std::thread& thread : waiting)
        thread.join();
    EXPECT_EQ(woken, 2);
}
