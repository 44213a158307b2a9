#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "Updates/UpdateCoordinator/JobPrereqs.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(NarrowBand, IsWrittenOnlyForTheProductsThatNeedIt) {
    constexpr PID_T kPid = VirtualWqDevice::kProductId;
    const ManagedDevices devices;
    VirtualWqDevice base(VirtualWq::Model::base());
    base.plug();
    DeviceSettingsCoordinator settings;
    const auto bandwidths = [&] {
        std::string values;
        for (const auto& setting : settings.GetDevSettings(
                 kPid,
                 {SETTING_AUDIO_BANDWIDTH_PSTN, SETTING_AUDIO_BANDWIDTH_VOIP, SETTING_AUDIO_BANDWIDTH_MOBILE},
                 nullptr))
            values += setting.value.symbol[0];
        return values;
    };
    ASSERT_TRUE(eventually([&] { return !bandwidths().empty(); }));
    for (const auto id :
         {SETTING_AUDIO_BANDWIDTH_PSTN, SETTING_AUDIO_BANDWIDTH_VOIP, SETTING_AUDIO_BANDWIDTH_MOBILE})
        settings.StartDeviceSettings(kPid).Set({.id = id, .value = {.symbol = "wideband"}});

    FWUpdateJobPrereq().settingsHandler(kPid, &settings);
    FWUpdateJobPrereq().settingsHandler(0xAC11, &settings); // not attached
    EXPECT_EQ(bandwidths(), "www");
    FWUpdateJobPrereq::handleOrrinSettings(kPid, &settings);
    EXPECT_EQ(bandwidths(), "wnw");
    FWUpdateJobPrereq::handleMarivoSettings(kPid, &settings);
    EXPECT_EQ(bandwidths(), "nnn");
}

} // namespace
