// labels: threads
#include "Base/Observable.h"

#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <stdexcept>
#include <string>

namespace {

struct Listener {
    virtual ~Listener() = default;
    virtual void changed(const std::string& text) = 0;
    virtual bool handled() = 0;
};

struct TestListener : Listener {
    std::function<void()> onCall = [] {};
    std::atomic<int> calls = 0;
    std::string last;

    void changed(const std::string& text) override {
        last = text;
        handled();
    }
    bool handled() override {
        ++calls;
        onCall();
        return false;
    }
};

using Events = Observable<Listener>;
using SharedEvents = detail::ObservableBase<Listener, std::shared_ptr<Listener>>;

/// Lets every listener note its number when it is called.
struct Recorder {
    std::vector<int> order;
    TestListener listeners[3];

    Recorder() {
        for (int i = 0; i < 3; ++i)
            listeners[i].onCall = [this, i] { order.push_back(i); };
    }
    std::vector<int> fire(Events& events) {
        order.clear();
        events.fire(&Listener::handled);
        return order;
    }
};

} // namespace

TEST(Observable, SubscribingAndCancellingTellWhatHappened) {
    Events events;
    TestListener listener;
    EXPECT_EQ(events.subscribe(nullptr), Events::RESULT_NULL_LISTENER);
    EXPECT_EQ(events.cancel_subscription(nullptr), Events::RESULT_NULL_LISTENER);
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_NOT_SUBSCRIBED);
    EXPECT_EQ(events.subscribe(&listener), Events::RESULT_DONE);
    EXPECT_EQ(events.subscribe(&listener), Events::RESULT_ALREADY_SUBSCRIBED);
    events.stable_fire(&Listener::changed, "once");
    EXPECT_EQ(listener.calls, 1);
    EXPECT_EQ(listener.last, "once");
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_DONE);
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_NOT_SUBSCRIBED);
}

TEST(Observable, AListenerThatReturnsKeepsItsPlaceUntilTheNextFire) {
    Events events;
    Recorder recorder;
    auto& [a, b, c] = recorder.listeners;
    for (TestListener& listener : recorder.listeners)
        events.subscribe(&listener);
    events.cancel_subscription(&a);
    EXPECT_EQ(events.subscribe(&a), Events::RESULT_DONE);
    EXPECT_EQ(recorder.fire(events), (std::vector{0, 1, 2}));

    events.cancel_subscription(&a);
    EXPECT_EQ(recorder.fire(events), (std::vector{1, 2}));
    events.subscribe(&a);
    EXPECT_EQ(recorder.fire(events), (std::vector{1, 2, 0}));
}

TEST(Observable, ListenersMayChangeTheListFromInsideTheirCall) {
    Events events;
    TestListener first, later, added;
    first.onCall = [&] {
        EXPECT_EQ(events.cancel_subscription(&first), Events::RESULT_DONE);
        EXPECT_EQ(events.cancel_subscription(&later), Events::RESULT_DONE);
        EXPECT_EQ(events.subscribe(&added), Events::RESULT_DONE);
    };
    events.subscribe(&first);
    events.subscribe(&later);
    events.fire(&Listener::handled);
    EXPECT_EQ(added.calls, 0);
    events.fire(&Listener::handled);
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(later.calls, 0);
    EXPECT_EQ(added.calls, 1);
}

TEST(Observable, AnExceptionEndsTheFireAndBlocksNobody) {
    Events events;
    TestListener first, throwing, last;
    throwing.onCall = [] { throw std::runtime_error("listener"); };
    for (TestListener* listener : {&first, &throwing, &last})
        events.subscribe(listener);
    EXPECT_THROW(events.fire(&Listener::handled), std::runtime_error);
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(last.calls, 0);

    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(events.cancel_subscription(&throwing), Events::RESULT_DONE);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2)) << "it waited for the call";
}

TEST(Observable, SharedListenersAreKnownByTheirObjectAndMayDie) {
    SharedEvents events;
    const auto living = std::make_shared<TestListener>();
    auto dying = std::make_shared<TestListener>();
    EXPECT_EQ(events.subscribe(living), SharedEvents::RESULT_DONE);
    EXPECT_EQ(events.subscribe(std::shared_ptr<Listener>(living)), SharedEvents::RESULT_ALREADY_SUBSCRIBED);
    EXPECT_EQ(events.subscribe(dying), SharedEvents::RESULT_DONE);
    EXPECT_EQ(living.use_count(), 1);
    dying.reset();
    events.fire(&Listener::handled);
    EXPECT_EQ(living->calls, 1);
}

TEST(Observable, CancellingWaitsForTheCallOnAnotherThread) {
    Events events;
    TestListener listener;
    std::promise<void> entered, leave;
    std::atomic<bool> left = false;
    listener.onCall = [&] {
        entered.set_value();
        leave.get_future().wait();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        left = true;
    };
    events.subscribe(&listener);
    std::thread firing([&] { events.fire(&Listener::handled); });
    entered.get_future().wait();
    // The list itself stays free meanwhile.
    TestListener other;
    EXPECT_EQ(events.subscribe(&other), Events::RESULT_DONE);
    leave.set_value();
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_DONE);
    EXPECT_TRUE(left);
    firing.join();
}

TEST(Observable, CancellingWaitsForAListenerThatHasCancelledItself) {
    Events events;
    TestListener listener;
    std::promise<void> cancelled, leave;
    std::atomic<bool> left = false;
    listener.onCall = [&] {
        events.cancel_subscription(&listener);
        cancelled.set_value();
        leave.get_future().wait();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        left = true;
    };
    events.subscribe(&listener);
    std::thread firing([&] { events.fire(&Listener::handled); });
    cancelled.get_future().wait();
    events.fire(&Listener::handled); // which cleans the list
    leave.set_value();
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_NOT_SUBSCRIBED);
    EXPECT_TRUE(left);
    firing.join();
}

TEST(Observable, CancellingGivesUpOnACallThatDoesNotEnd) {
    const LogCapture log(LogLevelError);
    Events events;
    TestListener listener;
    std::promise<void> entered, leave;
    listener.onCall = [&] {
        entered.set_value();
        leave.get_future().wait();
    };
    events.subscribe(&listener);
    std::thread firing([&] { events.fire(&Listener::handled); });
    entered.get_future().wait();
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(events.cancel_subscription(&listener), Events::RESULT_DONE);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
    EXPECT_EQ(log.messages().size(), 1u);
    leave.set_value();
    firing.join();
}

TEST(Observable, ListenersComeAndGoWhileThreadsFire) {
    Events events;
    std::atomic<bool> stop = false;
    std::vector<std::thread> firing;
    for (int i = 0; i < 2; ++i)
        firing.emplace_back([&] {
            while (!stop)
                events.fire(&Listener::changed, "x");
        });
    struct Counter : Listener {
        std::atomic<int> calls = 0;
        void changed(const std::string&) override { ++calls; }
        bool handled() override { return true; }
    };
    for (int round = 0; round < 500; ++round) {
        // Destroyed right after the cancellation: a late call would touch freed memory.
        const auto listener = std::make_unique<Counter>();
        events.subscribe(listener.get());
        EXPECT_TRUE(round % 10 != 0 || eventually([&] { return listener->calls > 0; }));
        EXPECT_EQ(events.cancel_subscription(listener.get()), Events::RESULT_DONE);
    }
    stop = true;
    for (std::thread& thread : firing)
        thread.join();
}
