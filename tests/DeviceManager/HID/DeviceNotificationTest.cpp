// labels: threads
#include "DeviceManager/HID/DeviceNotification.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <stdexcept>

using namespace std::chrono_literals;

namespace {

std::promise<void> s_last;
std::vector<std::wstring> s_seen;
std::vector<std::wstring> s_seenByLateComer;
DeviceNotification* s_listener = nullptr;

void lateComer(eDeviceNotificationEvent, const wchar_t* path) {
    s_seenByLateComer.emplace_back(path);
}

void collect(eDeviceNotificationEvent, const wchar_t* path) {
    s_seen.emplace_back(path);
    if (s_seen.size() == 1) s_listener->Register(&lateComer);
    if (s_seen.back() == L"69") s_last.set_value();
}

void failing(eDeviceNotificationEvent, const wchar_t*) {
    throw std::runtime_error("a faulty listener");
}

/// Without `StartListen` the watcher only passes on what its USB watchers tell.
class DeviceNotificationTest : public testing::Test {
protected:
    std::shared_ptr<HIDAL_DeviceNotification> watcher =
        std::make_shared<HIDAL_DeviceNotification>(nullptr, nullptr);
};

TEST_F(DeviceNotificationTest, KeepsTheNewestEventsAndCallsEverybodyOnce) {
    DeviceNotification listener("Test", DeviceType::UsbRaw, watcher);
    s_listener = &listener;
    EXPECT_EQ(listener.Register(&failing), 0);
    EXPECT_EQ(listener.Register(&collect), 0);
    for (int i = 0; i < 70; ++i)
        watcher->USBRawDeviceNotificationListenerEventHandler(DeviceArrival, std::to_string(i));
    watcher->CSRDeviceNotificationListenerEventHandler(DeviceArrival, "another kind");
    EXPECT_EQ(listener.Init(), 0);
    EXPECT_EQ(listener.Init(), 0);
    ASSERT_EQ(s_last.get_future().wait_for(kWaitLimit), std::future_status::ready);
    listener.Deinit();
    EXPECT_EQ(s_seen.size(), 64u);
    EXPECT_EQ(s_seen.front(), L"6");
    EXPECT_EQ(s_seenByLateComer.at(0), L"6") << "registered during the delivery";
}

TEST_F(DeviceNotificationTest, AnswersForItsCallbacksAndPaths) {
    auto listener = std::make_unique<DeviceNotification>("Test", DeviceType::Hid, watcher);
    EXPECT_EQ(listener->Register(nullptr), 4);
    EXPECT_EQ(listener->Unregister(&collect), 2);
    EXPECT_EQ(listener->Register(&collect), 0);
    EXPECT_EQ(listener->Register(&collect), 3);
    EXPECT_EQ(listener->Unregister(&collect), 0);

    watcher->CSRDeviceNotificationListenerEventHandler(DeviceArrival, "chip");
    watcher->USBRawDeviceNotificationListenerEventHandler(DeviceArrival, "usb");
    EXPECT_TRUE(listener->HasArrived(L"chip"));
    EXPECT_FALSE(listener->HasArrived(L"usb"));
    EXPECT_FALSE(listener->HasArrived(nullptr));
    watcher->CSRDeviceNotificationListenerEventHandler(DeviceRemoval, "chip");
    EXPECT_FALSE(listener->HasArrived(L"chip"));
    watcher.reset();
    EXPECT_FALSE(listener->HasArrived(L"chip")) << "outlives the watcher";
}

TEST_F(DeviceNotificationTest, ALoosePlugDoesNotKeepOtherDevicesWaiting) {
    const VirtualBus socket;
    ASSERT_TRUE(watcher->StartListen());
    VirtualDevice::Description description = VirtualDevice::standard();
    VirtualDevice loose(description);
    for (int i = 0; i < 20; ++i) {
        loose.plug();
        loose.unplug();
    }
    description.productId = 0x0C10;
    VirtualDevice other(description);
    other.plug();
    const auto start = std::chrono::steady_clock::now();
    const auto elapsed = [&] { return std::chrono::steady_clock::now() - start; };
    EXPECT_TRUE(eventually([&] { return watcher->IsDeviceAttached(other.path()); }));
    EXPECT_LT(elapsed(), 5s);
}

} // namespace
