// labels: threads
#include "CallManager/Sessions/ActiveDeviceProxy.h"
#include "CallManager/Sessions/SessionDevices.h"
#include "tests/CallManager/CallManagerFixture.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

namespace {

using Proxy = std::unique_ptr<IDevice, IDisposableDeleter>;

class ActiveDevice : public CallManagerTest {
protected:
    Proxy proxy(SMResult expected, const std::function<SMResult(IDevice**)>& get) {
        IDevice* device = nullptr;
        EXPECT_EQ(get(&device), expected);
        return Proxy(device);
    }
    Proxy active() {
        return proxy(SM_RESULT_SUCCESS,
                     [this](IDevice** out) { return SessionDevices::getActiveDevice(manager, out); });
    }
    Proxy at(const wchar_t* path, SMResult expected) {
        return proxy(expected, [=, this](IDevice** out) {
            return SessionDevices::getDeviceForPath(manager, path, out);
        });
    }
};

TEST_F(ActiveDevice, FollowsTheActiveDevice) {
    const Proxy device = active(), second = at(L"W", SM_RESULT_FAIL);
    wchar_t name[32] = L"untouched";
    EXPECT_EQ(device->getProductID(), -1);
    EXPECT_EQ(device->getProductName(name, 32), DM_RESULT_FAIL);
    EXPECT_STREQ(name, L"untouched");
    EXPECT_FALSE(device->isAttached());

    const auto v = plug(L"V", 0x0C10), w = plug(L"W", 0x0C11);
    EXPECT_EQ(device->getProductID(), 0x0C10);
    EXPECT_EQ(second->getProductID(), 0x0C11);
    EXPECT_TRUE(second->isAttached());
    at(L"V", SM_RESULT_SUCCESS);
    devices.unplug(v);
    EXPECT_EQ(device->getProductID(), 0x0C11);
    EXPECT_EQ(v->objects, 0) << "the proxy let it go when it reached the next one";
}

/// A client that still uses the listener of an unplugged headset must not reach freed memory.
TEST_F(ActiveDevice, HandedOutObjectsOutliveTheUnplugging) {
    const auto v = plug(L"V");
    Proxy device = active();
    IDeviceListener* listener = nullptr;
    ASSERT_EQ(device->getDeviceListener(&listener), DM_RESULT_SUCCESS);
    devices.unplug(v);
    EXPECT_FALSE(device->isAttached());
    EXPECT_EQ(listener->ring(false), DM_RESULT_SUCCESS);
    device.reset();
    EXPECT_EQ(v->objects, 0);
}

/// A device's listeners run on its report thread, for which an unplugging waits.
TEST_F(ActiveDevice, MayBeUsedInTheDevicesOwnCallbacks) {
    struct Client : IDeviceListenerCallback {
        explicit Client(const std::function<void()>& action) : work(action) {}
        void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override { work(); }
        void onHeadsetStateChanged(const DeviceListenerEventArgs&) override {}
        void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
        void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
        void onATDStateChanged(const DeviceListenerEventArgs&) override {}
        const std::function<void()> work;
    };
    const auto v = plug(L"V");
    const Proxy device = active();
    std::atomic<int> asked = 0;
    Client client([&] {
        device->getProductID();
        calls(); // the main lock, too
        ++asked;
    });
    v->subscribe(&client);
    std::jthread presses([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            v->press(HEADSET_BUTTON_MUTE);
    });
    for (int round = 0; round < 100 || asked < 10; ++round) {
        devices.unplug(v);
        devices.plug(v);
    }
    presses.request_stop();
    presses.join();
    v->unsubscribe(&client);
}

TEST_F(ActiveDevice, ChoosesTheActiveDevice) {
    EXPECT_EQ(SessionDevices::getActiveDevice(manager, nullptr), SM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(SessionDevices::SetActiveDevice(nullptr, L"V"), SM_RESULT_FAIL);
    plug(L"V");
    plug(L"W");
    EXPECT_EQ(SessionDevices::SetActiveDevice(manager, L"W"), SM_RESULT_SUCCESS);
    EXPECT_TRUE(manager->isActiveDevice(L"W"));
    EXPECT_EQ(SessionDevices::SetActiveDevice(manager, L"gone"), SM_RESULT_FAIL);
    EXPECT_TRUE(manager->isActiveDevice(L"W"));
}

} // namespace
