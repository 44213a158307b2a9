// labels: threads
#include "Api/Devices/IDeviceListener.h"
#include "DeviceManager/HID/HidAccess.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

class DeviceManagerTest : public ::testing::Test {
protected:
    explicit DeviceManagerTest(int clockFactor = 20) : devices(clockFactor) {
        devices.manager->registerCallback(&first);
    }
    ~DeviceManagerTest() override { devices.manager->unregisterCallback(&first); }

    static VirtualDevice::Description unit(uint16_t productId, uint32_t location, const char* serial = "") {
        VirtualDevice::Description description = VirtualDevice::standard();
        description.productId = productId;
        description.locationId = location;
        description.serialNumber = serial;
        return description;
    }

    ManagedDevices devices;
    ArrivalRecorder first, second;
};

struct ButtonRecorder : IDeviceListenerCallback {
    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override {
        buttons.push_back(args.headsetButton);
        hasHeard = true;
    }
    void onHeadsetStateChanged(const DeviceListenerEventArgs&) override {}
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

    std::vector<int> buttons;
    std::atomic<bool> hasHeard = false;
};

TEST_F(DeviceManagerTest, EachListenerGetsADeviceOfItsOwnThatWorks) {
    ASSERT_EQ(devices.manager->registerCallback(&second), 0);
    EXPECT_EQ(devices.manager->registerCallback(&second), 1);
    VirtualDevice headset(VirtualDevice::standard());
    const Platform::TimePoint plugged = Platform::now();
    headset.plug();

    const auto one = first.arrivals(1), other = second.arrivals(1);
    EXPECT_GE(Platform::now() - plugged, 800ms) << "before that it may not answer";
    ASSERT_EQ(one.size(), 1u);
    ASSERT_EQ(other.size(), 1u);
    EXPECT_NE(one[0].device, other[0].device);
    EXPECT_EQ(one[0].path, L"HID_Device:vid_047f_pid_0abc_lid_1100000_pu_03_pup_65440");
    EXPECT_EQ(other[0].path, one[0].path);

    IDeviceListener* listener = nullptr;
    ASSERT_EQ(one[0].device->getDeviceListener(&listener), 0);
    ButtonRecorder recorder;
    listener->registerCallback(&recorder);
    ASSERT_TRUE(one[0].device->attach());
    headset.send({1, 0x01});
    headset.send({1, 0x01});
    headset.send({1, 0x00});
    EXPECT_TRUE(eventually([&] { return recorder.hasHeard.load(); }));
    std::this_thread::sleep_for(300ms); // for a second press, which must not come
    one[0].device->detach();
    listener->unregisterCallback(&recorder);
    EXPECT_THAT(recorder.buttons, testing::ElementsAre(7));

    headset.unplug();
    EXPECT_THAT(first.removals(1), testing::ElementsAre(one[0].path));
    EXPECT_EQ(second.removals(1).size(), 1u);
    EXPECT_EQ(devices.manager->unregisterCallback(&second), 0);
    EXPECT_EQ(devices.manager->unregisterCallback(&second), 1);

    VirtualBus::power('S');
    VirtualBus::power('W');
    EXPECT_TRUE(eventually([&] { return first.resumed != 0; }));
    EXPECT_EQ(first.suspended, 1);
    EXPECT_EQ(first.resumed, 1);
    EXPECT_EQ(second.resumed, 0);
}

TEST_F(DeviceManagerTest, KeepsDevicesBackDuringAnUpdate) {
    DeviceManager& manager = *devices.manager;
    manager.registerCallback(&second);
    manager.issueAPB(0x0ABC, nullptr);
    manager.issueAPB(0x0ABC, L"C");
    VirtualDevice a(unit(0x0ABC, 0x0A, "A")), b(unit(0x0ABC, 0x0B, "B")), c(unit(0x0ABC, 0x0C, "C"));
    VirtualDevice other(unit(0x0ABD, 0x0D));
    for (VirtualDevice* const device : {&a, &b, &c, &other})
        device->plug();
    ASSERT_EQ(first.arrivals(1).size(), 1u);
    EXPECT_EQ(first.arrivals(1)[0].path, other.path());

    b.unplug();
    EXPECT_THAT(first.removals(1), testing::ElementsAre(b.path())); // although it was never announced
    manager.cancelAPB(0x0ABC, L"C"); // the product as a whole is still expected
    EXPECT_EQ(first.arrivals(1).size(), 1u);
    const LogCapture log(LogLevelDebug);
    manager.cancelAPB(0x0ABC, L"");
    const auto announced = first.arrivals(3), secondOnes = second.arrivals(3);
    ASSERT_EQ(announced.size(), 3u);
    EXPECT_EQ(announced[1].path, a.path());
    EXPECT_EQ(announced[2].path, c.path());
    ASSERT_EQ(secondOnes.size(), 3u);
    EXPECT_NE(secondOnes[1].device, announced[1].device);
    const std::string path(announced[1].path.begin(), announced[1].path.end());
    EXPECT_EQ(log.count("hidal:hidal_open: path = " + path), 1) << "the first listener gets the held object";
    manager.unregisterCallback(&second);
}

