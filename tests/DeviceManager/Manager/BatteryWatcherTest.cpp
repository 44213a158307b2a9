// labels: threads
#include "DeviceManager/Manager/BatteryWatcher.h"
#include "Api/Devices/IHostCommandOption.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/WqIds.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr uint16_t kAdapter = 0x02ED;
constexpr uint16_t kTellsOnlyItsLevel = 0x0ABC;

std::atomic<int> g_talkTime = 660;
std::atomic<bool> g_losesNextLevel = false;
std::atomic<bool> g_isHeadsetNear = true;
std::atomic<IDevice*> g_scanningAdapter; ///< the object that was last asked what is connected

/// Has a battery. An adapter reaches a headset while that is near.
class BatteryCommand : public BaseHostCommand, public IHostCommandOption {
public:
    explicit BatteryCommand(IDevice* device) : BaseHostCommand(device), m_attached(device) {}
    bool isSupported(FeatureType feature) const override {
        return feature == FEATURE_TYPE_BATTERY_LEVEL || BaseHostCommand::isSupported(feature);
    }
    DMResult getBatteryLevel(BatteryLevel& level) const override {
        const bool isLost = g_losesNextLevel.exchange(false);
        level = isLost ? BATTERY_LEVEL_EMPTY : BATTERY_LEVEL_MEDIUM;
        return isLost ? DM_RESULT_FAIL : DM_RESULT_SUCCESS;
    }
    using BaseHostCommand::getBatteryInfo;
    DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging, BatteryLevel*,
                            int*, int*) const override {
        if (m_attached->getProductID() == kTellsOnlyItsLevel) return DM_RESULT_NOT_SUPPORTED;
        *status = BT_BATTERY_STATUS_HIGH;
        *talkTime = g_talkTime;
        *charging = BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING;
        return DM_RESULT_SUCCESS;
    }
    DMResult setOption(CommandOption option, int) override {
        if (option != COMMAND_OPTION_CONNECTED_DEVICES || m_attached->getProductID() != kAdapter)
            return DM_RESULT_FAIL;
        g_scanningAdapter = m_attached;
        if (!g_isHeadsetNear) return DM_RESULT_SUCCESS;
        return extensionOf(*m_attached)
            .ConnectedDisconnectedDeviceEvent(new FakeAddress(m_attached, "h", true), true);
    }
    DMResult getOption(CommandOption, int*, short, short*) override { return DM_RESULT_FAIL; }

private:
    IDevice* const m_attached;
};

struct Listener : IBatteryWatcherListener {
    void OnBatteryEvent() override { onEvent(); }
    std::function<void()> onEvent;
};

class BatteryWatcherTest : public ::testing::Test {
protected:
    BatteryWatcherTest() {
        devices.manager->AddBehaveHC(L"BaseHostCommand",
                                     [](IDevice* device) { return new BatteryCommand(device); });
    }

    static VirtualDevice::Description unit(uint16_t productId, const char* serialNumber = "") {
        VirtualDevice::Description description = VirtualDevice::standard();
        description.productId = productId;
        description.serialNumber = serialNumber;
        description.descriptor = DescriptorBuilder(0xFFA0, 3)
                                     .buttons(DescriptorBuilder::Input, 1, {0xB7, 0x80})
                                     .buttons(DescriptorBuilder::Output, 2, {0x8D, 0x8F})
                                     .build();
        return description;
    }

    eBatteryWatcherStatus read(const VirtualDevice& device, IConnectedDeviceAddress* child = nullptr) {
        return watcher.GetDeviceWatcherData(device.path().c_str(), data, child);
    }
    bool becomes(eBatteryWatcherStatus status, const VirtualDevice& device,
                 IConnectedDeviceAddress* child = nullptr) {
        return eventually([&] { return read(device, child) == status; });
    }

    ManagedDevices devices;
    NotificationManager notifications;
    BatteryWatcher watcher{devices.manager, &notifications};
    BatteryWatcherData data;
};

