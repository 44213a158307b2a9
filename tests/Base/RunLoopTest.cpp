// labels: threads
#include "Base/CvxRLConcurrentQueue.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <stdexcept>
#include <string>
#include <thread>

namespace {

std::string currentThreadName() {
    char name[16] = {};
    pthread_getname_np(pthread_self(), name, sizeof name);
    return name;
}

TEST(RunLoop, RunsBlocksOnItsThread) {
    CvxRLThread thread("LDAP_Worker_Thread");
    CvxRLThread::RunLoop& loop = *thread.getRunLoop();
    std::promise<void> gate;
    std::string order;
    CvxRLThread::asyncRunBlock([&, opened = gate.get_future().share()] { opened.wait(); }, loop);
    CvxRLThread::asyncRunBlock(
        [&] {
            order += currentThreadName();
            CvxRLThread::asyncRunBlock([&] { order += " nested"; }, loop);
            CvxRLThread::syncRunBlock([&] { order += " twice"; }, loop);
            order += " then";
        },
        loop);
    EXPECT_EQ(order, "");
    gate.set_value();
    CvxRLThread::syncRunBlock([&] { order += " last"; }, loop);
    EXPECT_EQ(order, "LDAP_Worker_Thr nested twice then last");

    CvxRLThread::asyncRunBlock([&] { order = "queued before the end"; }, loop);
    thread.join();
    EXPECT_EQ(order, "queued before the end");
    EXPECT_EQ(thread.getRunLoop(), nullptr);
    thread.join();

    std::string unnamed;
    CvxRLThread nameless("");
    CvxRLThread::syncRunBlock([&] { unnamed = currentThreadName(); }, *nameless.getRunLoop());
    EXPECT_EQ(unnamed, currentThreadName());
}

TEST(RunLoop, IsThereForBlocksThatRunDuringTheJoin) {
    CvxRLThread thread("");
    CvxRLThread::RunLoop& loop = *thread.getRunLoop();
    const auto block = [&] {
        EXPECT_TRUE(eventually([&] { return !loop.post([] {}); })) << "the join has begun";
        EXPECT_EQ(thread.getRunLoop(), &loop);
    };
    CvxRLThread::asyncRunBlock(block, loop);
    thread.join();
}

TEST(RunLoop, AWorkerTakesOneBlockAtATime) {
    CvxRLWorker worker;
    std::promise<void> gate;
    ASSERT_TRUE(worker.scheduleBlock([opened = gate.get_future().share()] {
        opened.wait();
        throw std::runtime_error("a block may fail");
    }));
    EXPECT_FALSE(worker.scheduleBlock([] {}));
    gate.set_value();
    EXPECT_TRUE(eventually([&] { return worker.scheduleBlock([] {}); }));
    worker.join();
    EXPECT_FALSE(worker.scheduleBlock([] {}));
}

TEST(RunLoop, TheQueueGrowsWithTheBlocksAtOnce) {
    CvxRLConcurrentQueue queue;
    std::promise<std::thread::id> first, second;
    std::shared_future<std::thread::id> firstThread = first.get_future(), secondThread = second.get_future();
    const auto meet = [](std::promise<std::thread::id>& mine,
                         const std::shared_future<std::thread::id>& other) {
        mine.set_value(std::this_thread::get_id());
        EXPECT_EQ(other.wait_for(kWaitLimit), std::future_status::ready);
        EXPECT_EQ(currentThreadName(), "CvxRLWorkerThre");
    };
    queue.scheduleBlock([&] { meet(first, secondThread); });
    queue.scheduleBlock([&] { meet(second, firstThread); });
    queue.waitTillComplete();
    EXPECT_NE(firstThread.get(), secondThread.get());

    std::atomic<int> blocks = 0;
    for (int i = 0; i < 20; ++i)
        queue.scheduleBlock([&] { ++blocks; });
    queue.waitTillComplete();
    EXPECT_EQ(blocks, 20);
}

} // namespace
