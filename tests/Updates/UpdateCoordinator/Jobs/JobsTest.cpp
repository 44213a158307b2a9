// labels: threads
// The jobs for settings, downloads and upgrades, as the runtime's coordinator runs them.
#include "Api/Calls/CallID.h"
#include "TesselRuntime/SoftwareCheckHandler.h"
#include "Updates/UpdateCoordinator/JobRun.h"
#include "Updates/UpdateCoordinator/UpdateServiceServices.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SessionClient.h"
#include "tests/Updates/InstalledRuntime.h"
#include "tests/Updates/UpdateCoordinator/UpdateWitness.h"

#include <gmock/gmock.h>

#include <sys/mount.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

namespace {

namespace fs = std::filesystem;
using enum IUpdateHandler::DeployMode;
using enum UpdateWitness::Role;
using testing::EndsWith;

class JobsTest : public testing::Test {
protected:
    JobsTest() { startAs("3.4.9.9"); }

    void startAs(const std::string& version) {
        ShutDownTesselRuntime();
        std::ofstream(runtime.bundle / "Contents/Info.txt") << "CFBundleVersion=" << version << "\n";
        coordinator = &runtime.startDesktop();
        coordinator->RegisterUpdateListener(witness);
        coordinator->SetUpdateStatusReported(witness.get());
    }
    /// Returns the last report, once all jobs have run.
    std::string outcome() {
        EXPECT_TRUE(eventually([&] { return !coordinator->HasPendingJobs(); }));
        const std::string reports = witness->take(Reports);
        return reports.substr(reports.rfind(' ') + 1);
    }
    std::string start(const char* id) {
        EXPECT_EQ(coordinator->StartUpdate(id), 0);
        return outcome();
    }

