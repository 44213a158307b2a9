#include "DeviceManager/ChimehallDevice/ChimehallDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"
#include "DeviceManager/VenloDevice/VenloDeviceListener.h"
#include "tests/DeviceManager/FirstGeneration/AttachedDevice.h"

namespace {

template <typename Listener>
void expectPresence(DDPresence presence, uint8_t shown) {
    AttachedDevice<BaseHostCommand, BaseDeviceEvents, Listener> display(VirtualDevice::standard());
    EXPECT_EQ(display.listener().setPresence(3, presence), 0);
    EXPECT_TRUE(display.unit.waitForOutput({5, 0xFF, 1, 8, 1, 2, 0, 2, 0, 3, shown}));
}

TEST(FamilyListeners, VenloShowsNoPresenceZero) {
    expectPresence<VenloDeviceListener>(0, 1);
    expectPresence<VenloDeviceListener>(6, 6);
    expectPresence<BaseDisplayDeviceListener>(0, 0);
}

TEST(FamilyListeners, ChimehallCannotBeMuted) {
    AttachedDevice<BaseHostCommand, BaseDeviceEvents, ChimehallDeviceListener> ringer(
        VirtualDevice::standard());
    ringer.unit.forget();
    IDeviceListener& listener = ringer.listener();
    EXPECT_EQ(listener.setMute(true), 5);
    EXPECT_TRUE(ringer.unit.written().empty());
}

} // namespace
