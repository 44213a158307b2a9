// labels: threads
#include "Portico/PatientWaits.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/ManagedDevices.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

struct Listener : IConnectedDeviceCallback {
    void onConnected(IConnectedDeviceAddress* const& address) override { add("+", address); }
    void onDisconnected(IConnectedDeviceAddress* const& address) override { add("-", address); }
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    void add(const char* kind, IConnectedDeviceAddress* address) {
        {
            const std::lock_guard lock(mutex);
            events.push_back(kind + dynamic_cast<FakeAddress&>(*address).route());
        }
        changed.notify_all();
        if (onEvent) onEvent();
    }
    std::vector<std::string> wait(size_t count) {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, kWaitLimit, [&] { return events.size() >= count; });
        return events;
    }

    std::function<void()> onEvent;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> events;
};

class ConnectedDevicesTest : public ::testing::Test {
protected:
    ConnectedDevicesTest() {
        ArrivalRecorder arrivals;
        m_devices.manager->registerCallback(&arrivals);
        m_unit.plug();
        const auto arrived = arrivals.arrivals(1);
        m_devices.manager->unregisterCallback(&arrivals);
        if (arrived.empty()) throw std::runtime_error("the device did not arrive");
        m_devices.manager->getDevice(arrived[0].path.c_str(), &base);
        extension = &extensionOf(*base);
        extension->registerCallback(&listener);
    }
    ~ConnectedDevicesTest() override { EXPECT_EQ(FakeConnectedDevice::alive, 0); }

    DMResult send(const char* route, bool connected, bool enumerated = false) {
        auto* const address = new FakeAddress(base, route, enumerated);
        const DMResult result = extension->ConnectedDisconnectedDeviceEvent(address, connected);
        if (result != DM_RESULT_SUCCESS) address->Release();
        return result;
    }
    IConnectedDevice* get(const char* route) {
        FakeAddress address(base, route);
        IConnectedDevice* device = nullptr;
        extension->getConnectedDevice(&address, &device);
        return device;
    }

    Listener listener; ///< outlives the thread that calls it
    ManagedDevices m_devices;
    VirtualDevice m_unit{VirtualDevice::standard()};
    IDevice* base = nullptr;
    IDeviceExtInternal* extension = nullptr;
};

TEST_F(ConnectedDevicesTest, KeepsTheListAndTellsInOrder) {
    IConnectedDeviceGroup* group = nullptr;
    EXPECT_EQ(extension->getConnectedDevices(&group), 4);
    EXPECT_EQ(group, nullptr);
    EXPECT_EQ(extension->getAllConnectedDevices(), 1); // this device has nothing behind it to ask for
    EXPECT_EQ(send("a", false), 4);
    EXPECT_EQ(extension->ConnectedDisconnectedDeviceEvent(nullptr, true), 3);
    EXPECT_EQ(send("a", true, true), 0);
    EXPECT_EQ(send("b", true), 0);
    EXPECT_THAT(listener.wait(2), testing::ElementsAre("+a", "+b"));

    IConnectedDevice* const a = get("a");
    ASSERT_NE(a, nullptr);
    EXPECT_EQ(get("a"), a);
    for (const char* const route : {"a1", "a2", "b", "i"})
        get(route);
    ASSERT_EQ(extension->getConnectedDevices(&group), 0);
    EXPECT_EQ(group->numDevices(), 5);
    EXPECT_EQ(group->getConnectedDevice(), a);
    EXPECT_EQ(group->numDevices(), 4);
    group->Release();

    EXPECT_EQ(send("i1", true), 0); // hangs on a port that does not matter
    EXPECT_EQ(send("b", false), 0);
    EXPECT_THAT(listener.wait(3), testing::ElementsAre("+a", "+b", "-b"));

    FakeAddress subtree(base, "a");
    EXPECT_EQ(extension->RemoveConnectedDeviceSubtree(&subtree, true), 0);
    EXPECT_EQ(FakeConnectedDevice::alive, 2);

    base->Release();
    EXPECT_THAT(listener.wait(5), testing::ElementsAre("+a", "+b", "-b", "-b", "-i"));
}

TEST_F(ConnectedDevicesTest, ReleasedDeviceGetsNoMoreEvents) {
    extension->PreRelease();
    EXPECT_EQ(send("a", true), 1);
    EXPECT_EQ(get("a"), nullptr);
    base->Release();

    IDevice* other = nullptr;
    m_devices.manager->getDevice(m_unit.path().c_str(), &other);
    std::swap(base, other);
    extension = &extensionOf(*base);
    extension->registerCallback(&listener);
    send("late", true, true); // waits half a second before it is told
    base->Release();
    m_devices.stop();
    EXPECT_TRUE(listener.events.empty());
}

TEST_F(ConnectedDevicesTest, DeviceStaysAliveWhileItsEventIsDelivered) {
    std::atomic<int> productId = 0;
    listener.onEvent = [&] {
        IDevice* const device = base;
        std::thread([device] { device->Release(); }).join();
        productId = device->getProductID();
    };
    send("a", true);
    listener.wait(1);
    m_devices.stop(); // destroys what was kept
    EXPECT_EQ(productId, 0x0ABC);
}

TEST_F(ConnectedDevicesTest, ListsForOutsideCallers) {
    EXPECT_TRUE(GetConnectedDevices(nullptr).empty());
    EXPECT_TRUE(GetConnectedDevices(base).empty()); // after 5 seconds
    const Platform::PatientWaits patience;
    std::thread reports([this] {
        std::this_thread::sleep_for(50ms);
        send("a", true);
    });
    EXPECT_EQ(GetConnectedDevices(base).size(), 1u);
    reports.join();
    base->Release();
}

} // namespace