    const std::shared_ptr<UpdateWitness> witness = std::make_shared<UpdateWitness>();
    InstalledRuntime runtime{2};
    const fs::path home = runtime.home.path();
    UpdateCoordinator* coordinator = nullptr;
};

TEST_F(JobsTest, DeviceSettingsThatPartlyFailAreNamed) {
    const DevSettingDataLockable settings[] = {setting(SETTING_RING_TONE_VOIP, "sound3", LOCK_STATE_LOCKED),
                                               setting(SETTING_DESKREST, "1", LOCK_STATE_LOCKED),
                                               setting(SETTING_RING_TONE_PSTN, "sound1", LOCK_STATE_LOCKED)};
    IUpdateHandler::DevSettUpdate update{
        .deployMode = dmSilent, .pid = 0x0C10, .settingsCount = 3, .settings = settings};
    coordinator->ReceiveDevSettUpdate("absent", update);
    EXPECT_EQ(outcome(), "absent:failed/unknown");

    VirtualDevice::Description description = VirtualDevice::standard();
    description.productId = update.pid;
    VirtualDevice headset(description);
    headset.setFeature({3, 0xE5});
    headset.plug();
    EXPECT_TRUE(eventually([&] {
        coordinator->ReceiveDevSettUpdate("three", update);
        return outcome() == "three:partial/unsupported";
    }));
    EXPECT_TRUE(headset.waitForFeature({3, 0xE8}));

    update.settingsCount = 1;
    update.newPassword = "key";
    const auto isPassword = [](const VirtualDevice::Written& each) {
        return each.report.size() > 1 && each.report[0] == 5 && each.report[1] == 0x10;
    };
    EXPECT_TRUE(std::ranges::none_of(headset.written(), isPassword));
    coordinator->ReceiveDevSettUpdate("one", update);
    EXPECT_EQ(outcome(), "one:completed");
    EXPECT_TRUE(headset.waitForOutput({5, 0x10, 3, 'k', 'e', 'y'}));

    update.settingsCount = 0;
    coordinator->ReceiveDevSettUpdate("none", update);
    EXPECT_EQ(outcome(), "none:completed");
    update.impossibleSettings = {"ringTonVoip"};
    coordinator->ReceiveDevSettUpdate("impossible", update);
    EXPECT_EQ(outcome(), "impossible:failed/unsupported");
}

TEST_F(JobsTest, SoftwareSettingsWaitForTheEndOfACall) {
    ISessionManager* sessions = nullptr;
    getSessionManager(&sessions);
    IUpdateHandler::SwSettUpdate update{.deployMode = dmSilent};
    getConfigManager(&update.configurationManager);
    const auto keepsLinkUp = [&] {
        return update.configurationManager->GetUserPreferences().keepLinkUp.value;
    };
    const bool before = keepsLinkUp();
    update.userPreferences = {{USER_PREF_KEEP_LINK_UP, !before, USER_PREF_LOCK}};
    {
        const SessionClient softphone(dynamic_cast<SessionManager&>(*sessions), L"Softphone");
        Corvex::CallID call{1};
        softphone.commands->outgoingCall(&call, nullptr, ToHeadset);
        coordinator->ReceiveSwSettUpdate("policy", update);
        witness->takeAfter(Reports, "policy:started");
        Platform::sleepFor(std::chrono::milliseconds(500));
        EXPECT_TRUE(coordinator->HasPendingJobs());
    }
    EXPECT_EQ(outcome(), "policy:completed");
    EXPECT_TRUE(eventually([&] { return keepsLinkUp() != before; }));
}

TEST_F(JobsTest, AThemeReplacesNoFileAndCanBeTriedAgain) {
    const std::string source = home / "source";
    std::ofstream(source) << "waves";
    std::ofstream(home / "theme") << "old";
    coordinator->ReceiveVerdantThemeDownload("t", "t1", {dmAdvertise, source.c_str(), home / "theme"});
    EXPECT_EQ(start("t1"), "t1:failed/unknown");
    EXPECT_EQ(coordinator->GetUpdateStatus("t1")->state, UpdateState::Failed);
    EXPECT_EQ(contentOf(home / "theme"), "old");
    fs::remove(home / "theme");
    EXPECT_EQ(start("t1"), "t1:completed");
    EXPECT_EQ(coordinator->GetUpdateStatus("t1")->state, UpdateState::Done);
    EXPECT_EQ(contentOf(home / "theme"), "waves");

    const fs::path small = home / "small disk";
    fs::create_directory(small);
    if (mount("tmpfs", small.c_str(), "tmpfs", 0, "size=4k") != 0) GTEST_SKIP() << "no mounts of its own";
    std::ofstream(source) << std::string(100'000, 'w');
    coordinator->ReceiveVerdantThemeDownload("u", "u1", {dmAdvertise, source.c_str(), small / "theme"});
    EXPECT_EQ(start("u1"), "u1:failed/unknown");
    EXPECT_TRUE(fs::is_empty(small)) << "half a theme would pass for a whole one";
    umount2(small.c_str(), MNT_DETACH);
}

TEST_F(JobsTest, AFirmwareDownloadNeedsAMapForTheDevicesVersion) {
    UpdateArchive archive = UpdateArchive::of(0xAD03, {{"usb", "firmware"}});
    archive.files["map.xml"] = "the map";
    archive.files["rules.json"].insert(1, R"("pstoremap": [{"version": "120", "filename": "map.xml"}], )");
    const std::string path = archive.write();
    IUpdateHandler::FWUpdate offer;
    offer.deployMode = dmAdvertise;
    offer.url = path.c_str();
    coordinator->ReceiveFWUpdate("fw", offer);

    coordinator->ReceiveFWUDownload("fw", "fw1", {.pid = 0xAD03, .deviceVersion = 120});
    EXPECT_EQ(start("fw1"), "fw1:failed/invalidRulesFile");
    coordinator->ReceiveFWUDownload("fw", "fw1", {.pid = 0xAD03, .deviceVersion = 0x120});
    EXPECT_EQ(start("fw1"), "fw1:completed");
    EXPECT_EQ(coordinator->GetUpdateStatus("fw1")->state, UpdateState::Done);
    std::string store;
    Corvex::PathUtils::getPstorePath(store);
    EXPECT_EQ(contentOf(store + "psmap_ad03_0120.xml"), "the map");
    EXPECT_TRUE(fs::is_empty(Corvex::getAppTemporaryFolderUrl()));
}

class UpgradeTest : public JobsTest {
protected:
    UpgradeTest() {
        std::ofstream properties(runtime.resources / "Tessel.prop");
        for (const auto& [name, work] :
             {std::pair("attachProgram",
                        R"(mkdir -p "$4/Corvex Software"; :>"$4/Corvex Software/Corvex Software.pkg")"),
              std::pair("installerProgram", R"(printf interactive >>~/installed)"),
              std::pair("silentInstallerProgram", R"(printf silent >>~/installed)")}) {
            std::ofstream(home / name) << "#!/bin/sh\n" << work << "\n";
            fs::permissions(home / name, fs::perms::owner_all);
            properties << name << "=" << (home / name).string() << "\n";
        }
    }

    static UpdateArchive installer(const std::string& kind = "DMG") {
        UpdateArchive archive;
        archive.files["Setup.dmg"] = "disk image";
        archive.files["rules.json"] =
            R"({"type": "Software", "version": "3.5.0.1", "components": [{"fileType": ")" + kind +
            R"(", "fileName": "Setup.dmg"}]})";
        return archive;
    }
    std::string upgrade(const UpdateArchive& archive, IUpdateHandler::DeployMode mode) {
        const std::string path = archive.write();
        IUpdateHandler::SWUpdate update;
        update.kind = IUpdateHandler::SWUpdate::kDesktopSoftware;
        update.deployMode = mode;
        update.version = "3.5.0.1";
        update.url = path.c_str();
        coordinator->ReceiveSoftware("up", update);
        return isUnattended(mode) ? outcome() : start("up");
    }
    static fs::path versionFile() { return Corvex::PathUtils::getCurrentVersionFilepath(); }
};