TEST_F(DeviceManagerTest, FindsAttachedDevices) {
    VirtualDevice one(unit(0x0ABC, 1)), two(unit(0x0ABC, 2)), another(unit(0x0ABD, 3));
    for (VirtualDevice* const device : {&one, &two, &another})
        device->plug();
    ASSERT_EQ(first.arrivals(3).size(), 3u);

    DeviceManager& manager = *devices.manager;
    IDevice* found = nullptr;
    EXPECT_EQ(manager.getDevice(0x047F, 0x0ABD, &found), 0);
    EXPECT_EQ(found->getProductID(), 0x0ABD);
    found->Release();
    EXPECT_EQ(manager.getDevice(0x047F, 0x0ABE, &found), 4);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(manager.getDevice(0x047F, nullptr), 3);
    EXPECT_EQ(manager.getDevice(nullptr, &found), 3);
    EXPECT_EQ(manager.getDevice(L"HID_Device:vid_047f_pid_0abc_lid_9_pu_03_pup_65440", &found), 1);
    EXPECT_EQ(manager.getDevice(two.path().c_str(), &found), 0);
    EXPECT_EQ(manager.getDeviceExtension(found, false), manager.getDeviceExtension(found, true));
    found->Release();

    const auto count = [](DMResult result, IDeviceGroup*& group) {
        if (result != DM_RESULT_SUCCESS) return -1;
        const int number = group->numDevices();
        group->getDevice()->Release();
        EXPECT_EQ(group->numDevices(), number - 1);
        group->Release(); // and with it the others
        return number;
    };
    IDeviceGroup* group = nullptr;
    EXPECT_EQ(count(manager.getDevices(&group), group), 3);
    EXPECT_EQ(count(manager.getDevices(0x047F, 0x0ABC, &group), group), 2);
    EXPECT_EQ(count(manager.getHIDDevices(0xFFA0, &group), group), 3);
    EXPECT_EQ(manager.getHIDDevices(0x000C, &group), 4);
    EXPECT_EQ(group, nullptr);
}

TEST_F(DeviceManagerTest, HoldsSomeProductsOpen) {
    const auto timesOpen = [&](uint16_t productId, size_t arrivals) {
        VirtualDevice device(unit(productId, productId));
        device.plug();
        EXPECT_EQ(first.arrivals(arrivals).size(), arrivals);
        const LogCapture log(LogLevelDebug);
        hidal_close(hidal_open(device.path().c_str()));
        int count = 1;
        while (count < 9 && log.count("hidal:hidal_open: Device is already open, reuse it. RefCount = " +
                                      std::to_string(count)) == 0)
            ++count;
        return count;
    };
    const int usual = timesOpen(0xAD04, 1);
    EXPECT_EQ(timesOpen(0xAD03, 2), usual + 1);
}

struct GenericRecorder : IGenericDeviceCallback {
    void onGenericDeviceAdded(IDevice* device, const wchar_t* path) override {
        add(device ? L"?" : L"+", path);
    }
    void onGenericDeviceRemoved(const wchar_t* path) override { add(L"-", path); }
    void onGenericSystemSuspending() override { add(L"suspending", L""); }
    void onGenericSystemResuming() override { add(L"resuming", L""); }
    void onNonCvxDeviceAdded(NonCvxDeviceArgs args) override { add(L"+", args.nameText); }
    void onNonCvxDeviceRemoved(NonCvxDeviceArgs args) override { add(L"-", args.nameText); }

