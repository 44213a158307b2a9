// labels: threads
// Host commands of the headsets that pair with a mobile phone, and the answers that they wait for.

#include "DeviceManager/Families/Ostrel/OstrelCommand.h"
#include "DeviceManager/Families/Ostrel/OstrelEvent.h"
#include "DeviceManager/Families/Ostrel/Vt6DongleCommand.h"
#include "DeviceManager/Families/Seaborne/SeaborneHostCommand.h"
#include "tests/Support/FamilyDevice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

namespace {

using namespace Family;
using namespace std::chrono_literals;

constexpr wchar_t kTooLong[] = L"12345678901234567890123456789012345678901234567";
constexpr char kAskName[] = "O 31 05; ODP,01,1000,006,Q";
constexpr char kAskBattery[] = "O 31 05; ODP,01,1000,022,Q";

/// Sends `answers` as soon as the device has got the text command.
template <typename Question>
DMResult ask(VirtualDevice& unit, const std::string& command, const std::vector<Bytes>& answers,
             Question question) {
    std::future<DMResult> result = std::async(std::launch::async, question);
    EXPECT_TRUE(unit.waitForOutput(answer(command)));
    for (const Bytes& report : answers)
        unit.send(report);
    return result.get();
}

class Ostrel : public testing::Test {
protected:
    Ostrel() { unit.setFeature({0xCF, 1}); } // ready for texts

