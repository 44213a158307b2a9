// labels: threads
// Settings of first-generation devices, through the device manager and the HID bus.
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"
#include "tools/virtual-headset/Headset.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <future>
#include <latch>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using Failures = DeviceSettingSetter::Failures;

constexpr PID_T kHeadset = 0x0C10;
constexpr PID_T kCindrel = 0x0C13;

class VirtualHeadsetSettings : public testing::Test {
protected:
    VirtualHeadsetSettings() { devices.manager->registerCallback(&arrivals); }
    ~VirtualHeadsetSettings() override { devices.manager->unregisterCallback(&arrivals); }

    /// `connect` throws until the bus listens.
    void plug(const std::function<void()>& connect) {
        ASSERT_TRUE(eventually([&] { return xcptnet(false, [&] { return connect(), true; }); }));
        ASSERT_EQ(arrivals.arrivals(1).size(), 1u);
    }
    static VirtualDevice::Description standardHeadset() {
        VirtualDevice::Description description = VirtualDevice::standard();
        description.productId = kHeadset;
        return description;
    }
    LockState lockOf(NDevSettingId id) { return coordinator.GetDevSetting(kHeadset, id, nullptr).lockState; }

    /// Reads the device's lock word, after it has replaced it by `word`.
    static unsigned lockWord(std::optional<unsigned> word = {}) {
        struct Opened : OwnedDeviceDecorator {
            Opened() : OwnedDeviceDecorator(eProductID{kHeadset}) { device()->attach(); }
        } device;
        if (word) device.HID1_SetFeatureLock(*word);
        return device.HID1_GetFeatureLock().get();
    }

    ManagedDevices devices{1}; // the product's short waits for answers must not run out
    ArrivalRecorder arrivals;
    DeviceSettingsCoordinator coordinator;
    Headset headset{{std::getenv("TESSEL_HID_SOCKET"), kHeadset, [](const std::string&) {}}};
};

TEST_F(VirtualHeadsetSettings, RingTonesAreReadAndWritten) {
    EXPECT_TRUE(coordinator.GetDeviceSettings(kHeadset, nullptr).empty());
    VirtualDevice unit(standardHeadset());
    unit.setFeature({3, 0xE5});
    plug([&] { unit.plug(); });

    std::vector<std::string> tones;
    for (const auto& record : coordinator.GetDevSettings(
             kHeadset, {SETTING_RING_TONE_PSTN, SETTING_EQ, SETTING_RING_TONE_VOIP, SETTING_RING_TONE_MOBILE},
             nullptr))
        tones.push_back(textOf(record));
    EXPECT_EQ(tones, (std::vector<std::string>{"sound2", "sound2", "sound3"}));
    EXPECT_EQ(coordinator.StartDeviceSettings(kHeadset).Set(setting(4, "sound3")), SET_RETURN_SUCCESS);
    EXPECT_TRUE(unit.waitForFeature({3, 0xE9}));
}

TEST_F(VirtualHeadsetSettings, ABadAnswerCostsOnlyItsOwnSetting) {
    constexpr uint8_t kVolumes = 4;
    VirtualDevice unit(standardHeadset());
    unit.setFeature({3, 0xE5});
    plug([&] { unit.plug(); });
    const auto read = [&](VirtualDevice::Report volumes) {
        unit.setFeature(volumes);
        std::vector<int> ids;
        for (const auto& record : coordinator.GetDeviceSettings(kHeadset, nullptr))
            ids.push_back(record.id);
        return ids;
    };
    const std::vector<int> withoutTheFirst = {1, 2, 3, 4, 5, 16, 17};
    for (const auto badAnswer : {HidSocketDevice::Failed, HidSocketDevice::NoAnswer}) {
        unit.spoil(HidSocketDevice::GetFeature, kVolumes, badAnswer);
        EXPECT_EQ(read({kVolumes, 0, 0}), withoutTheFirst) << badAnswer;
    }
    EXPECT_EQ(read({kVolumes, 3 << 2, 0}), withoutTheFirst) << "a level that does not exist";
    EXPECT_EQ(read({kVolumes, 0, 0}).size(), withoutTheFirst.size() + 1);
}

TEST_F(VirtualHeadsetSettings, LocksLieInTheDeviceAndInTheFile) {
    constexpr unsigned kPstnRingTone = 1 << 8;
    plug([&] { headset.plug(); });
    lockWord(kPstnRingTone);
    EXPECT_TRUE(eventually([&] { return lockOf(SETTING_RING_TONE_PSTN) == LOCK_STATE_LOCKED; }));
    EXPECT_EQ(lockOf(SETTING_RING_TONE_VOIP), LOCK_STATE_UNLOCKED);

    EXPECT_EQ(
        coordinator.StartDeviceSettings(kHeadset).GroupSet({setting(5, "sound1", LOCK_STATE_LOCKED)}, false),
        Failures());
    EXPECT_EQ(lockWord(), kPstnRingTone) << "what the headset lacks has not been locked";
    EXPECT_EQ(DeviceSettings::loadswlocks(kHeadset),
              (DeviceSettings::Locks{SETTING_RING_TONE_PSTN, SETTING_RING_TONE_MOBILE}));
    const std::vector<NDevSettingId> shown = coordinator.StartDeviceSettings(kHeadset).getLocked();
    EXPECT_EQ(shown,
              (std::vector<NDevSettingId>{SETTING_RING_TONE_PSTN, SETTING_RING_TONE_MOBILE, SETTING_TWA,
                                          SETTING_ANTI_STARTLE, SETTING_G616, SETTING_TWA_PERIOD}));
    EXPECT_EQ(lockOf(SETTING_RING_TONE_MOBILE), LOCK_STATE_LOCKED);
}

