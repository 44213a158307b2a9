#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallDeviceListener.h"
#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gtest/gtest.h>

namespace {

using namespace Family;
using C = ChimehallCommand;

class Chimehall : public FamilyTest<ChimehallCommand, ChimehallEvent, ChimehallDeviceListener> {
protected:
    const Platform::FasterClock fast{20};
};

TEST_F(Chimehall, commands) {
    // clang-format off
    check<C>(unit, command, {
        {{},        call(&C::setRing, true),                        0,                  "O 0B; O 0B 01"},
        {{},        call(&C::setRing, false),                       0,                  "O 0B"},
        {{0xA1, 0}, call(&C::setAudioState, AUDIO_STATE_MONOON),    0,                  "F A1 01"},
        {{},        value(&C::getAudioState),                       AUDIO_STATE_MONOON, ""},
        {{},        call(&C::setAudioState, AUDIO_STATE_STEREOON),  5,                  ""},
        {{0xB5, 1}, value(&C::getMute),                             1,                  ""},
        {{},        call(&C::registerCommand, REGISTRATION_SIGNON), 0,                  ""},
    });
    // clang-format on
    unit.setFeature({0x09, 0x12, 0x34, 0xA6});
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 6), "1.2.3");
    EXPECT_EQ(version(command, VERSION_TYPE_REMOTE), "4.10.") << "cut to five characters";
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 5), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1A2D");
    EXPECT_EQ(version(command, VERSION_TYPE_USB, 0), "1");
    EXPECT_EQ(version(command, VERSION_TYPE_TUNING), "5");
}

TEST_F(Chimehall, buttons) {
    mixer.known = true;
    unit.setFeature({0xB5, 0});
    // clang-format off
    const struct {
        uint8_t usage;
        const char* made;
        const char* broken;
        const char* sound;
    } cases[] = {
        {0xA1, "audio 1",           "audio 2", ""},
        {0xB1, "button 1",          "",        "attach Virtual device; up"},
        {0xB2, "button 2",          "",        "down"},
        {0xB3, "button 3; flash 3", "",        ""},
        {0xB4, "button 4",          "",        ""},
        {0xB5, "mute 0; button 5",  "",        "mute 0"},
        {0xB6, "button 6; smart 6", "",        ""},
        {0xB7, "button 7; talk 7",  "",        ""},
        {0xBF, "button 0",          "",        ""},
    };
    // clang-format on
    for (const auto& one : cases) {
        SCOPED_TRACE(one.made);
        EXPECT_EQ(receive(Family::buttons({one.usage})), one.made);
        EXPECT_EQ(receive(Family::buttons({one.usage})), "");
        EXPECT_EQ(mixer.calls.take(), one.sound);
        EXPECT_EQ(receive(Family::buttons({})), one.broken);
    }
}

TEST_F(Chimehall, brokenReports) {
    feedBrokenReports(events, {Family::buttons({0xA1, 0xB1, 0xB5, 0xB7}), Family::buttons({})});
    receive(Family::buttons({}));
    EXPECT_EQ(receive(Family::buttons({0xB7})), "button 7; talk 7");
}

} // namespace