TEST_F(BatteryWatcherTest, FollowsTheAttachedHeadset) {
    VirtualDevice headset(unit(0x0147));
    watcher.Init({});
    EXPECT_EQ(read(headset), BATTERY_WATCHER_NO_DATA);
    headset.plug();
    ASSERT_TRUE(becomes(BATTERY_WATCHER_OK, headset));
    EXPECT_EQ(data.batteryPercent, 50);
    EXPECT_EQ(data.talkTimeH, 11);
    EXPECT_TRUE(data.isCharging);

    // A listener may ask for the data, whether the device or the timer made the event.
    Listener listener;
    std::atomic<int> talkTime = -1;
    listener.onEvent = [&] {
        BatteryWatcherData fresh;
        watcher.GetDeviceWatcherData(headset.path().c_str(), fresh, nullptr);
        talkTime = fresh.batteryLife;
    };
    const auto waitForTalkTime = [&](int minutes) {
        EXPECT_TRUE(eventually([&] { return talkTime == minutes; }));
        return talkTime.load();
    };
    watcher.RegisterListener(&listener);
    headset.send({1, 0x02});
    EXPECT_EQ(waitForTalkTime(660), 660);
    g_talkTime = 0; // due at every tick from the next scan on
    watcher.onSystemResuming();
    EXPECT_EQ(waitForTalkTime(0), 0);
    g_talkTime = 30;
    EXPECT_EQ(waitForTalkTime(30), 30);
    watcher.UnregisterListener(&listener);

    notifications.firmwareUpdateStarting();
    EXPECT_EQ(read(headset), BATTERY_WATCHER_NO_DATA);
    watcher.onCallControlChanged(false);
    notifications.firmwareUpdateEnded();
    EXPECT_EQ(read(headset), BATTERY_WATCHER_NO_DATA);
    watcher.onCallControlChanged(true);
    EXPECT_EQ(read(headset), BATTERY_WATCHER_OK);
    headset.unplug();
    EXPECT_TRUE(becomes(BATTERY_WATCHER_NO_DATA, headset));

    watcher.Exit();
    watcher.Init({.callControl = true, .updatesOnly = true});
    headset.plug();
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(read(headset), BATTERY_WATCHER_NO_DATA);
}

TEST_F(BatteryWatcherTest, AsksAgainForALevelThatCannotBeRead) {
    VirtualDevice headset(unit(kTellsOnlyItsLevel));
    g_losesNextLevel = true;
    watcher.Init({});
    headset.plug();
    ASSERT_TRUE(becomes(BATTERY_WATCHER_OK, headset));
    EXPECT_EQ(data.batteryLevel, BATTERY_LEVEL_MEDIUM);
}

TEST_F(BatteryWatcherTest, FollowsAHeadsetThatIsSilentAtFirst) {
    VirtualWqDevice late(VirtualWq::Model::display());
    late.wq().addFault({});
    ArrivalRecorder arrivals;
    devices.manager->registerCallback(&arrivals);
    late.plug();
    ASSERT_EQ(arrivals.arrivals(1).size(), 1);
    devices.manager->unregisterCallback(&arrivals);
    watcher.Init({}); // and asks the device before it is asked here
    const auto status = [&] { return watcher.GetDeviceWatcherData(late.path().c_str(), data, nullptr); };
    EXPECT_EQ(status(), BATTERY_WATCHER_NO_DATA);
    late.wq().clearFaults();
    EXPECT_TRUE(eventually([&] { return status() == BATTERY_WATCHER_OK; }));
}

TEST_F(BatteryWatcherTest, FollowsASpeakerphoneWithoutItsPhone) {
    VirtualWq::Model model = VirtualWq::Model::display();
    auto& settings = model.nodes[VirtualWq::kRoot].settings;
    settings.push_back({0x0C00, {}});
    settings.push_back({0x0C04, {0, 1, 2, 0, 1, 3}}); // port 2 is for a phone
    VirtualWqDevice speakerphone(std::move(model));
    watcher.Init({});
    speakerphone.plug();
    EXPECT_TRUE(eventually([&] {
        return watcher.GetDeviceWatcherData(speakerphone.path().c_str(), data, nullptr) == BATTERY_WATCHER_OK;
    }));
}

