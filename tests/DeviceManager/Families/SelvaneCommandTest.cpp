#include "DeviceManager/Families/Selvane/SelvaneCommand.h"
#include "tests/Support/FamilyDevice.h"

#include <gtest/gtest.h>

namespace {

using namespace Family;
using C = SelvaneCommand;

/// Every usage has a feature report of its own, whose id is the usage.
VirtualDevice::Description describe(std::initializer_list<uint8_t> buttons,
                                    std::initializer_list<uint8_t> values) {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    B descriptor(0xFFA0, 3);
    descriptor.buttons(B::Input, 1, {0xB7}).buttons(B::Output, 2, {0x8D, 0x8F});
    for (const uint8_t usage : buttons)
        descriptor.buttons(B::Feature, usage, {usage});
    for (const uint8_t usage : values)
        descriptor.value(B::Feature, usage, usage, 16);
    device.descriptor = descriptor.build();
    return device;
}

TEST(SelvaneCommand, settings) {
    AttachedDevice<SelvaneCommand> headset(describe({0x26, 0x72, 0xC1}, {0x25, 0x27, 0x45}));
    check<C>(
        headset.unit, headset.command(),
        {
            {{0x72, 1}, value(&C::getWearingSensorEnabled), 0, ""},
            {{}, [](C& c) { return c.setWearingSensorEnabled(true); }, 0, "F 72"},
            {{0xC1, 0}, [](C& c) { return c.setMuteOffVoicePrompt(true); }, 0, "F C1 01"},
            {{}, value(&C::getMuteOffVoicePrompt), 1, ""},
            {{0x26, 1}, [](C& c) { return c.setSCOTone(false); }, 0, "F 26"},
            {{}, value(&C::getSCOTone), 0, ""},
            {{0x27, 9, 0}, [](C& c) { return c.setMutePromptInterval(119); }, 0, "F 27 01"},
            {{}, value(&C::getMutePromptInterval), 60, ""},
            {{}, [](C& c) { return c.setMutePromptInterval(30); }, 0, "F 27 01"},
            {{}, [](C& c) { return c.setMutePromptInterval(0); }, 0, "F 27"},
            {{0x45, 9, 4}, value(&C::getLanguage), 0x409, ""},
            {{0x25, 0x05, 0}, [](C& c) { return c.setAutoPause(SENSOR_CONTROL_ENABLED); }, 0, "F 25 05 03"},
            {{}, value(&C::getAutoPause), SENSOR_CONTROL_ENABLED, ""},
            {{}, [](C& c) { return c.setAutoPause(SENSOR_CONTROL_DISABLED); }, 0, "F 25 05 02"},
            {{}, value(&C::getAutoPause), SENSOR_CONTROL_DISABLED, ""},
            {{0x25, 0, 1}, value(&C::getAutoPause), SENSOR_CONTROL_UNDEFINED, ""},
            {{}, [](C& c) { return c.setLanguage(0x409); }, 5, ""},
            {{}, [](C& c) { return c.setDefaultFeature(); }, 5, ""},
        });
    IDeviceSettingsExt* settings = nullptr;
    EXPECT_TRUE(headset.command().getQuery()->query(&settings));
}

TEST(SelvaneCommand, withoutTheUsages) {
    AttachedDevice<SelvaneCommand> headset(describe({0x70}, {}));
    uint16_t language = 7;
    EXPECT_EQ(headset.command().getLanguage(language), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(language, 0);
    check<C>(headset.unit, headset.command(),
             {
                 {{}, [](C& c) { return c.setWearingSensorEnabled(true); }, 5, ""},
                 {{}, [](C& c) { return c.setMutePromptInterval(60); }, 5, ""},
                 {{}, [](C& c) { return c.setAutoPause(SENSOR_CONTROL_ENABLED); }, 5, ""},
             });
}

} // namespace
