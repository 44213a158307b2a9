#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Command.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Event.h"
#include "DeviceManager/Families/Cindrel/CindrelCommand.h"
#include "DeviceManager/Families/Cindrel/CindrelEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using namespace Family;

template <typename Command, typename Events>
class Adapter : public FamilyTest<Command, Events> {
protected:
    const Platform::FasterClock fast{20};
};

struct UsageCase {
    uint8_t usage;
    const char* made;
    const char* broken;
};

using Cindrel = Adapter<CindrelCommand, CindrelEvent>;

TEST_F(Cindrel, commands) {
    using C = CindrelCommand;
    // clang-format off
    check<C>(unit, command, {
        {{},        call(&C::setRing, true),                          0,                  "O 0B 01"},
        {{0xA1, 1}, value(&C::getAudioState),                         AUDIO_STATE_MONOON, ""},
        {{},        call(&C::setAudioState, AUDIO_STATE_MONOON),      1,                  ""},
        {{},        call(&C::setAudioState, AUDIO_STATE_MONOOFF),     0,                  "F A1"},
        {{},        call(&C::setAudioState, AUDIO_STATE_MONOOFF),     1,                  ""},
        {{0x01, 0}, call(&C::registerCommand, REGISTRATION_EXSIGNCM), 0,                  "F 01 01"},
        {{},        call(&C::registerCommand, REGISTRATION_SIGNOFF),  0,                  "F 01"},
        {{},        call(&C::registerCommand, REGISTRATION_EXSIGN),   0,                  "F 01 01"},
    });
    // clang-format on
    unit.setFeature({0x09, 0x12, 0x34, 0x56});
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE, 6), "4.5.6");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 5), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "5");

    unit.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOON), DM_RESULT_FAIL);
    unit.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Done);
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOON), DM_RESULT_SUCCESS) << "a refused state is not kept";
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_LT(value(&C::getAudioState)(command), 0);
    EXPECT_LT(value(&C::getMute)(command), 0);
}

TEST_F(Cindrel, buttons) {
    mixer.known = true;
    unit.setFeature({0xB5, 1});
    // clang-format off
    const UsageCase cases[] = {
        {0x32, "",                 ""},
        {0x42, "button 0",         ""},
        {0xA1, "audio 1",          "audio 2"},
        {0xB1, "button 1",         ""},
        {0xB3, "button 3",         ""},
        {0xB5, "mute 1; button 5", ""},
        {0xB7, "talk 7; button 7", ""},
        {0xBB, "button 13",        ""},
        {0xBD, "button 11",        ""},
    };
    // clang-format on
    for (const auto& one : cases) {
        EXPECT_EQ(receive(Family::buttons({one.usage})), one.made) << std::hex << int{one.usage};
        EXPECT_EQ(receive(Family::buttons({})), one.broken) << std::hex << int{one.usage};
    }
    EXPECT_EQ(mixer.calls.take(), "attach Virtual device; up");
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOOFF), DM_RESULT_FAIL) << "as the adapter reported";
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(receive(Family::buttons({0xB5})), "");
    feedBrokenReports(events, {Family::buttons({0xA1, 0xB1, 0xB5, 0xB7})});
}

/// The report that closes the link repeats the mute. The adapter may carry that out after it has lost its
/// mute with the link, so the last report to it has to say "open".
TEST(CindrelLink, ALostMuteDoesNotComeBack) {
    using B = DescriptorBuilder;
    constexpr uint8_t kLinkOpen = 0x01, kMuted = 0x02;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor =
        B(0xFFA0, 3).buttons(B::Input, 1, {0xA1, 0xB5}).buttons(B::Feature, 3, {0xA1, 0xB5}).build();
    AttachedDevice<CindrelCommand, CindrelEvent> adapter(description);
    VirtualDevice& unit = adapter.unit;
    const auto other = adapter.openAgain();
    unit.setFeature({3, kLinkOpen | kMuted});
    unit.send({1, 0x03}); // the link is open, and the user presses the mute button
    const auto mute = sharedByDevice<DeviceMute>(adapter.device.get());
    ASSERT_TRUE(eventually([&] { return mute->isOpen(LINE_TYPE_VOIP) == true && mute->known() == true; }));
    EXPECT_EQ(adapter.listener().setAudioState(AUDIO_STATE_MONOOFF), DM_RESULT_SUCCESS);
    ASSERT_TRUE(unit.waitForFeature({3, kMuted}));
    unit.setFeature({3, 0});
    unit.send({1, 0});
    EXPECT_TRUE(unit.waitForFeature({3, 0}));
    EXPECT_EQ(unit.written().size(), 2u);
}

using Cindrel5 = Adapter<Cindrel5Command, Cindrel5Event>;

