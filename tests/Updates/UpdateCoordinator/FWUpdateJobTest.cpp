// labels: threads
#include "Updates/UpdateCoordinator/FWUpdateJob.h"

#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Platform/Processes.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Support/DownloadServer.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/LogCapture.h"
#include "tests/Updates/UpdateCoordinator/UpdateWitness.h"
#include "tools/virtual-headset/PnxDevice.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/TuningDevice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <unistd.h>

namespace {

using enum IUpdateHandler::DeployMode;
using enum UpdateWitness::Role;

constexpr PID_T kPid = 0xAD03;
constexpr char kReplug[] = R"("shouldReplug": true)";

UpdateArchive archiveWith(const std::string& keys = "") {
    return UpdateArchive::of(kPid, {{"usb", ":020000000102FB\n:020002000304F5\n", keys}});
}

class FWUpdateJobTest : public testing::Test {
protected:
    FWUpdateJobTest() {
        coordinator.RegisterUpdateListener(witness);
        coordinator.SetUpdateStatusReported(witness.get());
    }

    void offer(const UpdateArchive& archive, IUpdateHandler::DeployMode mode = dmAdvertise,
               PID_T pid = kPid) {
        offer(server.serve("/a.zip", Corvex::ArchiveUtils::getFileContents(archive.write())), mode, pid);
    }
    void offer(const std::string& url, IUpdateHandler::DeployMode mode, PID_T pid) {
        coordinator.ReceiveFWUpdate(
            "a", {{.deployMode = mode, .version = "2", .url = url.c_str(), .displayName = L"Headset"},
                  pid,
                  nullptr,
                  true});
    }
    /// Returns the states of the run.
    std::string run(IUpdateCoordinator::UpdateParamMap params = {}) {
        EXPECT_EQ(coordinator.StartUpdate("a", params), 0);
        EXPECT_TRUE(eventually([&] { return !coordinator.HasPendingJobs(); }));
        return witness->take(States);
    }
    bool isFlashed() const { return device.image() == UpdatableDevice::Bytes{1, 2, 3, 4}; }

