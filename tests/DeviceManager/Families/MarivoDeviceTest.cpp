#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Families/Marivo/MarivoCommand.h"
#include "DeviceManager/Families/Marivo/MarivoEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gtest/gtest.h>

namespace {

using namespace Family;
using C = MarivoCommand;

/// Input 1 buttons, output 2 buttons, 5 the phone commands (16 bytes). Everything else has a report of its
/// own, whose id is the usage.
VirtualDevice::Description describe() {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.productId = 0xAC20;
    device.versionNumber = 0x1A2D;
    B descriptor(0xFFA0, 3);
    descriptor.buttons(B::Input, 1, {0xB1, 0xB2, 0xB7, 0xD2, 0xD3, 0xD4, 0xD6, 0x34})
        .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0xA1, 0xAC})
        .value(B::Input, 5, 0x30, 8, 15)
        .value(B::Output, 5, 0x30, 8, 15)
        .value(B::Output, 0xAD, 0xAD, 8)
        .value(B::Input, 0x91, 0x91, 32);
    for (const uint8_t usage : {0x84, 0x85, 0x8D})
        descriptor.value(B::Input, usage, usage, 16);
    for (const uint8_t usage : {0xA5, 0xAA})
        descriptor.value(B::Feature, usage, usage, 8);
    for (const uint8_t usage : {0x22, 0x23})
        descriptor.buttons(B::Feature, usage, {usage});
    device.descriptor = descriptor.build();
    return device;
}

class Marivo : public FamilyTest<MarivoCommand, MarivoEvent> {
protected:
    Marivo() : FamilyTest(describe()) {}

    /// Sends the report and waits until it has come in.
    void arrive(const Bytes& report) {
        unit.send(report);
        unit.send({1, 0x04}); // talk
        recorder.log.take(2);
        unit.send({1, 0});
    }

    const Platform::FasterClock fast{20};
};

TEST_F(Marivo, commandsThePairedPhone) {
    check<C>(
        unit, command,
        {
            {{}, [](C& c) { return c.AnswerMobileCall(); }, 0, "O 05 61"},
            {{}, [](C& c) { return c.EndMobileCall(); }, 0, "O 05 61 02"},
            {{}, [](C& c) { return c.Redial(); }, 0, "O 05 61 03"},
            {{}, [](C& c) { return c.GetMobileCallStatus(); }, 0, "O 05 5F"},
            {{}, [](C& c) { return c.MuteMobileCall(true); }, 5, ""},
            {{}, [](C& c) { return c.MakeMobileCall(L"5551234", 0); }, 0, "O 05 61 03 35 35 35 31 32 33 34"},
            {{}, [](C& c) { return c.MakeMobileCall(L"5551234", 7); }, 0, "O 05 61 03 35 35 35 31 32 33 34"},
            {{}, [](C& c) { return c.MakeMobileCall(L"5551234", 40); }, 0, "O 05 61 03 35 35 35 31 32 33 34"},
            {{},
             [](C& c) { return c.MakeMobileCall(L"+123456789012", 1); },
             0,
             "O 05 61 03 2B 31 32 33 34 35 36 37 38 39 30 31 32"},
            {{}, [](C& c) { return c.MakeMobileCall(L"+1234567890123", 14); }, 2, ""},
            {{}, [](C& c) { return c.MakeMobileCall(L"12a", 3); }, 3, ""},
            {{}, [](C& c) { return c.MakeMobileCall(L"12\n", 3); }, 3, ""},
            {{}, [](C& c) { return c.MakeMobileCall(nullptr, 3); }, 3, ""},
        });
    command.Redial();
    EXPECT_EQ(unit.written().back().report.size(), 16U);
    EXPECT_STREQ(command.getCallerId(), L"");
}

