// labels: threads
#include "Base/ActiveObj.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <stdexcept>
#include <vector>

namespace {

/// Work that tells that it runs and then waits until it may end.
struct Gate {
    std::promise<void> entered, leave;
    void pass() {
        entered.set_value();
        leave.get_future().wait();
    }
};

} // namespace

TEST(ActiveObj, RunsInOrderEverythingPostedBeforeItsEnd) {
    std::vector<int> order;
    std::promise<void> posted, reached;
    {
        ActiveObj worker;
        worker.Enqueue([&] {
            posted.get_future().wait();
            order.push_back(1);
            worker.Enqueue([&] { order.push_back(4); });
        });
        worker.Enqueue([] { throw std::runtime_error("work"); });
        worker.Enqueue([&] { order.push_back(2); });
        worker.Enqueue([&] {
            order.push_back(3);
            reached.set_value();
        });
        posted.set_value();
        reached.get_future().wait();
    }
    EXPECT_EQ(order, (std::vector{1, 2, 3, 4}));
}

template <typename Worker>
class WorkerTest : public testing::Test {};
using Workers = testing::Types<ActiveObj, ActiveObjExt>;
TYPED_TEST_SUITE(WorkerTest, Workers);

TYPED_TEST(WorkerTest, MayBeDestroyedByItsOwnWork) {
    auto worker = std::make_shared<TypeParam>();
    std::promise<void> start, gone;
    const auto later = std::make_shared<int>();
    worker->Enqueue([&, started = start.get_future().share()] {
        started.wait();
        worker.reset();
        gone.set_value();
    });
    worker->Enqueue([later] { ADD_FAILURE() << "ran after the end"; });
    start.set_value();
    gone.get_future().wait();
    EXPECT_TRUE(eventually([&] { return later.use_count() == 1; })); // dropped with the worker's queue
}

TEST(ActiveObjExt, ExitEndsTheRunningWorkOnly) {
    Gate gate;
    std::atomic<int> ran = 0;
    {
        ActiveObjExt worker;
        worker.Enqueue([&] {
            gate.pass();
            ++ran;
        });
        worker.Enqueue([&] { ran += 10; });
        gate.entered.get_future().wait();
        EXPECT_TRUE(worker.IsBusy());
        worker.Exit();
        worker.Exit();
        worker.Enqueue([&] { ran += 100; });
        gate.leave.set_value();
    }
    EXPECT_EQ(ran, 1);
}

TEST(ActiveObjExt, FlushDropsWorkUntilItIsSwitchedOff) {
    Gate gate;
    std::promise<void> done;
    std::atomic<int> ran = 0;
    ActiveObjExt worker;
    worker.Flush(false);
    worker.Enqueue([&] { gate.pass(); });
    gate.entered.get_future().wait();
    worker.Enqueue([&] { ran += 1; });
    worker.Flush(true);
    gate.leave.set_value();

    // Gone as soon as the worker has discarded it.
    const auto discarded = std::make_shared<int>();
    worker.Enqueue([&, discarded] { ran += 10; });
    ASSERT_TRUE(eventually([&] { return discarded.use_count() == 1; }));
    worker.Flush(false);
    worker.Enqueue([&] {
        ran += 100;
        done.set_value();
    });
    done.get_future().wait();
    EXPECT_EQ(ran, 100);
    EXPECT_TRUE(eventually([&] { return !worker.IsBusy(); }));
}