    AttachedDevice<OstrelCommand, OstrelEvent> headset{device(0x0416)};
    VirtualDevice& unit = headset.unit;
    OstrelCommand& command = headset.command();
};

TEST_F(Ostrel, batteryInfoIsAskedAndAwaited) {
    BTBatteryStatus status{};
    int talkTime = 0;
    BTChargingStatus charging{};
    const auto question = [&] { return command.getBatteryInfo(&status, &talkTime, &charging); };

    EXPECT_EQ(ask(unit, "ODP,01,1000,022,Q", {answer("ODP,01,1000,022,31005")}, question), DM_RESULT_SUCCESS);
    EXPECT_EQ(std::tuple(status, talkTime, charging), std::tuple(4, 100, 6));
    EXPECT_EQ(sent(unit), kAskBattery);
    const Platform::TimePoint start = Platform::now();
    EXPECT_EQ(question(), DM_RESULT_DATA_NOT_AVAILABLE); // a silent headset
    EXPECT_GE(Platform::now() - start, 1s);
    EXPECT_LT(Platform::now() - start, 3s);
    sent(unit);
    unit.setFeature({0xCF, 0});
    status = {};
    EXPECT_EQ(question(), DM_RESULT_FAIL);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Ostrel, productNameIsAskedAndAwaited) {
    wchar_t name[8] = {};
    const auto question = [&] { return command.getHeadsetProductName(name, 8); };
    const auto forget = [&] { sent(unit); };

    EXPECT_EQ(ask(unit, "ODP,01,1000,006,Q", {answer("odp,01,1000,006,Ostrel7")}, question),
              DM_RESULT_SUCCESS);
    EXPECT_STREQ(name, L"Ostrel7");
    forget();
    EXPECT_EQ(ask(unit, "ODP,01,1000,006,Q", {answer("ODP,01,1000,006,Ostrel70")}, question),
              DM_RESULT_BUFFER_TOO_SMALL);
    forget();
    // Out of range while somebody waits: the name is gone.
    EXPECT_EQ(ask(unit, "ODP,01,1000,006,Q", {buttons({0x82}), buttons({})}, question), DM_RESULT_SUCCESS);
    EXPECT_STREQ(name, L"");
    EXPECT_EQ(command.getHeadsetProductName(nullptr, 8), DM_RESULT_ILLEGAL_ARGUMENT);
}

TEST_F(Ostrel, signOnAsksForNameAndBattery) {
    const Platform::FasterClock fast(20);
    EXPECT_EQ(command.registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    EXPECT_THAT(sent(unit), testing::EndsWith(std::string(kAskName) + "; " + kAskBattery));
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_THAT(sent(unit), testing::Not(testing::HasSubstr("ODP")));
}

TEST_F(Ostrel, commandsReachTheHeadset) {
    const Platform::FasterClock fast(20);
    using C = OstrelCommand;
    // clang-format off
    check<C>(unit, command, {
        {{},        call(&C::Alert, true),                         0, "O 02 08"},
        {{},        call(&C::Alert, false),                        0, "O 02"},
        {{},        call(&C::GetDeviceInterface),                  0, "O 02 20"},
        {{},        call(&C::GetProducts),                         0, "O 02 40"},
        {{},        call(&C::HeadsetPairing, true),                0, "O 02 10"},
        {{},        call(&C::HeadsetPairing, false),               0, "O 02"},
        {{},        call(&C::setAudioState, AUDIO_STATE_MONOON),   0, "O 02 00 02"},
        {{},        call(&C::setAudioState, AUDIO_STATE_MONOOFF),  0, "O 02"},
        {{},        call(&C::setAudioState, AUDIO_STATE_STEREOON), 5, ""},
        {{0xA5, 1}, call(&C::setRing, true),                       0, "O 02 00 01"},
        {{},        call(&C::CallHandOff, true, 2),                0, "O 83 05"},
        {{},        call(&C::CallHandOff, false, 0),               0, "O 83"},
        {{0xA9, 2}, call(&C::getBTPowerLevel),                     3, ""},
        {{0xA9, 3}, call(&C::getBTPowerLevel),                     0, ""},
        {{},        call(&C::setBTPowerMode, BT_POWER_LEVEL_3),    0, "F A9 02"},
        {{},        call(&C::setBTPowerMode, BT_POWER_LEVEL_1),    0, "F A9"},
        {{0x87, 9}, call(&C::getVolumeStepLevel),                  9, ""},
        {{0x9A, 0}, call(&C::setATDVolumeLevel, 7),                0, "F 9A 07"},
        {{0x99, 0}, call(&C::setATDMute, true),                    0, "F 99 01"},
        {{0xB5, 1}, call(&C::getHeadsetMute),                      1, ""},
        {{},        call(&C::AnswerMobileCall),                    0, "O 31 05; ODP,01,1100,031,4"},
        {{},        call(&C::EndMobileCall),                       0, "O 31 05; ODP,01,1100,031,0"},
        {{},        call(&C::Redial),                              0, "O 31 05; ODP,01,1100,031,2"},
        {{},        call(&C::GetMobileCallStatus),                 0, "O 31 05; ODP,01,1100,031,Q"},
        {{},        call(&C::MakeMobileCall, L"123", 1),           0, "O 31 05; ODP,01,1100,031,2123"},
        {{},        call(&C::MakeMobileCall, L"12\n", 3),          3, ""},
        {{},        call(&C::MakeMobileCall, nullptr, 3),          3, ""},
        {{},        call(&C::MakeMobileCall, kTooLong, 50),        2, "O 31 05"},
        {{},        call(&C::getProximity),                        0, "O 31 05; ODP,01,1000,062,0Q"},
        {{},        call(&C::enableProximity, true),               0, "O 31 05; ODP,01,1000,066,01"},
        {{0xCF, 0}, call(&C::enableProximity, false),              1, ""},
    });
    // clang-format on
    EXPECT_EQ(command.MakeMobileCall(kTooLong + 1, 0), DM_RESULT_SUCCESS) << "this one fills a report";
}

TEST_F(Ostrel, settingsShareTheirValues) {
    const Platform::FasterClock fast(20);
    using C = OstrelCommand;
    // clang-format off
    check<C>(unit, command, {
        {{0xA2, 3, 0},       call(&C::setVOIPBandwidth, AUDIO_BANDWIDTH_NARROW_BAND), 0,                         "F A2 01"},
        {{0xA2, 1, 0},       call(&C::setVOIPBandwidth, AUDIO_BANDWIDTH_WIDE_BAND),   0,                         "F A2 03"},
        {{},                 value(&C::getVOIPBandwidth),                             AUDIO_BANDWIDTH_WIDE_BAND, ""},
        {{0xC2, 0, 0},       call(&C::setMobileRingVolume, VOLUME_LEVEL_STANDARD),    0,                         "F C2 00 01"},
        {{0xC2, 0, 2},       value(&C::getMobileRingVolume),                          VOLUME_LEVEL_LOW,          ""},
        {{0x25, 0, 0x10},    call(&C::setLockHookswitch, SENSOR_CONTROL_ENABLED),     0,                         "F 25 C0"},
        {{0x25, 0xFF, 0x0F}, call(&C::setVoicePrompt, SENSOR_CONTROL_DISABLED),       0,                         "F 25 FF 0B"},
        {{},                 value(&C::getVoicePrompt),                               SENSOR_CONTROL_DISABLED,   ""},
        {{0x25, 0, 0},       call(&C::setAutoTransfer, SENSOR_CONTROL_ENABLED),       0,                         "F 25 03"},
        {{},                 call(&C::setAutoDisconnect, SENSOR_CONTROL_ENABLED),     0,                         "F 25 0F"},
        {{},                 call(&C::setAutoReject, SENSOR_CONTROL_ENABLED),         0,                         "F 25 3F"},
        {{},                 call(&C::setAutoPause, SENSOR_CONTROL_ENABLED),          0,                         "F 25 3F 03"},
        {{},                 call(&C::setAutoReject, SENSOR_CONTROL_UNDEFINED),       3,                         ""},
        {{0x70, 0},          call(&C::setAnswerOnDon, true),                          0,                         "F 70 01"},
        {{0xAA, 4, 0},       value(&C::getAudioLimit),                                -5,                        ""},
        {{},                 value(&C::getA2DPEnabled),                               -5,                        ""},
    });
    // clang-format on
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(command.setAutoReject(SENSOR_CONTROL_ENABLED), DM_RESULT_FAIL);
    EXPECT_NE(command.setVOIPBandwidth(AUDIO_BANDWIDTH_WIDE_BAND), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Ostrel, concurrentSettingsOfOneValueAllHold) {
    const Platform::FasterClock fast(20);
    unit.setFeature({0x25, 0, 0});
    // Another user of the device has objects of his own.
    const std::unique_ptr<OstrelCommand, IDisposableDeleter> second(new OstrelCommand(headset.device.get()));
    std::atomic<int> lost = 0;
    // What one thread has written, the other one's stale copy must not undo.
    const auto toggle = [&](OstrelCommand& user, auto set, auto get) {
        for (int i = 0; i < 50; ++i) {
            const SensorControl control = i % 2 ? SENSOR_CONTROL_ENABLED : SENSOR_CONTROL_DISABLED;
            (user.*set)(control);
            lost += value(get)(user) != control;
        }
    };
    std::thread other([&] { toggle(*second, &OstrelCommand::setAutoReject, &OstrelCommand::getAutoReject); });
    toggle(command, &OstrelCommand::setAutoTransfer, &OstrelCommand::getAutoTransfer);
    other.join();
    EXPECT_EQ(lost, 0);
}

TEST_F(Ostrel, configurationIsAppliedAsFarAsTheDeviceTakesIt) {
    const Platform::FasterClock fast(20);
    unit.setFeature({0xA2, 2, 0});
    unit.setFeature({0xC2, 0, 0});
    unit.setFeature({0x25, 0, 0});
    for (const uint8_t usage : {0x9F, 0xD7, 0xD8})
        unit.setFeature({usage, 1});
    // The device does not answer for 0x70: answer on don fails, everything after it is still applied.
    EXPECT_NE(command.UpdateDeviceConfiguration({}), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "F A2; F C2 40; F 9F 01; F 25 02; F 25 02 02; F 25 82 02; F D8; F D7");
    unit.setFeature({0x70, 1});
    EXPECT_EQ(command.UpdateDeviceConfiguration({.autoPause = {true}}), DM_RESULT_SUCCESS);
    EXPECT_THAT(sent(unit), testing::HasSubstr("F 70; F 25 82 02; F 25 82 03; F 25 82 03"));
    EXPECT_EQ(command.UpdateDeviceConfiguration({.applied = true}), DM_RESULT_FAIL);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Ostrel, identity) {
    unit.setFeature({0x10, 0xBC, 0x0A});
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1a2d");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "abc");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 3), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "1"); // the device does not answer
    EXPECT_EQ(version(command, VERSION_TYPE_TUNING), "5");

    unit.setFeature({0x9D, 1});
    std::string features;
    for (int feature = FEATURE_TYPE_ANTI_STARTLE; feature <= FEATURE_TYPE_DISPLAY_DEVICE; ++feature)
        if (command.isSupported(static_cast<FeatureType>(feature))) features += std::to_string(feature) + " ";
    EXPECT_EQ(features, "4 5 6 7 8 9 14 ");
}

TEST(Vt6Dongle, hasNoVoicePrompt) {
    AttachedDevice<Vt6DongleCommand, OstrelEvent> dongle(device(0x0417));
    dongle.unit.setFeature({0x25, 0, 0x0C});
    EXPECT_EQ(value(&Vt6DongleCommand::getVoicePrompt)(dongle.command()), -5);
    EXPECT_EQ(dongle.command().setVoicePrompt(SENSOR_CONTROL_ENABLED), DM_RESULT_NOT_SUPPORTED);
    EXPECT_FALSE(dongle.command().isSupported(FEATURE_TYPE_BT_DFU));
    EXPECT_EQ(sent(dongle.unit), "");
}

TEST(Seaborne, speaksTheSameLanguageWithFewerSettings) {
    const Platform::FasterClock fast(20);
    AttachedDevice<SeaborneHostCommand, OstrelEvent> headset(device());
    using C = SeaborneHostCommand;
    C& command = headset.command();
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(headset.unit), "O 02; ODP,01,0000,002,1");

    headset.unit.setFeature({0xCF, 1});
    check<C>(
        headset.unit, command,
        {
            {{0xAA, 1, 0}, [](C& c) { return c.setG616Enabled(true); }, 0, "F AA 03"},
            {{}, value(&C::getG616Enabled), 1, ""},
            {{0xAA, 3, 1}, [](C& c) { return c.setAntiStartleEnabled(false); }, 0, "F AA 02"},
            {{}, value(&C::getAntiStartleEnabled), 0, ""},
            {{}, [](C& c) { return c.setAudioLimit(AUDIO_LIMIT_EIGHTY); }, 0, "F AA 0A"},
            {{}, value(&C::getAudioLimit), AUDIO_LIMIT_EIGHTY, ""},
            {{0xC2, 0, 0}, [](C& c) { return c.setMuteToneVolume(VOLUME_LEVEL_STANDARD); }, 0, "F C2 40"},
            {{}, value(&C::getVOIPRingVolume), -5, ""},
            {{}, [](C& c) { return c.getBatteryInfo(nullptr, nullptr, nullptr); }, 5, ""},
        });
    EXPECT_EQ(version(command, VERSION_TYPE_USB, 4), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_USB, 5), "1a2d");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "5");
    EXPECT_FALSE(command.isSupported(FEATURE_TYPE_DONGLE));
}

TEST(Seaborne, oldFirmwareHasNoG616) {
    VirtualDevice::Description old = device();
    old.versionNumber = 44;
    AttachedDevice<SeaborneHostCommand, OstrelEvent> headset(old);
    EXPECT_FALSE(headset.command().isSupported(FEATURE_TYPE_G616));
}

} // namespace