TEST_F(Marivo, linesAndSettings) {
    constexpr LineType kNoLine = static_cast<LineType>(3);
    command.setFeatureSupported(0x0F);
    check<C>(
        unit, command,
        {
            {{0xA5, 2}, value(&C::getAudioState), AUDIO_STATE_MONOON, ""},
            {{0xA5, 0}, value(&C::getAudioState), AUDIO_STATE_MONOOFF, ""},
            {{0xA5, 1}, value(&C::getAudioState), -1, ""},
            {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_STEREOON); }, 5, ""},
            {{}, [](C& c) { return c.setActiveLink(LINE_TYPE_PSTN, true); }, 0, "O 02 10"},
            {{}, [](C& c) { return c.setActiveLink(LINE_TYPE_VOIP, true); }, 0, "O 02 18"},
            {{}, [](C& c) { return c.setActiveLink(LINE_TYPE_MOBILE, true); }, 0, "O AD 01"},
            {{}, [](C& c) { return c.setActiveLink(kNoLine, true); }, 1, ""},
            {{}, [](C& c) { return c.setHeadsetMute(true); }, 1, ""},
            {{0x22, 0}, [](C& c) { return c.hold(LINE_TYPE_VOIP, true); }, 0, "F 22 01"},
            {{}, [](C& c) { return c.hold(LINE_TYPE_PSTN, true); }, 1, ""}, // does not answer
            {{}, [](C& c) { return c.hold(kNoLine, true); }, 3, ""},
            {{0xAA, 0x37}, [](C& c) { return c.setAudioLimit(AUDIO_LIMIT_EIGHTY); }, 0, "F AA 3B"},
            {{0xAA, 0x37}, [](C& c) { return c.setTWAPeriod(TWA_PERIOD_TWO_HOURS); }, 0, "F AA 17"},
            {{}, [](C& c) { return c.setTWAPeriod(TWA_PERIOD_UNKNOWN); }, 0, "F AA 07"},
            {{0xAA, 0x70}, value(&C::getTWAPeriod), -1, ""},
            {{}, [](C& c) { return c.setG616Enabled(true); }, 0, "F AA 72"},
            {{}, value(&C::getAntiStartleEnabled), 0, ""},
            {{}, [](C& c) { return c.registerCommand(REGISTRATION_DETACH); }, 0, ""},
            // Both lines are still open.
            {{}, [](C& c) { return c.registerCommand(REGISTRATION_ATTACH); }, 0, "O 02 1B; O 02 1F; O 02 1B"},
        });
    bool held = false;
    EXPECT_EQ(command.getHoldState(LINE_TYPE_VOIP, held), DM_RESULT_SUCCESS);
    EXPECT_TRUE(held);
    EXPECT_FALSE(command.isSupported(FEATURE_TYPE_DONGLE));
    EXPECT_TRUE(command.isSupported(FEATURE_TYPE_AUTO_ANSWER));
}

TEST_F(Marivo, linesThatItReports) {
    unit.send({1, 0x10 | 0x80}); // D3 and 34
    recorder.log.take(1);
    bool on = false;
    EXPECT_EQ(command.isLineActive(LINE_TYPE_PSTN, on), DM_RESULT_SUCCESS);
    EXPECT_TRUE(on);
    EXPECT_EQ(command.isLineActive(LINE_TYPE_VOIP, on), DM_RESULT_SUCCESS);
    EXPECT_FALSE(on);
    EXPECT_EQ(command.isLineConnected(LINE_TYPE_MOBILE, on), DM_RESULT_SUCCESS);
    EXPECT_TRUE(on);
    EXPECT_EQ(command.isLineConnected(LINE_TYPE_PSTN, on), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.isLineActive(static_cast<LineType>(3), on), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(value(&C::getAudioLocation)(command), -5);
}

TEST_F(Marivo, aReportForAnotherReasonLeavesTheLineThatTheUserHasSwitched) {
    const auto state = sharedByDevice<DeviceMute>(headset.device.get());
    const auto reportLine = [&](bool isOpen) {
        unit.send({1, uint8_t(isOpen ? 0x10 : 0)});
        EXPECT_TRUE(eventually([&] { return state->isOpen(LINE_TYPE_PSTN) == isOpen; }));
    };
    reportLine(true);
    Family::sent(unit);
    command.setActiveLink(LINE_TYPE_PSTN, true);
    reportLine(false); // the user ends the desk phone's call at the base
    command.setActiveLink(LINE_TYPE_VOIP, true);
    reportLine(true); // and takes the next one there
    command.setActiveLink(LINE_TYPE_VOIP, false);
    EXPECT_EQ(Family::sent(unit), "O 02 10; O 02 08; O 02 10");
}

TEST_F(Marivo, versionsOfItsParts) {
    constexpr VersionType kAbsent = static_cast<VersionType>(6);
    arrive({0x84, 0x1F, 0x0A});
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "a.1f");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 4), "2");
    arrive({0x85, 0xFF, 0xFF});
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "0");
    arrive({0x91, 4, 3, 2, 1});
    EXPECT_EQ(version(command, VERSION_TYPE_BLUETOOTH), "01.02.03, 04");
    arrive({0x8D, 0x41, 0x42});
    EXPECT_EQ(version(command, VERSION_TYPE_TUNING), "AB");
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1a2d");
    EXPECT_EQ(version(command, kAbsent), "8");
}

TEST_F(Marivo, volumeButtonsLeaveTheComputerAlone) {
    mixer.known = true;
    unit.send({1, 0x01});
    EXPECT_EQ(recorder.log.take(1), "button 1");
    unit.send({1, 0x02});
    EXPECT_EQ(recorder.log.take(1), "button 2");
    EXPECT_EQ(mixer.calls.take(), "");
}

} // namespace