    void add(const std::wstring& kind, const wchar_t* text) { events.push_back(kind + text); }
    std::vector<std::wstring> events;
};

TEST_F(DeviceManagerTest, TellsGenericListenersOfOtherDevices) {
    struct Notifier : INonCvxDeviceNotification {
        explicit Notifier(NonCvxDeviceCallback callback) : tell(std::move(callback)) {}
        int Init() override {
            tell(NonCvxDeviceAdded, device);
            tell(NonCvxDeviceRemoved, device);
            return 0;
        }
        bool getNonCvxDevices(std::vector<NonCvxDeviceInfo>& found) override {
            found.push_back(device);
            return true;
        }
        const NonCvxDeviceInfo device{std::wstring(300, L'n'), L"id", 1, 2};
        const NonCvxDeviceCallback tell;
    };
    DeviceManager& manager = *devices.manager;
    NonCvxDeviceArgs* found = nullptr;
    int32_t count = 0;
    EXPECT_EQ(manager.getNonCvxDevices(&found, count), 1); // nobody watches them

    GenericRecorder listener;
    manager.registerCallback(&listener);
    DeviceManager::HandleUsbRawDeviceNotification(DeviceArrival, L"usb");
    DeviceManager::HandleUsbRawDeviceNotification(DeviceRemoval, L"usb");
    manager.watchNonCvxDevices(
        [](NonCvxDeviceCallback callback) { return std::make_unique<Notifier>(std::move(callback)); });
    const std::wstring name(255, L'n');
    EXPECT_THAT(listener.events, testing::ElementsAre(L"+usb", L"-usb", L"+" + name, L"-" + name));
    manager.unregisterCallback(&listener);

    EXPECT_EQ(manager.getNonCvxDevices(&found, count), 0);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(found[0].nameText, name);
    EXPECT_EQ(found[0].idText, std::wstring(L"id"));
    EXPECT_EQ(found[0].vendorId, 2u);
    delete[] found;
}

TEST_F(DeviceManagerTest, EndsWhileDevicesComeAndGo) {
    constexpr int kRounds = 50;
    devices.manager->unregisterCallback(&first);
    std::atomic<bool> ending = false;
    std::vector<std::thread> plugging;
    for (uint32_t number = 1; number <= 10; ++number)
        plugging.emplace_back([&, number] {
            VirtualDevice device(unit(0x0ABC, number));
            while (!ending) {
                try {
                    device.plug();
                } catch (const std::exception&) {
                    continue; // the bus is closed between two managers
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(20 + 7 * number));
                device.unplug();
            }
        });
    for (int round = 0; round < kRounds; ++round) {
        if (round != 0) devices.start();
        ArrivalRecorder listener;
        devices.manager->registerCallback(&listener);
        // On a loaded machine the others leave before they are announced.
        VirtualDevice staying(unit(0x0ABC, 11));
        staying.plug();
        std::vector<ArrivalRecorder::Arrival> kept;
        EXPECT_TRUE(eventually([&] { return !(kept = listener.arrivals(1)).empty(); })) << round;
        const auto begin = std::chrono::steady_clock::now();
        devices.stop();
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s) << round;
    }
    ending = true;
    for (std::thread& thread : plugging)
        thread.join();
    devices.start();
    devices.manager->registerCallback(&first);
}

class DevicesInRealTime : public DeviceManagerTest {
protected:
    DevicesInRealTime() : DeviceManagerTest(1) {}
};

TEST_F(DevicesInRealTime, ThosePluggedInTogetherSettleTogether) {
    constexpr uint32_t kDevices = 20;
    std::vector<std::unique_ptr<VirtualDevice>> units;
    for (uint32_t number = 0; number < kDevices; ++number) {
        units.push_back(std::make_unique<VirtualDevice>(unit(0x0ABC, 0x100 + number)));
        units.back()->plug();
    }
    const auto allAttached = std::chrono::steady_clock::now();
    const auto arrivals = first.arrivals(kDevices);
    EXPECT_LT(std::chrono::steady_clock::now() - allAttached, kDevices * 800ms / 2);
    ASSERT_EQ(arrivals.size(), kDevices);
    for (size_t next = 1; next < kDevices; ++next)
        EXPECT_LT(arrivals[next - 1].path, arrivals[next].path);
}

} // namespace
