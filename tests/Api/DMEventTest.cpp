#include "Api/Devices/DMEvent.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace {

class Listener {
public:
    virtual ~Listener() = default;
    virtual void onEvent(const int& value) {
        values.push_back(value);
        if (fails) throw std::runtime_error("listener");
    }

    std::vector<int> values;
    bool fails = false;
};

TEST(DMEventTest, RegistrationAnswersTheResult) {
    DMEvent<Listener> event;
    Listener listener;
    EXPECT_EQ(event.subscribe(nullptr), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(event.cancel_subscription(nullptr), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(event.cancel_subscription(&listener), DM_RESULT_NOT_FOUND);
    EXPECT_EQ(event.subscribe(&listener), DM_RESULT_SUCCESS);
    EXPECT_EQ(event.subscribe(&listener), DM_RESULT_FAIL);
    EXPECT_EQ(event.cancel_subscription(&listener), DM_RESULT_SUCCESS);
    EXPECT_EQ(event.cancel_subscription(&listener), DM_RESULT_NOT_FOUND);
}

TEST(DMEventTest, AThrowingListenerEndsThatOneEvent) {
    DMEvent<Listener> event;
    Listener first, second, third;
    for (Listener* const listener : {&first, &second, &third})
        event.subscribe(listener);
    second.fails = true;
    event.fire(&Listener::onEvent, 1);
    second.fails = false;
    event.fire(&Listener::onEvent, 2);
    EXPECT_EQ(first.values, (std::vector{1, 2}));
    EXPECT_EQ(second.values, (std::vector{1, 2}));
    EXPECT_EQ(third.values, std::vector{2});
}

} // namespace
