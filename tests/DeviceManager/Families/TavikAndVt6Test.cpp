// labels: threads
// Two families that differ from the first generation in how they register and tell versions.

#include "DeviceManager/Families/Ostrel/Vt6HostCommand.h"
#include "DeviceManager/Families/Tavik/TavikHostCommand.h"
#include "tests/Support/FamilyDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace {

using namespace Family;
using namespace std::chrono_literals;

VirtualDevice::Description describe() {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.versionNumber = 0x1A2D;
    device.descriptor = B(0xFFA0, 3)
                            .buttons(B::Input, 1, {0xB7})
                            .value(B::Input, 6, 0x84, 16)
                            .value(B::Input, 7, 0xE7, 8, 7)
                            .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0x9E})
                            .value(B::Output, 7, 0xE7, 8, 7)
                            .build();
    return device;
}

TEST(TavikHostCommand, registersByItsVersionReport) {
    using C = TavikHostCommand;
    AttachedDevice<TavikHostCommand> device(describe());
    check<C>(device.unit, device.command(),
             {
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_EXSIGNCM); }, 0, "O 07 34"},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_EXCLUSIVE); }, 1, ""},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_DETACH); }, 0, ""},
                 {{}, [](C& c) { return c.setRing(true); }, 1, ""},
                 {{}, [](C& c) { return c.registerCommand(REGISTRATION_ATTACH); }, 0, "O 07 34"},
                 {{}, [](C& c) { return c.setRing(true); }, 0, "O 02 08"},
                 {{}, [](C& c) { return c.corruptDevice(); }, 0, "O 61 30"},
                 {{}, value(&C::getA2DPEnabled), -5, ""},
                 {{}, [](C& c) { return c.isSupported(FEATURE_TYPE_CORDED); }, 1, ""},
                 {{}, [](C& c) { return c.isSupported(FEATURE_TYPE_BATTERY_LEVEL); }, 0, ""},
             });
}

TEST(Vt6HostCommand, waitsForItsBaseVersion) {
    AttachedDevice<Vt6HostCommand> headset(describe());
    Vt6HostCommand& command = headset.command();
    const Platform::TimePoint start = Platform::now();
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "") << "no answer";
    EXPECT_GE(Platform::now() - start, 300ms);
    EXPECT_EQ(sent(headset.unit), "O 02 04; O 02; O 02 04; O 02; O 02 04; O 02");

    std::thread device([&] {
        headset.unit.waitForOutput({2, 0x04});
        headset.unit.send({6, 0, 0});
    });
    EXPECT_EQ(version(command, VERSION_TYPE_BASE), "01.00");
    device.join();
    sent(headset.unit);
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 5), "2");
    EXPECT_EQ(version(command, VERSION_TYPE_BASE, 6), "01.00");
    EXPECT_EQ(sent(headset.unit), "") << "known already";
    EXPECT_EQ(version(command, VERSION_TYPE_USB), "1A2D");
}

} // namespace
