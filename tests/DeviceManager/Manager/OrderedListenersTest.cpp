// labels: threads
#include "DeviceManager/Manager/OrderedListeners.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <stdexcept>
#include <string>

namespace {

struct Listener {
    std::function<void(int)> call;
};

OrderedListeners<Listener>::Event event(int number) {
    return [number](Listener& listener) { listener.call(number); };
}

TEST(OrderedListeners, EachEventReachesAllBeforeTheNextBegins) {
    OrderedListeners<Listener> listeners;
    std::vector<std::string> calls;
    Listener first{[&](int number) {
        calls.push_back("first " + std::to_string(number));
        if (number == 1) listeners.announce(event(2));
        throw std::runtime_error("failing listener");
    }};
    Listener second{[&](int number) { calls.push_back("second " + std::to_string(number)); }};
    EXPECT_FALSE(listeners.add(nullptr));
    EXPECT_TRUE(listeners.add(&first));
    EXPECT_TRUE(listeners.add(&second));
    EXPECT_FALSE(listeners.add(&second));

    listeners.announce(event(1));
    EXPECT_THAT(calls, testing::ElementsAre("first 1", "second 1", "first 2", "second 2"));
}

TEST(OrderedListeners, RemovedListenerIsNotRunningAnyMore) {
    OrderedListeners<Listener> listeners;
    std::promise<void> entered, leave;
    std::atomic<bool> ended = false;
    Listener slow{[&](int) {
        entered.set_value();
        leave.get_future().wait();
        ended = true;
    }};
    Listener leaving{
        [&](int) { EXPECT_TRUE(listeners.remove(&leaving)); }}; // from inside: does not wait for itself
    listeners.add(&leaving);
    listeners.add(&slow);

    std::thread announcer([&] { listeners.announce(event(1)); });
    entered.get_future().wait();
    std::thread remover([&] {
        EXPECT_TRUE(listeners.remove(&slow));
        EXPECT_TRUE(ended);
    });
    listeners.announce(event(2)); // does not wait either: the first thread delivers it
    leave.set_value();
    remover.join();
    announcer.join();
    EXPECT_FALSE(listeners.remove(&slow));
    EXPECT_FALSE(listeners.remove(&leaving));
}

} // namespace