    DownloadServer server;
    FirmwareUpdates updates;
    TavikDevice device{onTheVirtualBus(kPid)};
    const std::shared_ptr<UpdateWitness> witness = std::make_shared<UpdateWitness>();
    DeviceSettingsCoordinator settings;
    UpdateCoordinator coordinator{&settings, witness.get(), updates.devices.manager};
};

TEST_F(FWUpdateJobTest, AnOfferReachesTheDeviceOnceThatIsThere) {
    offer(archiveWith().withCheckFile());
    EXPECT_EQ(coordinator.GetUpdates().at(0).description, L"Headset");
    EXPECT_EQ(run({{L"dfuparamRecovery", L"true"}}), "5/3");
    EXPECT_EQ(witness->take(Reports), "a:notStarted a:failed/noDeviceFoundForArchive");

    updates.plug(device, kPid);
    std::atomic<bool> wasMarked = false;
    device.atReport(3, [&] { wasMarked = Platform::isUpdatingFirmware(getpid()); });
    EXPECT_EQ(run(), "2 4 6") << "it is not in its bootloader any more";
    EXPECT_TRUE(isFlashed());
    EXPECT_TRUE(wasMarked) << "another copy of the program could kill this one";
    EXPECT_FALSE(Platform::isUpdatingFirmware(getpid()));
    EXPECT_EQ(witness->take(Reports), "a:started a:completed");
    EXPECT_EQ(witness->take(Pauses), "starting ended");
    EXPECT_EQ(coordinator.GetInfo("a").updateVersion, "9999");
}

TEST_F(FWUpdateJobTest, ABadOrNeedlessArchiveLeavesTheDeviceAlone) {
    updates.plug(device, kPid);
    UpdateArchive damaged = archiveWith().withCheckFile();
    damaged.files["part0.bin"] += "\n";
    const auto withRules = [](const std::string& rules) {
        UpdateArchive archive = archiveWith();
        archive.files["rules.json"] = rules;
        return archive;
    };
    // clang-format off
    const struct {
        UpdateArchive archive;
        const char *states, *pauses; ///< The others let go of the devices only for a sound archive.
    } cases[] = {
        {damaged,                                                    "2 4 5/6", ""},
        {withRules("[1"),                                            "2 4 5/6", ""},
        {withRules(R"({"type": "software"})"),                       "2 4 5/6", ""},
        {archiveWith(R"("fileType": "hex", "fileName": "gone.hex")"), "2 4 5/6", ""},
        {archiveWith(R"("filename": "gone.hex")"),                   "2 4 5/6", ""}, // the requester refuses it
        {archiveWith(R"("version": "100.0")"),                       "2 4 6",   "starting ended"},
    };
    // clang-format on
    for (const auto& [archive, states, pauses] : cases) {
        offer(archive);
        EXPECT_EQ(run(), states) << archive.files.at("rules.json");
        EXPECT_EQ(witness->take(Pauses), pauses) << archive.files.at("rules.json");
    }
    EXPECT_THAT(device.image(), testing::IsEmpty());
}

TEST_F(FWUpdateJobTest, ABaseWhoseHeadsetIsAwayStaysInUse) {
    constexpr PID_T kBase = 0xAC01;
    TuningDevice base(onTheVirtualBus(kBase), TuningDevice::Quirks{.headsetType = 0});
    updates.plug(base, kBase);
    offer(UpdateArchive::of(kBase, {{"base", "image"}, {"hs", "image", R"("headsetId": "1")"}}), dmAdvertise,
          kBase);
    EXPECT_EQ(run(), "2 4 5/3");
    EXPECT_EQ(witness->take(Pauses), "");
}

TEST_F(FWUpdateJobTest, AnUpdateThatWasCutIsFinishedAsARecovery) {
    const LogCapture log(LogLevelInfo);
    const std::string newVersion = "New Firmware version: usb: v.9999";
    updates.plug(device, kPid);
    updates.recorder.answer = &IDFU_UI_EventReceiver::Cancelled;
    device.dropOutAt(3);
    offer(archiveWith());
    EXPECT_THAT(run(), testing::MatchesRegex("2 4 (7 )?5/9"));
    EXPECT_THAT(witness->take(Reports), testing::EndsWith("a:failed/deviceBricked"));
    EXPECT_EQ(log.count(newVersion), 0);

    updates.plug(device, kPid);
    EXPECT_THAT(run({{L"dfuparamRecovery", L"True"}}), testing::StartsWith("5/"))
        << "refused before the download";
    EXPECT_EQ(run({{L"dfuparamRecovery", L"true"}}), "2 4 6");
    EXPECT_TRUE(isFlashed());
    EXPECT_EQ(log.count(newVersion), 1);
}

TEST_F(FWUpdateJobTest, ARecoveryLeavesTheSettingsOfAnotherBaseAlone) {
    constexpr PID_T kBase = 0xAB01;
    PnxDevice broken(onTheVirtualBus(kBase)), other(onTheVirtualBus(kBase));
    other.setLocation(0x01500000);
    broken.dropOutAt(broken.reports().size() + 3);
    updates.recorder.answer = &IDFU_UI_EventReceiver::Cancelled;
    updates.plug(broken, kBase);
    offer(UpdateArchive::of(kBase, {{"usb", std::string(3000, 2)}}), dmAdvertise, kBase);
    EXPECT_THAT(run(), testing::EndsWith("5/9"));

    updates.plug(other, kBase);
    broken.plug();
    ASSERT_TRUE(eventually([] { return !DFUHelper::DFUDevice::GetNonopDevPath(kBase).empty(); }));
    offer(recoveryFile("AB01.zip"), dmAdvertise, kBase);
    EXPECT_EQ(run({{L"dfuparamRecovery", L"true"}}), "2 4 6");
    EXPECT_TRUE(broken.sensesAudio());
    EXPECT_TRUE(other.sensesAudio());
}

TEST_F(FWUpdateJobTest, ASilentUpdateAsksNobodyAndGivesTheUsersHandlerBack) {
    updates.plug(device, kPid);
    offer(archiveWith(kReplug), dmSilent);
    coordinator.FinishAllJobsAndExit();
    EXPECT_TRUE(isFlashed());
    EXPECT_EQ(witness->take(Reports), "a:notStarted a:started a:completed");
    EXPECT_THAT(updates.recorder.events(), testing::IsEmpty());
    EXPECT_EQ(updates.requester.GetOptions(), IUpdateRequester::kWithoutUIObserver);
    EXPECT_EQ(updates.requester.GetUIHandlerDFU(), &updates.recorder);
}

TEST_F(FWUpdateJobTest, StopDoesNotWaitForAUserWhoNeverAnswers) {
    updates.plug(device, kPid);
    updates.recorder.answer = nullptr;
    offer(archiveWith(kReplug));
    coordinator.StartUpdate("a");
    ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));
    coordinator.Stop();
    EXPECT_EQ(witness->take(States), "2 4 7 6");
    EXPECT_TRUE(isFlashed());
}

TEST(FailReasons, TheUserAndTheSinkHaveTablesOfTheirOwn) {
    std::vector<int> byResult, forUser, forSink;
    for (int value = 0; value <= 12; ++value) {
        const auto status = static_cast<DFUStartStatus>(value);
        byResult.push_back(
            int(ToUpdFailReason(IUpdateRequester::RequestResult(value), DFU_START_LOW_BATTERY)));
        forUser.push_back(int(ToUpdFailReason(IUpdateRequester::NotStarted, status)));
        forSink.push_back(int(ToUpdFailReason(status)));
    }
    EXPECT_THAT(byResult, testing::ElementsAre(4, 4, 4, 4, 3, 6, 6, 7, 5, 10, 3, 3, 3));
    EXPECT_THAT(forUser, testing::ElementsAre(7, 1, 3, 2, 3, 5, 3, 3, 3, 3, 3, 12, 3));
    EXPECT_THAT(forSink, testing::ElementsAre(7, 1, 3, 2, 0, 5, 3, 0, 0, 0, 3, 0, 0));
    EXPECT_EQ(GetUpdateFailReason({.failReason = UpdFailReason::FirmwareFatal}), L"Reason unkown.");
    EXPECT_EQ(GetUpdateFailReason({.failReason = UpdFailReason::UpToDate}), L"The device is up-to-date.");
}

} // namespace
