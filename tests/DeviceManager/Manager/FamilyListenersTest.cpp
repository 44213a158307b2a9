#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallDeviceListener.h"
#include "DeviceManager/Families/Gorvath/VessaDeviceListener.h"
#include "DeviceManager/Families/Venlo/VenloDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"
#include "tests/Support/AttachedDevice.h"

#include <gtest/gtest.h>

#include <string>

namespace {

template <typename Listener>
void expectPresence(DDPresence presence, uint8_t shown) {
    AttachedDevice<BaseHostCommand, BaseDeviceEvents, Listener> display(VirtualDevice::standard());
    EXPECT_EQ(display.listener().setPresence(3, presence), 0);
    EXPECT_TRUE(display.unit.waitForOutput({5, 0xFF, 1, 8, 1, 2, 0, 2, 0, 3, shown}));
}

/// What the requests answer one after the other while the host command offers none of them.
template <typename Listener>
std::string answersWithoutInterfaces() {
    AttachedDevice<ChimehallCommand, BaseDeviceEvents, Listener> device(VirtualDevice::standard());
    IDeviceListener& listener = device.listener();
    bool on = false;
    LineType line{};
    int32_t state = 0;
    std::string answers;
    for (const DMResult result :
         {listener.getDefaultLine(line), listener.setDefaultLine(LINE_TYPE_PSTN), listener.inCall(true),
          listener.setActiveLink(LINE_TYPE_VOIP, true), listener.hold(LINE_TYPE_VOIP, true),
          listener.isLineActive(LINE_TYPE_VOIP, on), listener.getHoldState(LINE_TYPE_VOIP, on),
          listener.getDeskrest(on), listener.getAudioMixerState(state), listener.setAudioMixerState(0)})
        answers += std::to_string(result);
    return answers;
}

TEST(FamilyListeners, KeepTheirOwnAnswers) {
    EXPECT_EQ(answersWithoutInterfaces<BaseDeviceListener>(), "5555555555");
    EXPECT_EQ(answersWithoutInterfaces<BaseDisplayDeviceListener>(), "5505511555");
    EXPECT_EQ(answersWithoutInterfaces<VessaDeviceListener>(), "1551111551");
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