TEST_F(Cindrel5, settings) {
    using C = Cindrel5Command;
    // clang-format off
    check<C>(unit, command, {
        {{0xA2, 0xFF, 1}, call(&C::setVOIPBandwidth, AUDIO_BANDWIDTH_NARROW_BAND), 0,                         "F A2 FD"},
        {{0xA2, 0x00, 1}, call(&C::setVOIPBandwidth, AUDIO_BANDWIDTH_WIDE_BAND),   0,                         "F A2 02 01"},
        {{},              value(&C::getVOIPBandwidth),                             AUDIO_BANDWIDTH_WIDE_BAND, ""},
        {{0xC8, 0xFF, 0}, call(&C::setVOIPRing, DEVICE_RING_TONE_TYPE_2),          0,                         "F C8 F7"},
        {{0xC8, 0xFF, 0}, call(&C::setMobileRing, DEVICE_RING_TONE_TYPE_2),        0,                         "F C8 DF"},
        {{},              value(&C::getMobileRing),                                DEVICE_RING_TONE_TYPE_2,   ""},
        {{0xC2, 0xFF, 3}, call(&C::setVOIPRingVolume, VOLUME_LEVEL_STANDARD),      0,                         "F C2 DF 03"},
        {{0xC2, 0xFF, 3}, call(&C::setMuteToneVolume, VOLUME_LEVEL_STANDARD),      0,                         "F C2 7F 03"},
        {{0xC2, 0xFF, 3}, call(&C::setMobileRingVolume, VOLUME_LEVEL_STANDARD),    0,                         "F C2 FF 01"},
        {{0xC2, 0x20, 2}, value(&C::getVOIPRingVolume),                            VOLUME_LEVEL_LOW,          ""},
        {{},              value(&C::getMobileRingVolume),                          VOLUME_LEVEL_LOW,          ""},
        {{0xC2, 0x30, 3}, value(&C::getVOIPRingVolume),                            -1,                        ""},
        {{},              value(&C::getMobileRingVolume),                          3,                         ""},
        {{},              value(&C::getAudioLimit),                                -5,                        ""},
    });
    // clang-format on
    unit.setFeature({0x10, 0xBC, 0x0A});
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "ABC");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 3), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "5");
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::NoAnswer);
    EXPECT_EQ(command.setVOIPRing(DEVICE_RING_TONE_TYPE_1), DM_RESULT_FAIL);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Cindrel5, usages) {
    unit.setFeature({0x80, 2});
    unit.setFeature({0x81, 4});
    unit.setFeature({0xD8, 0});
    // clang-format off
    const UsageCase cases[] = {
        {0x42, "button 0",             ""},
        {0x80, "battery 2",            "battery 2"},
        {0x81, "state 5",              "state 5"},
        {0x82, "state 1",              "state 2"},
        {0x8A, "moc state 1 0",        "moc state 1 0"},
        {0xA1, "audio 1",              "audio 2"},
        {0xB1, "button 1",             ""},
        {0xB5, "mute 1; button 5",     "mute 0; button 5"},
        {0xB7, "talk 7; button 7",     ""},
        {0xF8, "moc 0 64; sense 0 1",  "moc 0 64; sense 0 1"},
        {0xF9, "moc 1 128; sense 1 2", ""},
    };
    // clang-format on
    for (const auto& one : cases) {
        EXPECT_EQ(receive(Family::buttons({one.usage})), one.made) << std::hex << int{one.usage};
        EXPECT_EQ(receive(Family::buttons({})), one.broken) << std::hex << int{one.usage};
    }
    receive(Family::buttons({0x81}));
    EXPECT_EQ(recorder.headsetState.value, 4);
    EXPECT_EQ(receive({7, 0x20, 1, 0}), "moc 1 32");
    EXPECT_EQ(receive({7, 0x20, 1}), "");
    const Bytes callState{7, 0x17, 1, 0};
    feedBrokenReports(events, {Family::buttons({0x80, 0xA1, 0xB5, 0xB7}), callState});
}

TEST_F(Cindrel5, talkWithADialTone) {
    const auto press = [&] {
        const std::string events = receive(Family::buttons({0xB7, 0xBF}));
        receive(Family::buttons({}));
        return events;
    };
    unit.setFeature({0xD8, 1});
    EXPECT_EQ(press(), "talk 7; button 7") << "and the rest of the report does not count";
    command.registerCommand(REGISTRATION_EXSIGNCM);
    EXPECT_EQ(press(), "button 15");
    command.setRing(true);
    EXPECT_EQ(press(), "talk 7; button 7");
    command.setRing(false);
    EXPECT_EQ(press(), "button 15");
    command.setVOIPCallActive(true);
    EXPECT_EQ(press(), "talk 7; button 7");
    unit.setFeature({0xD8, 0});
    EXPECT_EQ(press(), "talk 7; button 7; button 15");
}

} // namespace
