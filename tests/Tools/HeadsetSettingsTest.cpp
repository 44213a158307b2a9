// labels: threads
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tools/virtual-headset/Headset.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>

using namespace std::chrono_literals;

namespace {

template <typename Value>
Value answerOf(std::future<Value> question) {
    if (question.wait_for(kWaitLimit) != std::future_status::ready) throw std::runtime_error("no answer");
    return question.get();
}

TEST(VirtualHeadset, KeepsWhatTheProductSetsAndTellsWhenItIsWorn) {
    const ManagedDevices devices;
    ArrivalRecorder arrivals;
    devices.manager->registerCallback(&arrivals);
    EventLog said;
    Headset headset(
        {std::getenv("TESSEL_HID_SOCKET"), 0x0C10, [&](const std::string& text) { said.add(text); }});
    VirtualBus::whenListening([&] { headset.plug(); });
    ASSERT_EQ(arrivals.arrivals(1).size(), 1U);
    {
        OwnedDeviceDecorator device(arrivals.arrivals(1)[0].path);
        auto& settings = dynamic_cast<IDeviceSettings&>(*device.getHostCommand());
        said.take();
        EXPECT_EQ(settings.setVOIPRing(DEVICE_RING_TONE_TYPE_3), DM_RESULT_SUCCESS);
        EXPECT_EQ(settings.setMobileRingVolume(VOLUME_LEVEL_LOW), DM_RESULT_SUCCESS);
        EXPECT_EQ(device.HID1_SetFeatureLock(0x10300), DM_RESULT_SUCCESS);
        EXPECT_EQ(device.SetPassword("1234"), DM_RESULT_SUCCESS);
        EXPECT_EQ(said.take(4), "the product sets the computer's ring tone to 2; "
                                "the product sets the mobile phone's ring volume to 1; "
                                "the product locks 3 of the settings; the product sets a password");
    }
    headset.unplug();
    ASSERT_EQ(arrivals.removals(1).size(), 1U);
    headset.plug();
    ASSERT_EQ(arrivals.arrivals(2).size(), 2U);

    std::optional<DeviceEventsRecorder> events;
    IDevice* opened = nullptr;
    ASSERT_EQ(devices.manager->getDevice(arrivals.arrivals(2)[1].path.c_str(), &opened), DM_RESULT_SUCCESS);
    OwnedDeviceDecorator device(opened);
    opened->attach();
    const auto& settings = dynamic_cast<IDeviceSettings&>(*device.getHostCommand());
    eDeviceRingTone tone{};
    VolumeLevel volume{};
    bool isProtected = false;
    settings.getVOIPRing(tone);
    settings.getMobileRingVolume(volume);
    settings.isPasswordProtected(isProtected);
    EXPECT_EQ(tone, DEVICE_RING_TONE_TYPE_3);
    EXPECT_EQ(volume, VOLUME_LEVEL_LOW);
    EXPECT_TRUE(isProtected);
    EXPECT_EQ(answerOf(device.HID1_GetFeatureLock()), 0x10300U);
    EXPECT_STREQ(answerOf(device.GetPassword()).c_str(), "1234");

    events.emplace(*device.getDeviceEvents());
    for (const auto& [command, state] : {std::pair{"don", HEADSET_STATE_DON}, {"doff", HEADSET_STATE_DOFF}}) {
        ASSERT_TRUE(obey(headset.commands(), command));
        EXPECT_EQ(events->log.take(1), "state " + std::to_string(state));
    }
    devices.manager->unregisterCallback(&arrivals);
}

} // namespace