TEST_F(UpgradeTest, TheNextStartTellsHowItWent) {
    // clang-format off
    const struct {
        IUpdateHandler::DeployMode mode;
        const char *installer, *versionAfterwards, *report;
    } cases[] = {
        {dmSilent,    "silent",      "3.5.0.1", "up:completed"},
        {dmForced,    "silent",      "3.4.9.9", "up:failed/unknown"},
        {dmAdvertise, "interactive", "",        "up:failed/unknown"},
    };
    // clang-format on
    for (const auto& [mode, started, version, report] : cases) {
        startAs("3.4.9.9");
        EXPECT_EQ(upgrade(installer().withCheckFile(), mode), "up:started");
        EXPECT_EQ(contentOf(home / "installed"), started);
        EXPECT_EQ(contentOf(versionFile()), "3.4.9.9\nup");
        fs::remove(home / "installed");

        startAs(version);
        SoftwareCheckHandler handler(nullptr);
        handler.OnAuthenticationStatusChanged({false});
        EXPECT_EQ(outcome(), "");
        handler.OnAuthenticationStatusChanged({true});
        EXPECT_EQ(outcome(), report);
        EXPECT_FALSE(fs::exists(versionFile()));
        std::ofstream(versionFile()) << "1.0.0.0\nlater";
        handler.OnAuthenticationStatusChanged({true});
        EXPECT_EQ(outcome(), "") << "it asks once";
    }
}

TEST_F(UpgradeTest, ItCannotBeScheduled) {
    EXPECT_EQ(upgrade(installer().withCheckFile(), dmScheduled), "up:failed/deviceNotSupported");
}

TEST_F(UpgradeTest, NothingUncheckedIsInstalled) {
    UpdateArchive changed = installer().withCheckFile();
    changed.files["Setup.dmg"][0] = 'D';
    for (const UpdateArchive& archive : {changed, installer(), installer("pkg").withCheckFile()})
        EXPECT_EQ(upgrade(archive, dmSilent), "up:failed/invalidRulesFile");
    EXPECT_FALSE(fs::exists(versionFile()));

    fs::remove(runtime.resources / "Tessel.prop");
    EXPECT_EQ(upgrade(installer().withCheckFile(), dmSilent), "up:failed/unknown");
    EXPECT_FALSE(fs::exists(home / "installed"));
}

TEST(UpdateServiceServices, LeavesItsRequestAndTakesNoOldProcessId) {
    const InstalledRuntime runtime(1000);
    const LogCapture log;
    const fs::path folder = runtime.resources / "Corvex";
    fs::create_directory(folder);
    std::ofstream(folder / "BSPID") << " 4711\n";
    EXPECT_EQ(UpdateServiceServices::getProcessFromPIDFile(), nullptr);
    int exitCode = 0;
    const UpdateServiceServices bridge(UpdateServiceServices::SrvUpdateType::Silent, 30);
    EXPECT_FALSE(bridge.updateServiceExecute("/tmp/x/Setup.dmg", exitCode).first);
    EXPECT_THAT(contentOf(folder / "MajorUpgrade.config"), EndsWith("|silent|/tmp/x/Setup.dmg"));
    EXPECT_EQ(log.count("Extracted pid: 4711"), 1);
    EXPECT_EQ(log.count("Marker file opening failed."), 30);
}

} // namespace
