// Host commands of the two families with a screen.

#include "DeviceManager/Families/Brevo/BrevoCommand.h"
#include "DeviceManager/Families/Venlo/VenloCommand.h"
#include "tests/Support/FamilyDevice.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using namespace Family;

VirtualDevice::Description describe(bool hasPipe) {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.versionNumber = 0x12AB;
    B descriptor(0xFFA0, 3);
    descriptor.buttons(B::Input, 1, {0xB7})
        .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0xA1})
        .value(B::Output, 0x9C, 0x9C, 8)
        .value(B::Feature, 0x9B, 0x9B, 8)
        .buttons(B::Feature, 0xC9, {0xC9})
        .buttons(B::Feature, 0xCE, {0xCE});
    if (hasPipe) descriptor.value(B::Output, 0x31, 0x31, 8);
    device.descriptor = descriptor.build();
    return device;
}

void prepare(VirtualDevice& unit) {
    unit.setFeature({0xC9, 0});
    unit.setFeature({0xCE, 0});
}

constexpr char kSignOn[] = "O 02 03; O 02 07; O 02 03";

TEST(DisplayHostCommand, brevo) {
    using C = BrevoCommand;
    AttachedDevice<BrevoCommand> device(describe(true), prepare);
    check<C>(device.unit, device.command(),
             {
                 {{},
                  [](C& c) { return c.registerCommand(REGISTRATION_SIGNON); },
                  0,
                  std::string(kSignOn) + "; O 31 02; F C9 01; F CE 01"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_ATTACH); }, 0, kSignOn},
                 {{}, value(&C::getEnableDisplay), 1, ""},
                 {{}, [](C& c) { return c.SendDTMFKey(5); }, 0, "O 9C 05"},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_MONOON); }, 0, "O 02 0B"},
                 {{}, [](C& c) { return c.setAudioState(AUDIO_STATE_STEREOON); }, 5, ""},
                 {{}, [](C& c) { return c.isSupported(FEATURE_TYPE_CORDED); }, 0, ""},
                 {{}, [](C& c) { return c.isSupported(FEATURE_TYPE_MAKE_CALL); }, 1, ""},
             });
    EXPECT_EQ(version(device.command(), VERSION_TYPE_BASE), "12AB");
    EXPECT_EQ(version(device.command(), VERSION_TYPE_BASE, 4), "1");
    EXPECT_EQ(version(device.command(), VERSION_TYPE_REMOTE), "5");
    IDisplayDeviceCommand* display = nullptr;
    EXPECT_TRUE(device.command().getQuery()->query(&display));
}

/// One family reports that its screen could not be started, the other goes on.
TEST(DisplayHostCommand, withoutAPipe) {
    {
        AttachedDevice<BrevoCommand> device(describe(false), prepare);
        EXPECT_EQ(device.command().registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_FAIL);
        EXPECT_EQ(sent(device.unit), kSignOn);
    }
    AttachedDevice<VenloCommand> device(describe(false), prepare);
    EXPECT_EQ(device.command().registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    EXPECT_EQ(sent(device.unit), std::string(kSignOn) + "; F C9 01; F CE 01");
    EXPECT_EQ(value(&VenloCommand::getPSTNRing)(device.command()), -5);
    EXPECT_TRUE(device.command().isSupported(FEATURE_TYPE_CORDED));
}

} // namespace
