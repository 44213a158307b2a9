#include "DeviceManager/Families/Orrin/OrrinCommand.h"
#include "DeviceManager/Families/Orrin/OrrinEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gtest/gtest.h>

#include <chrono>

namespace {

using namespace Family;
using C = OrrinCommand;

class Orrin : public FamilyTest<OrrinCommand, OrrinEvent> {
protected:
    Orrin() : FamilyTest(device(0xAB01)) {}

    const Platform::FasterClock fast{20};
};

TEST_F(Orrin, registersAgainAfterADetach) {
    const Platform::TimePoint start = Platform::now();
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
    EXPECT_GE(Platform::now() - start, std::chrono::milliseconds(800));
    EXPECT_EQ(sent(unit), "O 02 03; O 02 07; O 02 03");
    EXPECT_EQ(command.registerCommand(REGISTRATION_DETACH), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOON), DM_RESULT_FAIL);
    EXPECT_EQ(command.registerCommand(REGISTRATION_ATTACH), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "O 02 03; O 02 07; O 02 03");
    EXPECT_EQ(command.registerCommand(REGISTRATION_DETACH_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "O 02");
    EXPECT_EQ(command.registerCommand(REGISTRATION_EXCLUSIVE), DM_RESULT_FAIL);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Orrin, settings) {
    command.setFeatureSupported(0x0F);
    // clang-format off
    check<C>(unit, command, {
        {{0xA5, 2},       value(&C::getAudioState),                     AUDIO_STATE_MONOON,     ""},
        {{0xA5, 1},       value(&C::getAudioState),                     AUDIO_STATE_MONOOFF,    ""},
        {{0xA5, 6},       value(&C::getAudioState),                     -1,                     ""},
        {{},              call(&C::setAudioState, AUDIO_STATE_MONOON),  0,                      "O 02 00 02"},
        {{0xAA, 0x13, 0}, call(&C::setAudioLimit, AUDIO_LIMIT_EIGHTY),  0,                      "F AA 1B"},
        {{0xAA, 0x4B, 0}, call(&C::setTWAPeriod, TWA_PERIOD_TWO_HOURS), 0,                      "F AA 1B"},
        {{},              call(&C::setTWAPeriod, TWA_PERIOD_UNKNOWN),   0,                      "F AA 0B"},
        {{0xAA, 0x53, 0}, value(&C::getTWAPeriod),                      -1,                     ""},
        {{0xAA, 0x43, 0}, value(&C::getTWAPeriod),                      TWA_PERIOD_EIGHT_HOURS, ""},
        {{0xAA, 0x00, 0}, call(&C::setAntiStartleEnabled, true),        0,                      "F AA 01"},
        {{},              value(&C::getAntiStartleEnabled),             1,                      ""},
        {{},              value(&C::getG616Enabled),                    0,                      ""},
        {{0xC8, 0, 0},    call(&C::setVOIPRing, DEVICE_RING_TONE_OFF),  0,                      "F C8 0C"},
        {{},              value(&C::getPSTNRing),                       -5,                     ""},
    });
    // clang-format on
    command.setFeatureSupported(0);
    EXPECT_EQ(value(&C::getAntiStartleEnabled)(command), -5);
    EXPECT_TRUE(command.isSupported(FEATURE_TYPE_DONGLE));
    EXPECT_FALSE(command.isSupported(FEATURE_TYPE_AUTO_ANSWER));
}

TEST(OrrinCommand, ringToneOfDevicesWithoutTheBasesTones) {
    using B = DescriptorBuilder;
    VirtualDevice::Description description = device(0xAB01);
    description.descriptor =
        B(0xFFA0, 3).buttons(B::Input, 1, {0xB7}).value(B::Feature, 0xC7, 0xC7, 8).build();
    AttachedDevice<OrrinCommand, OrrinEvent> station(description);
    // clang-format off
    check<C>(station.unit, station.command(), {
        {{0xC7, 0}, call(&C::setVOIPRing, DEVICE_RING_TONE_TYPE_3), 0,                       "F C7 02"},
        {{},        value(&C::getVOIPRing),                         DEVICE_RING_TONE_TYPE_3, ""},
        {{0xC7, 4}, value(&C::getVOIPRing),                         -1,                      ""},
    });
    // clang-format on
}

TEST_F(Orrin, passwordHasItsOwnReport) {
    const Bytes longest(61, 'p');
    const auto set = [&](int32_t length) {
        return command.setData(CUSTOM_DATA_PASSWORD, longest.data(), length);
    };
    EXPECT_EQ(set(2), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "O 03 10 70 70");
    EXPECT_EQ(set(0), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(unit), "O 03 10");
    EXPECT_EQ(set(61), DM_RESULT_SUCCESS);
    sent(unit);
    EXPECT_EQ(set(62), DM_RESULT_FAIL);
    EXPECT_EQ(set(-1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.setData(CUSTOM_DATA_PASSWORD, nullptr, 2), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Orrin, versionsOfItsParts) {
    const auto report = [&](const Bytes& bytes) {
        unit.send(bytes);
        unit.send(buttons({0xB7})); // it has come in when this one has
        recorder.log.take(2);
        unit.send(buttons({}));
    };
    report({0x84, 0x0A, 0x01});
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "01.a");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 4), "1");
    report({0x85, 0x03, 0x02});
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "02.3");
    report({0x85, 0xFF, 0xFF});
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "0");
    report({0x8D, 'a', '7'});
    EXPECT_EQ(version(command, VERSION_TYPE_TUNING), "a7");
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1a2d");
    EXPECT_EQ(version(command, VERSION_TYPE_BLUETOOTH), "5");

    const Bytes versions{0x84, 0x0A, 0x01};
    feedBrokenReports(events, {buttons({0x80, 0xB1, 0xB5}), versions, answer("\x11"), answer("P")});
}

} // namespace
