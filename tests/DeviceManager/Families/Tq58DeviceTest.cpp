#include "DeviceManager/Families/Tq58/Tq58Command.h"
#include "DeviceManager/Families/Tq58/Tq58Event.h"
#include "tests/Support/FamilyTest.h"

#include <gmock/gmock.h>

namespace {

using namespace Family;
using C = Tq58Command;

/// Feature 4, lowest bit first: 01, an unnamed one for the ringer, 8F, A1.
VirtualDevice::Description describe() {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.versionNumber = 0x1A2D;
    device.descriptor = B(0xFFA0, 3)
                            .buttons(B::Input, 3, {0xB1, 0xB2, 0xB5, 0xB7, 0xA1, 0x42})
                            .value(B::Input, 7, 0xE7, 8, 7)
                            .value(B::Output, 8, 0xE7, 8, 7)
                            .buttons(B::Feature, 4, {0x01, 0x02, 0x8F, 0xA1})
                            .buttons(B::Feature, 5, {0x13})
                            .build();
    return device;
}

class Tq58 : public FamilyTest<Tq58Command, Tq58Event> {
protected:
    Tq58() : FamilyTest(describe()) {}

    const Platform::FasterClock fast{20};
};

TEST_F(Tq58, commands) {
    check<C>(unit, command,
             {
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_SIGNON); }, 0, "F 04 01; O 08 34"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_EXSIGNCM); }, 0, "F 04 05; O 08 34"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_ATTACH); }, 1, "O 08 34"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_SIGNOFF); }, 0, "F 04 01"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_DETACH); }, 1, ""},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOON); }, 0, "F 04 0D"},
                 {{}, [](C& c) { return c.setRing(true); }, 0, "F 04 0F"},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_STEREOON); }, 5, ""},
                 {{}, value(&C::getAudioState), AUDIO_STATE_STEREOON, ""},
                 {{}, [](C& c) { return c.setRing(false); }, 0, "F 04 0D"},
                 {{5, 1}, [](C& c) { return c.isSupported(FEATURE_TYPE_PERIPHERAL_DEVICE); }, 1, ""},
                 {{5, 0}, [](C& c) { return c.isSupported(FEATURE_TYPE_PERIPHERAL_DEVICE); }, 0, ""},
             });
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1a2d");
    EXPECT_EQ(version(command, VERSION_TYPE_USB, 4), "2");
    unit.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    EXPECT_NE(command.registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
    EXPECT_THAT(sent(unit), testing::Not(testing::HasSubstr("O 08")));
}

TEST_F(Tq58, reports) {
    mixer.known = true;
    // clang-format off
    constexpr struct {
        uint8_t bit;
        const char* made;
        const char* broken;
    } cases[] = {
        {0x01, "button 1",         ""},
        {0x02, "button 2",         ""},
        {0x04, "button 5; mute 1", "button 8; mute 0"},
        {0x08, "button 7; talk 7", "button 7; talk 7"},
        {0x10, "audio 2",          ""},
        {0x20, "button 0",         ""},
    };
    // clang-format on
    for (const auto& one : cases) {
        EXPECT_EQ(receive({3, one.bit}), one.made) << int{one.bit};
        EXPECT_EQ(value(&C::getMute)(command), one.bit == 0x04);
        EXPECT_EQ(receive({3, 0}), one.broken) << int{one.bit};
    }
    EXPECT_EQ(value(&C::getMute)(command), 0);
    EXPECT_EQ(mixer.calls.take(), "attach Virtual device; up; down; mute 0");

    receive({7, 0, 0x12, 0xAB, 0x34});
    EXPECT_EQ(command.getProductId(), 0) << "the report is cut off";
    receive({7, 0, 0x12, 0xAB, 0x34, 0x92});
    EXPECT_EQ(command.getProductId(), 0xAB12);
    EXPECT_EQ(command.getVersionNumber(), 0x9234);
    feedBrokenReports(events, {{3, 0x3F}, {7, 0, 1, 2, 3, 4, 5}});
}

} // namespace
