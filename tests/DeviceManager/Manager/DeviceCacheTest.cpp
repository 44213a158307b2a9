// labels: threads
#include "DeviceManager/Manager/DeviceCache.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <set>

using namespace std::chrono_literals;

namespace {

TEST(DeviceCache, KnowsAttachedDevicesAndThoseBehindThem) {
    ManagedDevices devices;
    VirtualDevice headset(VirtualDevice::standard());
    {
        ArrivalRecorder arrivals; // told late, its arrival would bring the device back after a removal below
        devices.manager->registerCallback(&arrivals);
        headset.plug();
        ASSERT_EQ(arrivals.arrivals(1).size(), 1u);
        devices.manager->unregisterCallback(&arrivals);
    }
    const std::wstring path = headset.path();
    const auto open = [&] {
        IDevice* device = nullptr;
        devices.manager->getDevice(path.c_str(), &device);
        return device;
    };
    {
        DeviceCache cache(devices.manager);
        cache.waitForAttached();
        ASSERT_TRUE(cache.GetCachedDevice(0x0ABC));
        // A second object for the same path is refused, and released.
        cache.onDeviceAdded(open(), path.c_str());
        EXPECT_EQ(cache.GetCachedDevicesInfo().size(), 1u);

        const CachedDeviceInfo info = *cache.GetCachedDevice(path);
        EXPECT_EQ(info.productName, L"Virtual device");
        EXPECT_EQ(info.serialNumber, L"D0001");
        EXPECT_EQ(info.firmware.usbFW, L"100");
        EXPECT_FALSE(info.firmware.tuningFW);
        EXPECT_FALSE(cache.GetCachedDevice(L"hid_device" + path.substr(10)));
        EXPECT_FALSE(cache.GetCachedDevice(0x0ABD));
        cache.onDeviceRemoved(path.c_str());
        EXPECT_TRUE(cache.GetCachedDevicesInfo().empty());

        IDevice* const base = open();
        cache.onDeviceAdded(base, path.c_str());
        ASSERT_TRUE(eventually([&] { return cache.GetCachedDevice(path).has_value(); }));
        const auto tell = [&](const char* route, bool connected) {
            extensionOf(*base).ConnectedDisconnectedDeviceEvent(new FakeAddress(base, route), connected);
        };
        const auto connected = [&] { return cache.GetCachedDevice(path)->connectedDevices; };
        for (const char* const route : {"a", "b", "a"})
            tell(route, true);
        ASSERT_TRUE(eventually([&] { return connected().size() == 2; }));
        const CachedConnectedDeviceInfo child = connected().begin()->second;
        EXPECT_EQ(child.productName, L"Headset a");
        EXPECT_EQ(child.serialNumber, L"0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a");
        EXPECT_EQ(child.firmware.usbFW, L"1.2");
        tell("a", false);
        ASSERT_TRUE(eventually([&] { return connected().size() == 1; }));
        EXPECT_EQ(connected().begin()->second.productName, L"Headset b");

        // What connects while the device leaves must not touch the released device.
        for (int i = 0; i < 20; ++i)
            tell(std::to_string(i).c_str(), true);
        cache.onDeviceRemoved(path.c_str());
        EXPECT_FALSE(cache.GetCachedDevice(path));
    }
    devices.stop();
    EXPECT_EQ(FakeConnectedDevice::alive, 0);
}

TEST(DeviceCache, ReadsEachHeadsetOfABaseAnew) {
    const ManagedDevices devices(4);
    const DeviceCache cache(devices.manager);
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    const auto behindIt = [&] {
        std::set<int> productIds;
        for (const CachedDeviceInfo& attached : cache.GetCachedDevicesInfo())
            for (const auto& [key, device] : attached.connectedDevices)
                productIds.insert(device.productId);
        return productIds;
    };
    constexpr int kPhone = 0; // has no product id
    base.plug();
    EXPECT_TRUE(eventually([&] { return behindIt() == std::set{kPhone, 0x0C19}; }));
    base.type("headset off");
    EXPECT_TRUE(eventually([&] { return behindIt().empty(); }));
    base.wq().setValue(0x0A02, {0x0A, 0xBE}, 0x20000000);
    base.type("headset on");
    EXPECT_TRUE(eventually([&] { return behindIt() == std::set{kPhone, 0x0ABE}; }));
}

} // namespace