TEST_F(BatteryWatcherTest, KnowsWhetherTheHeadsetOfABaseCharges) {
    constexpr uint8_t kUndocked = 0xD0;
    VirtualWqDevice base(VirtualWq::Model::base());
    watcher.Init({});
    base.plug();
    const auto becomes = [&](bool isCharging) {
        return eventually([&] {
            return watcher.GetDeviceWatcherData(base.path().c_str(), data, nullptr) == BATTERY_WATCHER_OK &&
                   data.isCharging == isCharging;
        });
    };
    EXPECT_TRUE(becomes(false));
    base.type("dock");
    EXPECT_TRUE(becomes(true));
    base.hid().setFeature(kUndocked, 1); // The headset itself says nothing yet.
    base.hid().press(kUndocked);
    EXPECT_TRUE(becomes(false));

    BatteryWatcher later{devices.manager, &notifications};
    later.Init({});
    EXPECT_TRUE(eventually([&] {
        later.GetDeviceWatcherData(base.path().c_str(), data, nullptr);
        return data.chargingStatus == BT_CHARGING_STATUS_NOT_CONNECTED;
    }));
}

/// Its listeners ask for the data again with each event.
TEST_F(BatteryWatcherTest, AHeadsetThatChargesOutsideItsDockIsNoEndlessNews) {
    constexpr uint8_t kUndocked = 0xD0;
    VirtualWq::Model model = VirtualWq::Model::display(); // has a battery of its own
    model.inputButtons.push_back(kUndocked);
    model.featureButtons[kUndocked] = true;
    for (VirtualWq::Setting& setting : model.nodes.begin()->second.settings)
        if (setting.id == VirtualWq::Id::kBattery) setting.value = {4, 5, true, 0, 0, 0};
    VirtualWqDevice headset(model, 0x0159);
    std::atomic<int> events = 0;
    Listener listener;
    listener.onEvent = [&] {
        BatteryWatcherData fresh;
        watcher.GetDeviceWatcherData(headset.path().c_str(), fresh, nullptr);
        ++events;
    };
    watcher.RegisterListener(&listener);
    watcher.Init({});
    headset.plug();
    ASSERT_TRUE(eventually([&] {
        return watcher.GetDeviceWatcherData(headset.path().c_str(), data, nullptr) == BATTERY_WATCHER_OK &&
               data.isCharging;
    }));
    const int before = events;
    headset.hid().press(kUndocked);
    ASSERT_TRUE(eventually([&] { return events > before; }));
    EXPECT_TRUE(eventually([&] {
        const int seen = events;
        std::this_thread::sleep_for(200ms);
        return events == seen;
    }));
    watcher.UnregisterListener(&listener);
}

TEST_F(BatteryWatcherTest, ANewLevelOutdatesTheTalkTime) {
    VirtualDevice headset(Family::device(0x0416)); // tells its talk time only when asked
    watcher.Init({});
    headset.plug();
    ASSERT_TRUE(eventually([&] {
        headset.send(Family::answer("ODP,01,1000,022,31005"));
        return read(headset) == BATTERY_WATCHER_OK;
    }));
    EXPECT_EQ(data.batteryLife, 100);
    headset.setFeature({0x80, BATTERY_LEVEL_LOW});
    headset.send(Family::buttons({0x80}));
    EXPECT_TRUE(eventually(
        [&] { return read(headset) == BATTERY_WATCHER_OK && data.batteryLevel == BATTERY_LEVEL_LOW; }));
    EXPECT_EQ(data.batteryLife, 0);
    EXPECT_EQ(data.batteryPercent, 0);
    EXPECT_EQ(data.batteryLevelSpecific, 25);
}