TEST_F(VirtualHeadsetSettings, TwoThreadsLockOneSettingEach) {
    plug([&] { headset.plug(); });
    std::latch bothHaveReadTheLocks(2);
    const auto lock = [&](int id) {
        DeviceSettingSetter setter = coordinator.StartDeviceSettings(kHeadset);
        bothHaveReadTheLocks.arrive_and_wait();
        EXPECT_EQ(setter.GroupSet({setting(id, "sound3", LOCK_STATE_LOCKED)}, false), Failures());
    };
    std::thread other(lock, 3);
    lock(4);
    other.join();
    EXPECT_EQ(lockWord() & 0xFFFF, 1u << 8 | 1u << 9);
    const DeviceSettings::Locks stored = DeviceSettings::loadswlocks(kHeadset);
    EXPECT_TRUE(stored.contains(SETTING_RING_TONE_PSTN) && stored.contains(SETTING_RING_TONE_VOIP));
}

TEST_F(VirtualHeadsetSettings, ThePasswordIsComparedAndNeverLogged) {
    plug([&] { headset.plug(); });
    const LogCapture log;
    DeviceSettingSetter setter = coordinator.StartDeviceSettings(kHeadset);
    setter.SetPassword("open-1234");
    EXPECT_TRUE(setter.IsPasswordOK("open-1234"));
    EXPECT_TRUE(setter.IsPasswordOK(""));
    EXPECT_TRUE(eventually([&] { return !setter.IsPasswordOK("open-123"); }));
    for (const LogCapture::Line& line : log.lines())
        EXPECT_EQ(line.message.find("open-123"), std::string::npos) << line.message;
}

TEST_F(VirtualHeadsetSettings, UnpluggingInTheMiddleKeepsWhatWasRead) {
    std::latch ringTonesAreAsked(1), readHasEnded(1);
    std::unique_ptr<HidSocketDevice> unit;
    const auto answer = [&](HidSocketDevice::Request request, HidSocketDevice::Report& report) {
        if (request != HidSocketDevice::GetFeature) return HidSocketDevice::Done;
        if (report[0] == 3) {
            ringTonesAreAsked.count_down();
            readHasEnded.wait();
        }
        report.resize(3);
        return HidSocketDevice::Done;
    };
    plug([&] {
        unit = std::make_unique<HidSocketDevice>(std::getenv("TESSEL_HID_SOCKET"), standardHeadset(), answer);
    });
    const std::jthread unplugs([&] {
        ringTonesAreAsked.wait();
        unit.reset();
    });
    EXPECT_EQ(coordinator.GetDeviceSettings(kHeadset, nullptr).size(), 3u); // the ring volumes
    readHasEnded.count_down();
}

class SettingsBesideACall : public VirtualHeadsetSettings {
protected:
    SettingsBesideACall() { calls->Init(nullptr); }
    ~SettingsBesideACall() override { calls->Exit(); }

    void readWhileItRings(VirtualDevice& unit, PID_T product,
                          const std::function<bool()>& ringsAndIsSignedOn) {
        unit.plug();
        ASSERT_TRUE(eventually([&] { return calls->shareDevice(unit.path()) != nullptr; }));
        Softphone phone(PluginName::Larkspur, 3600, calls);
        phone.incoming(1);
        ASSERT_TRUE(eventually(ringsAndIsSignedOn));

        EXPECT_TRUE(coordinator.StartDeviceSettings(product).isHIDValid());
        coordinator.GetDeviceSettings(product, nullptr);
        EXPECT_TRUE(ringsAndIsSignedOn());
        unit.send({1, 0x01});
        unit.send({1, 0x00});
        EXPECT_TRUE(phone.waitFor(ACCEPT_CALL));
    }

    NotificationManager updates;
    FakeSessionManager sessions;
    Corvex::CallManager* const calls = new Corvex::CallManager(devices.manager, &sessions, &updates);
};

TEST_F(SettingsBesideACall, AHeadsetKeepsRinging) {
    CallHeadset unit(kHeadset);
    readWhileItRings(unit, kHeadset,
                     [&] { return unit.has(CallHeadset::Ring) && unit.has(CallHeadset::SignedOn); });
}

TEST_F(SettingsBesideACall, ACindrelKeepsRinging) {
    constexpr uint8_t kRinger = 2, kSignOn = 3;
    using B = DescriptorBuilder;
    VirtualDevice::Description description;
    description.productId = kCindrel;
    description.descriptor = B(0xFFA0, 3)
                                 .buttons(B::Input, 1, {0xB7})
                                 .buttons(B::Feature, kSignOn, {0x01})
                                 .buttons(B::Feature, 4, {0xA1})
                                 .page(0x000B)
                                 .buttons(B::Output, kRinger, {0x9E})
                                 .build();
    VirtualDevice unit(description);
    unit.setFeature({kSignOn, 0});
    unit.setFeature({4, 0});
    readWhileItRings(unit, kCindrel, [&] {
        std::map<uint8_t, uint8_t> last;
        for (const VirtualDevice::Written& one : unit.written())
            last[one.report[0]] = one.report[1];
        return last[kRinger] && last[kSignOn];
    });
}

} // namespace
