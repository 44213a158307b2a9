#include "DeviceManager/Manager/NotificationManager.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <string>

namespace {

struct Listener : INotificationManagerIntEvents {
    void onFirmwareUpdateStarting() override {
        calls += 's';
        if (starting) starting();
    }
    void onFirmwareUpdateEnded() override { calls += 'e'; }

    std::string calls;
    std::function<void()> starting;
};

TEST(NotificationManager, TellsEachListenerOnceAndSurvivesFailures) {
    NotificationManager manager;
    manager.firmwareUpdateStarting();

    Listener failing, late, other;
    EXPECT_EQ(manager.registerForNotificationEvents(nullptr), 1);
    EXPECT_EQ(manager.registerForNotificationEvents(&failing), 0);
    EXPECT_EQ(manager.registerForNotificationEvents(&failing), 1);
    EXPECT_EQ(manager.registerForNotificationEvents(&other), 0);
    failing.starting = [&] {
        manager.registerForNotificationEvents(&late);
        throw std::runtime_error("failing listener");
    };
    manager.firmwareUpdateStarting();
    manager.firmwareUpdateEnded();
    EXPECT_EQ(failing.calls, "se");
    EXPECT_EQ(other.calls, "se");
    EXPECT_EQ(late.calls, "e"); // registered while the first event was on its way

    EXPECT_EQ(manager.unregisterForNotificationEvents(&other), 0);
    EXPECT_EQ(manager.unregisterForNotificationEvents(&other), 1);
    manager.firmwareUpdateEnded();
    EXPECT_EQ(other.calls, "se");
}

} // namespace