TEST_F(BatteryWatcherTest, TellsWhenWatchingBeginsAndEnds) {
    VirtualDevice headset(unit(kTellsOnlyItsLevel));
    g_losesNextLevel = true; // the next tick brings it
    Listener listener;
    std::atomic<eBatteryWatcherStatus> status = BATTERY_WATCHER_NOT_FOUND;
    listener.onEvent = [&] {
        BatteryWatcherData fresh;
        status = watcher.GetDeviceWatcherData(headset.path().c_str(), fresh, nullptr);
    };
    watcher.RegisterListener(&listener);
    watcher.Init({});
    headset.plug();
    EXPECT_TRUE(eventually([&] { return status == BATTERY_WATCHER_OK; }));
    watcher.onCallControlChanged(false);
    EXPECT_TRUE(eventually([&] { return status == BATTERY_WATCHER_NO_DATA; }));
    watcher.onCallControlChanged(true);
    EXPECT_TRUE(eventually([&] { return status == BATTERY_WATCHER_OK; }));
    watcher.UnregisterListener(&listener);
}

TEST_F(BatteryWatcherTest, PrefersTheAdapterOverTheCable) {
    // The same headset, on a cable and over Bluetooth, and another one of the same product.
    VirtualDevice adapter(unit(kAdapter)), headset(unit(0x0166, "0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A"));
    VirtualDevice::Description second = unit(0x0166, "0B0B0B0B0B0B0B0B0B0B0B0B0B0B0B0B");
    second.locationId = 0; // listed first
    VirtualDevice other(second);
    const auto headsetComes = [](bool isNear) {
        g_isHeadsetNear = isNear;
        IDevice* const scanning = g_scanningAdapter;
        extensionOf(*scanning).ConnectedDisconnectedDeviceEvent(new FakeAddress(scanning, "h"), isNear);
    };
    watcher.Init({});
    headset.plug();
    other.plug();
    ASSERT_TRUE(becomes(BATTERY_WATCHER_OK, headset) && becomes(BATTERY_WATCHER_OK, other));
    adapter.plug();
    ASSERT_TRUE(becomes(BATTERY_WATCHER_NO_DATA, headset));
    EXPECT_EQ(read(other), BATTERY_WATCHER_OK);
    FakeAddress address(g_scanningAdapter, "h");
    IConnectedDevice* child = nullptr;
    extensionOf(*g_scanningAdapter).getConnectedDevice(&address, &child);
    dynamic_cast<FakeConnectedDevice&>(*child).getConnectedDeviceEvents().fire(
        &IConnectedDeviceCallback::onHeadsetStateChanged,
        HeadsetStateEventArgs{.state = HEADSET_STATE_BATTERY_INFO, .batteryStatus = BT_BATTERY_STATUS_FULL});
    EXPECT_EQ(read(adapter, &address), BATTERY_WATCHER_OK);
    EXPECT_EQ(data.batteryLevel, BATTERY_LEVEL_FULL);

    headsetComes(false);
    EXPECT_TRUE(becomes(BATTERY_WATCHER_OK, headset));
    headsetComes(true);
    EXPECT_TRUE(becomes(BATTERY_WATCHER_NO_DATA, headset));
    EXPECT_EQ(read(adapter, &address), BATTERY_WATCHER_OK);
    EXPECT_EQ(data.batteryLevel, BATTERY_LEVEL_EMPTY) << "the last headset's";

    g_isHeadsetNear = false;
    watcher.onSystemResuming();
    EXPECT_EQ(read(headset), BATTERY_WATCHER_OK);
    headsetComes(true);
    EXPECT_TRUE(becomes(BATTERY_WATCHER_NO_DATA, headset));
    adapter.unplug();
    EXPECT_TRUE(becomes(BATTERY_WATCHER_OK, headset));
    EXPECT_EQ(read(adapter, &address), BATTERY_WATCHER_NO_DATA);
    watcher.Exit();
    EXPECT_EQ(FakeConnectedDevice::alive, 0);
}

} // namespace
