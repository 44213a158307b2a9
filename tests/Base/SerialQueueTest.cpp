// labels: threads
#include "Base/SerialQueue.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

using Platform::SerialQueue;

TEST(SerialQueue, RunsInOrderAndSurvivesAThrowingTask) {
    std::vector<int> order;
    SerialQueue queue("order");
    queue.post([&] { order.push_back(1); });
    queue.post([] { throw std::runtime_error("task"); });
    queue.post([&] { order.push_back(2); });
    EXPECT_TRUE(queue.runAndWait([&] {
        // From the queue's own thread a synchronous task runs at once.
        queue.runAndWait([&] { order.push_back(3); });
        order.push_back(4);
    }));
    EXPECT_EQ(order, (std::vector<int>{1, 2, 3, 4}));
    EXPECT_THROW(queue.runAndWait([] { throw std::runtime_error("to the caller"); }), std::runtime_error);
}

TEST(SerialQueue, StopRunsWhatIsQueuedAndRefusesTheRest) {
    int ran = 0;
    SerialQueue queue("stop");
    for (int i = 0; i < 100; ++i)
        queue.post([&] { ++ran; });
    queue.stop();
    EXPECT_EQ(ran, 100);
    EXPECT_FALSE(queue.post([&] { ++ran; }));
    EXPECT_FALSE(queue.runAndWait([&] { ++ran; }));
    EXPECT_EQ(ran, 100);
}
