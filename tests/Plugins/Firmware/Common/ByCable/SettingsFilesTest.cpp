#include "Plugins/Firmware/Birch/Birch.h"
#include "Plugins/Firmware/Birch/SequinSettings.h"
#include "Plugins/Firmware/Zephra/VireoSettings.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Plugins/Firmware/Common/ByCable/ByCableFixture.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <tuple>

namespace {

using namespace VirtualWq;
using testing::HasSubstr;

constexpr uint16_t kAutoPause = 0x020A, kMuteReminder = 0x0A22, kLanguage = 0x0E1A;

Model withAllSettings() {
    Node node = Model::base().nodes[kHeadsetAddress];
    node.settings.push_back({0x040C, {1}, 0x040C});
    node.settings.push_back({0x0F18, {2}, 0x0F18});
    std::ranges::find(node.settings, 0x0F00, &Setting::id)->value = byteArray(Bytes{1, 2}); // a mobile line
    return Model::bare(node);
}

class SettingsFileTest : public ByCableFixture {
protected:
    OwnedDevice plug(VirtualWqDevice& played, const char* serialNumber) {
        played.device().description().serialNumber = serialNumber;
        played.plug();
        IDevice* device = nullptr;
        EXPECT_TRUE(eventually([&] {
            return updates.devices.manager->getDevice(played.path().c_str(), &device) == DM_RESULT_SUCCESS;
        }));
        device->attach();
        return OwnedDevice(device);
    }
    static std::filesystem::path file(const char* name) {
        std::string directory;
        Corvex::PathUtils::getUserAppDataDirectory(directory);
        return directory + "/Corvex/" + name;
    }
    template <typename Settings>
    static bool save(const OwnedDevice& device) {
        Settings settings;
        return settings.get(device.get()) == DM_RESULT_SUCCESS &&
               settings.serializeToFile() == DM_RESULT_SUCCESS;
    }
    template <typename Settings>
    static bool restore(const OwnedDevice& device) {
        Settings settings;
        EXPECT_EQ(settings.deserializeFromFile(), DM_RESULT_SUCCESS);
        return settings.set(device.get()) == DM_RESULT_SUCCESS;
    }
    /// Changes three settings on the device, and `state` tells them.
    void change() {
        unit.wq().setValue(kAutoPause, {0});
        unit.wq().setValue(kMuteReminder, u16(1));
        unit.wq().setValue(kLanguage, u16(0x407));
    }
    std::string state() {
        return toHex(
            join({unit.wq().value(kAutoPause), unit.wq().value(kMuteReminder), unit.wq().value(kLanguage)}));
    }

    VirtualWqDevice unit{withAllSettings()};
};

TEST_F(SettingsFileTest, ReturnToTheDeviceThatTheyCameFrom) {
    const OwnedDevice device = plug(unit, "A1");
    ASSERT_TRUE(save<VireoSettings>(device) && save<SelvaneSettings>(device));
    EXPECT_THAT(Corvex::ArchiveUtils::getFileContents(file("VireoSettings.json")),
                HasSubstr("\t\"wideBand\" : true"));
    EXPECT_THAT(Corvex::ArchiveUtils::getFileContents(file("SelvaneSettings.json")),
                HasSubstr("\"CurrentLanguage\" : 1033"));
    change();
    EXPECT_TRUE(restore<SelvaneSettings>(device));
    EXPECT_EQ(state(), "01 03 84 04 07");
    change();
    EXPECT_TRUE(restore<VireoSettings>(device));
    EXPECT_EQ(state(), "01 03 84 04 09");

    std::ofstream(file("SelvaneSettings.json"))
        << R"({"serialNumber": "A1", "autoPause": "yes", "MuteReminder": []})";
    EXPECT_TRUE(restore<SelvaneSettings>(device));
    EXPECT_EQ(state(), "00 00 00 04 09");
}

TEST_F(SettingsFileTest, ReachNoOtherDevice) {
    const OwnedDevice device = plug(unit, "");
    change();
    EXPECT_FALSE(restore<VireoSettings>(device));
    VirtualWqDevice other(withAllSettings());
    ASSERT_TRUE(save<VireoSettings>(plug(other, "B2")));
    EXPECT_FALSE(restore<VireoSettings>(device));
    std::ofstream(file("VireoSettings.json")) << "[1]";
    EXPECT_FALSE(restore<VireoSettings>(device));
    EXPECT_EQ(state(), "00 00 01 04 07");
}

TEST_F(SettingsFileTest, SequinsRecordSurvivesItsFileAndAFailedSaveSaysSo) {
    SequinSettings saved, loaded;
    saved.incidentGainThreshold = -5;
    saved.firstDateUsed = int64_t{1} << 40;
    saved.g616Enabled = true;
    saved.userDefinedStorage = {1, 2, 255};
    ASSERT_EQ(saved.serializeToFile(), DM_RESULT_SUCCESS);
    ASSERT_EQ(loaded.deserializeFromFile(), DM_RESULT_SUCCESS);
    EXPECT_EQ(std::tie(loaded.incidentGainThreshold, loaded.firstDateUsed, loaded.g616Enabled,
                       loaded.userDefinedStorage),
              std::tie(saved.incidentGainThreshold, saved.firstDateUsed, saved.g616Enabled,
                       saved.userDefinedStorage));

    const std::unique_ptr<Birch, IDisposableDeleter> handler(make<Birch>({}));
    EXPECT_TRUE(handler->save_settings() && handler->restore_settings());

    remove(file("SequinSettings.json"));
    create_directories(file("SequinSettings.json") / "in the way");
    EXPECT_EQ(saved.serializeToFile(), DM_RESULT_FAIL);
    EXPECT_FALSE(handler->save_settings());
}

} // namespace
