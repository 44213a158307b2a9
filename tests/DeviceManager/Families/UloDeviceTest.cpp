// labels: threads
#include "DeviceManager/Families/Ulo/UloCommand.h"
#include "DeviceManager/Families/Ulo/UloEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

namespace {

using namespace Family;
using namespace std::chrono_literals;
using C = UloCommand;

VirtualDevice::Description describe(uint32_t outputBytes) {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.versionNumber = 321;
    device.descriptor = B(0xFFA0, 3)
                            .value(B::Input, 0x10, 0x30, 8, 15)
                            .value(B::Input, 0x20, 0x31, 8, 15)
                            .value(B::Output, 0x10, 0x30, 8, outputBytes - 1)
                            .build();
    return device;
}

class Ulo : public FamilyTest<UloCommand, UloEvent> {
protected:
    Ulo() : FamilyTest(describe(16)) {}
};

TEST_F(Ulo, requests) {
    check<C>(unit, command,
             {
                 {{}, [](C& c) { return c.setRing(true); }, 0, "O 10 06 A0 00 00 00 00 A0"},
                 {{}, [](C& c) { return c.setRing(false); }, 0, "O 10 06 A0 00 FF 00 00 5F"},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOOFF); }, 0, ""},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOON); }, 0, "O 10 03 B0 00 B0"},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOON); }, 0, ""},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOOFF); }, 0, "O 10 03 B1 00 B1"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_ATTACH); }, 1, ""},
             });
    unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOON), DM_RESULT_FAIL);
    EXPECT_EQ(value(&C::getAudioState)(command), AUDIO_STATE_MONOOFF) << "a refused state is not kept";
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "0.0.0");
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE, 5), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "321");
    receive({0x10, 4, 0x10, 0x02, 0x01});
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "258");
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "321");
}

TEST(UloCommand, refusesRequestsThatDoNotFit) {
    AttachedDevice<UloCommand, UloEvent> device(describe(4));
    EXPECT_EQ(device.command().EnableAudio(true), DM_RESULT_FAIL);
    EXPECT_EQ(sent(device.unit), "");
    device.command().GetFirmwareVersion();
    EXPECT_EQ(sent(device.unit), "O 10 02 90 90");
}

/// Signing off while a heartbeat runs must neither hang nor leave one behind.
TEST_F(Ulo, heartbeatWhileSignedOn) {
    const Platform::FasterClock fast(100);
    EXPECT_EQ(command.registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    ASSERT_TRUE(unit.waitForCount(4));
    EXPECT_THAT(sent(unit), testing::StartsWith("O 10 02 90 90; O 10 02 98 98; O 10 02 98 98"));
    for (int round = 0; round < 30; ++round) {
        std::thread other([&] { command.SetSignOn(true); });
        command.SetSignOn(false);
        other.join();
    }
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    sent(unit);
    Platform::sleepFor(3s);
    EXPECT_EQ(sent(unit), "");
}

TEST_F(Ulo, reports) {
    EXPECT_EQ(receive({0x10, 2, 0x30}), "button 7; talk 7; audio 1");
    EXPECT_EQ(sent(unit), "O 10 03 B0 00 B0");
    EXPECT_EQ(receive({0x10, 2, 0x31}), "button 7; talk 7; audio 2");
    EXPECT_EQ(sent(unit), "O 10 03 B1 00 B1");
    EXPECT_EQ(receive({0x20, 3, 0x18, 1}), "");
    EXPECT_TRUE(command.GetVoipReady());
    EXPECT_EQ(receive({0x20, 3, 0x30, 1}), "");
    feedBrokenReports(events, {{0x10, 4, 0x10, 1, 2}, {0x10, 3, 0x1C, 1}, {0x10, 2, 0x30}});
}

TEST_F(Ulo, opensTheMicrophoneAtMostOnceASecond) {
    mixer.known = true;
    const Bytes muted{0x10, 3, 0x1C, 1}, unmuted{0x10, 3, 0x1C, 0};
    EXPECT_EQ(receive(muted), "mute 1");
    EXPECT_EQ(receive(unmuted), "") << "too early";
    EXPECT_EQ(sent(unit), "O 10 03 9C 01 9D") << "the device is set back";
    EXPECT_EQ(value(&C::getMute)(command), 1);
    const Platform::FasterClock fast(20);
    Platform::sleepFor(1100ms);
    EXPECT_EQ(receive(unmuted), "mute 0");
    EXPECT_EQ(mixer.calls.take(), "attach Virtual device; mute 0");
    EXPECT_EQ(receive(muted), "mute 1") << "a mute is never undone";
    EXPECT_EQ(sent(unit), "");
}

} // namespace
