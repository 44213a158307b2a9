// labels: threads
// Unattended runs, and the desktop role's way to them.
#include "Api/Calls/CallID.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Updates/ISilentUpdater.h"

#include "Platform/ChildProcess.h"
#include "Portico/PatientWaits.h"
#include "Updates/Common/UpdatesStatus.h"
#include "Utility/Processes/SystemUtils.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tests/Updates/InstalledRuntime.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/TuningDevice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <optional>
#include <sstream>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace {

namespace fs = std::filesystem;
using Corvex::PathUtils;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr PID_T kPid = 0xAD03;
constexpr PID_T kAbsent = 0xC056;
const UpdatableDevice::Bytes kImage{1, 2, 3, 4, 5, 6};

std::string firmwareArchive(PID_T pid, const std::string& moreKeys = {}) {
    return UpdateArchive::of(pid, {{"usb", ":020000000102FB\n:020002000304F5\n:020004000506EF\n", moreKeys}})
        .write();
}

void setScheduledEvent() {
    using namespace Corvex::SystemUtils;
    Owned<NamedEvent>(NamedEvent::CreateNamedSystemEvent(kScheduledEvent))->Set();
}

ScheduledUpdates schedule() {
    return ScheduledUpdates::read(PathUtils::getScheduledUpdatesJsonFilePath()).value_or(ScheduledUpdates());
}

/// Its window is open for the next hours.
ScheduledUpdatePayload dueEntry(const std::string& id, const std::string& archive) {
    const WallTime now = std::chrono::system_clock::now();
    const std::chrono::hours margin(3);
    return {archive,
            id,
            "client",
            "2019-05-17",
            ConvertLocalTimeToUTC(now - margin),
            ConvertLocalTimeToUTC(now + margin),
            ""};
}

class UnattendedTest : public testing::Test {
protected:
    UnattendedTest() { fs::create_directory(folder); }

    /// Returns the update log's lines from their product ids on, and deletes it.
    std::vector<std::string> run(const char* archiveFolder, std::optional<PID_T> plugged = {}) {
        return run(archiveFolder, plugged, device);
    }
    std::vector<std::string> run(const char* archiveFolder, std::optional<PID_T> plugged,
                                 UpdatableDevice& played) {
        InitTesselUpdateModules();
        if (plugged) runtime.plug(played, *plugged);
        ISilentUpdater* updater = nullptr;
        EXPECT_EQ(getSilentUpdater(&updater), 0);
        updater->Init(archiveFolder);
        updater->Execute(archiveFolder);
        updater->Exit();
        played.unplug();
        ShutDownTesselRuntime();

        std::vector<std::string> lines;
        for (const fs::path& file : fs::directory_iterator(folder)) {
            if (file.extension() != ".log") continue;
            std::istringstream text(contentOf(file));
            for (std::string line; std::getline(text, line);) {
                line.erase(0, line.find('\t', line.find('\t') + 1) + 1);
                std::ranges::replace(line, '\t', ' ');
                lines.push_back(line);
            }
            fs::remove(file);
        }
        return lines;
    }
    static void store(const std::vector<ScheduledUpdatePayload>& entries) {
        ScheduledUpdates::change(PathUtils::getScheduledUpdatesJsonFilePath(),
                                 ScheduledUpdates::Change::Create,
                                 [&](ScheduledUpdates& stored) { stored.updates = entries; });
    }

    const bool isApart = continueAmongOwnProcesses(); // the close event ends every "Corvex Atrium"
    InstalledRuntime runtime{10};
    const fs::path folder = runtime.home.path() / "archives";
    TavikDevice device{onTheVirtualBus(kPid)};
};

TEST_F(UnattendedTest, TheFirstFirmwareArchiveOfAFolderCounts) {
    EXPECT_THAT(run(folder.c_str()),
                ElementsAre("N/A N/A initialized N/A N/A",
                            "N/A N/A noArchive Device firmware update archive not found at provided path: " +
                                folder.string() + " 1"));
    fs::copy(firmwareArchive(kPid), folder / "a.zip.bak");
    fs::copy(UpdateArchive{{{"readme", "no rules"}}}.write(), folder / "b.zip");
    fs::copy(firmwareArchive(kAbsent), folder / "c.ZIP");
    EXPECT_THAT(run(folder.c_str()),
                ElementsAre("N/A N/A initialized N/A N/A", "c056 9999 updateFound N/A N/A",
                            "c056 9999 notStarted N/A N/A", "c056 9999 failed noDeviceFoundForArchive 1"));
}

TEST_F(UnattendedTest, TheNextRunFinishesAnUpdateThatWasCut) {
    fs::copy(firmwareArchive(kPid), folder / "a.zip");
    device.dropOutAt(4);
    const std::vector<std::string> cut = run(folder.c_str(), kPid);
    EXPECT_EQ(std::ranges::count(cut, "ad03 USB = 0x100 deviceFound N/A N/A"), 1);
    EXPECT_THAT(cut.back(), "ad03 9999 failed deviceBricked 1");
    fs::remove(folder / "a.zip");
    EXPECT_THAT(run(folder.c_str(), kPid),
                ElementsAre("N/A N/A initialized N/A N/A", "N/A N/A brickedDetected N/A N/A",
                            "ad03 9999 recoveryArchiveFound N/A N/A", "ad03 9999 notStarted N/A N/A",
                            "ad03 9999 started N/A N/A", // the job
                            "ad03 9999 started N/A N/A", // its component
                            "ad03 9999 completed N/A 0"));
    EXPECT_EQ(device.image(), kImage);
}

/// Products share its bootloader, which tells no serial number.
TEST_F(UnattendedTest, ADeviceThatMayBeAnotherProductIsLeftToItsUser) {
    const auto isLeft = ElementsAre("N/A N/A initialized N/A N/A", "N/A N/A brickedDetected N/A N/A");
    fs::copy(firmwareArchive(kPid), folder / "a.zip");
    device.dropOutAt(4);
    run(folder.c_str(), kPid);
    for (const char* const extension : {".xml", ".zip"})
        fs::copy(recoveryFile("AD03").replace_extension(extension),
                 recoveryFile("AD04").replace_extension(extension));
    EXPECT_THAT(run(folder.c_str(), kPid), isLeft);

    constexpr PID_T kSibling = 0xAD04;
    TavikDevice sibling(onTheVirtualBus(kSibling)); // it does not wait for a repair
    sibling.setLocation(0x01500000);
    InitTesselUpdateModules();
    runtime.plug(sibling, kSibling);
    EXPECT_EQ(run(folder.c_str(), kPid).back(), "ad03 9999 completed N/A 0");
    EXPECT_EQ(device.image(), kImage);
    sibling.unplug();

    device.dropOutAt(device.reports().size() + 4);
    run(folder.c_str(), kPid);
    for (const char* const file : {"AD03.xml", "AD03.zip"})
        fs::remove(recoveryFile(file));
    EXPECT_THAT(run(folder.c_str(), kPid), isLeft);
}

TEST_F(UnattendedTest, ABaseKeepsItsAudioSettings) {
    constexpr PID_T kBase = 0xAC01;
    const std::string tuning = "SetNvs 1A0 2 01 02\nSetNvs 20B 2 03 04\n";
    fs::copy(UpdateArchive::of(kBase, {{"tuning", tuning}}).write(), folder / "a.zip");
    TuningDevice base(onTheVirtualBus(kBase));
    EXPECT_EQ(run(folder.c_str(), kBase, base).back(), "ac01 9999 completed N/A 0");
    EXPECT_TRUE(base.hasItsAudioSettings());
}

TEST_F(UnattendedTest, AnArchiveFolderRunTellsHowItsRecoveryOfAScheduledUpdateEnds) {
    const ScheduledUpdatePayload due = dueEntry("A", firmwareArchive(kPid));
    store({due});
    device.dropOutAt(3);
    run(nullptr, kPid);
    device.dropOutAt(5);
    EXPECT_EQ(run(folder.c_str(), kPid).back(), "ad03 9999 failed deviceBricked 1");
    EXPECT_EQ(run(folder.c_str(), kPid).back(), "ad03 9999 completed N/A 0");
    EXPECT_EQ(device.image(), kImage);
}

/// The first run was ended with its program, so that its schedule does not know the device.
TEST_F(UnattendedTest, ARecoveredScheduledUpdateIsReportedWithTheReturnedDevice) {
    const ScheduledUpdatePayload due = dueEntry("A", firmwareArchive(kPid));
    store({due});
    device.dropOutAt(4);
    run(nullptr, kPid);
    UpdatesStatusFile::removeFirst(1);
    store({due});
    device.setRestartTime(std::chrono::seconds(1));
    run(nullptr, kPid);

    const auto statuses = UpdatesStatusFile::read();
    ASSERT_EQ(statuses.size(), 1u);
    EXPECT_EQ(statuses[0].name, "completed");
    EXPECT_EQ(statuses[0].deviceId, "UPD0001");
    EXPECT_EQ(statuses[0].fwVersion.usb, "102"); // the first bytes of the image
}

TEST_F(UnattendedTest, ACutLanguageUpdateDropsTheQueueAndIsStartedAgainWithItsLanguage) {
    store({dueEntry("A", firmwareArchive(kPid, R"("languageId": "0x407")")),
           dueEntry("B", firmwareArchive(kAbsent))});
    device.dropOutAt(4);
    run(nullptr, kPid);
    const LogCapture log(LogLevelInfo);
    run(nullptr, kPid);

    EXPECT_EQ(log.count("StartUpdate update id: A"), 1) << "only an update with a language is started so";
    EXPECT_EQ(device.image(), kImage);
    std::vector<std::string> statuses;
    for (const ScheduledUpdateStatusPayload& status : UpdatesStatusFile::read())
        statuses.push_back(status.updateId + " " + status.name);
    EXPECT_THAT(statuses, ElementsAre("A failed", "A completed"));
    EXPECT_THAT(schedule().updates, ElementsAre(testing::Field(&ScheduledUpdatePayload::updateID, "B")));
}

TEST_F(UnattendedTest, AHeadsetBehindABaseCountsAsPresentAndIsNamedInItsStatus) {
    if (!isApart) GTEST_SKIP() << "needs the right to make a process namespace";
    constexpr PID_T kBase = 0x0C18, kHeadset = 0x0C19;
    const Platform::PatientWaits patience;
    const LogCapture log(LogLevelInfo);
    VirtualWqDevice base(VirtualWq::Model::base(), kBase);
    runtime.startDesktop();
    fs::copy(firmwareArchive(kHeadset), folder / "a.zip");
    store({dueEntry("A", folder / "a.zip")});
    runtime.plug(base.device(), kBase);
    EXPECT_TRUE(eventually([&] { return schedule().serviceExited || (setScheduledEvent(), false); }));
    EXPECT_EQ(log.count("Device check loop finished... [usbDeviceFound]:[0] [connDeviceFound]:[1]"), 1);
    base.unplug();
    ShutDownTesselRuntime();

    InitTesselUpdateModules();
    runtime.plug(base.device(), kBase);
    {
        const OwnedDeviceDecorator parent(eProductID{kBase});
        const auto children = GetConnectedDevices(parent.device());
        ASSERT_FALSE(children.empty());
        EXPECT_EQ(FirmwareVersionPayload::Create(children.front().get()).usb, "214");
    }
    run(nullptr); // this headset takes no firmware over the air
    const auto statuses = UpdatesStatusFile::read();
    ASSERT_EQ(statuses.size(), 1u);
    EXPECT_EQ(statuses[0].name + " " + statuses[0].reason, "failed noDevice");
    EXPECT_EQ(statuses[0].deviceId, "5649525455414C484541445345543032"); // "VIRTUALHEADSET02"
}

TEST_F(UnattendedTest, AHeadsetOfAnotherServedVendorCountsAsPresentAndIsNamedInItsStatus) {
    if (!isApart) GTEST_SKIP() << "needs the right to make a process namespace";
    constexpr PID_T kHeadset = 0xA511;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.vendorId = kDellVendorId;
    description.productId = kHeadset;
    VirtualDevice headset(description);
    store({dueEntry("A", firmwareArchive(kHeadset))});
    runtime.startDesktop();
    headset.plug();
    EXPECT_TRUE(eventually([&] { return schedule().serviceExited || (setScheduledEvent(), false); }));
    headset.unplug();
    ShutDownTesselRuntime();

    InitTesselUpdateModules();
    headset.plug();
    EXPECT_TRUE(eventually([] { return !DFUHelper::DFUDevice::GetDevPath(kHeadset).empty(); }));
    run(nullptr); // nothing writes its firmware here
    const auto statuses = UpdatesStatusFile::read();
    ASSERT_EQ(statuses.size(), 1u);
    EXPECT_EQ(statuses[0].deviceId, description.serialNumber);
}

TEST_F(UnattendedTest, AScheduledRunIgnoresTheEventAndKeepsWhatIsNotDone) {
    ScheduledUpdatePayload absent = dueEntry("A", firmwareArchive(kAbsent));
    const ScheduledUpdatePayload present = dueEntry("B", firmwareArchive(kPid, R"("shouldReplug": true)"));
    ScheduledUpdatePayload later = dueEntry("C", firmwareArchive(kPid));
    later.startDate = "2999-01-01";
    store({absent, present, later});
    const ScheduledUpdatePayload added = dueEntry("D", "stored during the run");
    device.atReport(3, [&] {
        EXPECT_FALSE(fs::exists("/tmp/fifoDaemonAtrium")) << "nobody waits for the event";
        ScheduledUpdates::change(PathUtils::getScheduledUpdatesJsonFilePath(),
                                 ScheduledUpdates::Change::Existing,
                                 [&](ScheduledUpdates& stored) { stored.updates.push_back(added); });
    });
    EXPECT_THAT(run(nullptr, kPid), IsEmpty());

    EXPECT_EQ(device.image(), kImage);
    absent.pid = "c056";
    EXPECT_THAT(schedule().updates, ElementsAre(absent, later, added));
    EXPECT_FALSE(fs::exists(present.archivePath));
    EXPECT_TRUE(fs::exists(PathUtils::getReconnectRequiredFilePath()));
    const auto statuses = UpdatesStatusFile::read();
    ASSERT_EQ(statuses.size(), 2u);
    EXPECT_EQ(statuses[0].updateId + " " + statuses[0].name + " " + statuses[0].reason, "A failed noDevice");
    EXPECT_EQ(statuses[1].updateId + " " + statuses[1].name + " " + statuses[1].reason, "B completed ");
    EXPECT_TRUE(statuses[1].isOffline);
    EXPECT_EQ(statuses[1].clientInstanceId, "client");

    EXPECT_TRUE(UpdatesStatusFile::removeFirst(1));
    EXPECT_THAT(UpdatesStatusFile::read(), ElementsAre(statuses[1]));
    EXPECT_TRUE(UpdatesStatusFile::removeFirst(1));
    EXPECT_FALSE(fs::exists(PathUtils::getUpdatesStatusJsonFilePath()));
}

TEST_F(UnattendedTest, TheDesktopRoleMakesWayOnlyWhenItCanBeSpared) {
    if (!isApart) GTEST_SKIP() << "needs the right to make a process namespace";
    const LogCapture log(LogLevelInfo);
    const auto eventLeadsTo = [&](const std::string& line) {
        return eventually([&] { return log.count(line) > 0 || (setScheduledEvent(), false); });
    };
    fs::copy_file("/bin/sleep", folder / "Corvex Atrium");
    const auto program = Platform::ChildProcess::start(folder / "Corvex Atrium", {"300"});
    UpdateCoordinator& coordinator = runtime.startDesktop();

    const ScheduledUpdatePayload due = dueEntry("../../x", firmwareArchive(kPid));
    IUpdateHandler::FWUpdate update;
    update.deployMode = IUpdateHandler::dmScheduled;
    update.url = due.archivePath.c_str();
    update.scheduleStartTime = due.startTime.c_str();
    update.scheduleEndTime = due.endTime.c_str();
    for (const char* date : {"2999-01-01", "2019-05-17"}) {
        update.scheduleStartDate = date;
        coordinator.ReceiveFWUpdate(due.updateID.c_str(), update);
    }
    ASSERT_TRUE(eventually([&] { return !coordinator.HasPendingJobs(); }));
    ASSERT_EQ(schedule().updates.size(), 1u);
    EXPECT_THAT(schedule().updates[0].archivePath, testing::EndsWith("/CVXScheduledUpdates/..%2F..%2Fx.zip"));
    EXPECT_TRUE(eventLeadsTo("Check #1: FAILED, postponing DFU..."));
    {
        ISessionManager* sessions = nullptr;
        getSessionManager(&sessions);
        const SessionClient softphone(dynamic_cast<SessionManager&>(*sessions), L"Softphone");
        Corvex::CallID call{1};
        softphone.commands->outgoingCall(&call, nullptr, ToHeadset);
        runtime.plug(device, kPid);
        EXPECT_TRUE(eventLeadsTo("Check #2: FAILED, scheduled DFU postponed, active call present..."));
        EXPECT_FALSE(schedule().serviceExited);
        EXPECT_TRUE(program->isRunning());
    }
    EXPECT_TRUE(eventLeadsTo("Exiting ScheduledUpdateListener thread..."));
    EXPECT_TRUE(schedule().serviceExited);
    EXPECT_TRUE(eventually([&] { return program->exitCode() == SIGTERM; }));
    device.unplug();
    ShutDownTesselRuntime();

    run(nullptr, kPid);
    EXPECT_EQ(device.image(), kImage);
    EXPECT_FALSE(fs::exists(PathUtils::getScheduledUpdatesJsonFilePath()));
    EXPECT_FALSE(fs::exists(PathUtils::getReconnectRequiredFilePath()));
}

TEST_F(UnattendedTest, TheDesktopRoleMakesWayForTheUpdateThatWasCutInALoader) {
    if (!isApart) GTEST_SKIP() << "needs the right to make a process namespace";
    const LogCapture log(LogLevelInfo);
    const ScheduledUpdatePayload due = dueEntry("A", firmwareArchive(kPid));
    store({due});
    device.dropOutAt(3);
    run(nullptr, kPid);

    runtime.startDesktop();
    runtime.plug(device, kPid);
    store({dueEntry("B", due.archivePath)});
    EXPECT_TRUE(eventually([&] {
        return log.count("Check #1: FAILED, postponing DFU...") > 0 || (setScheduledEvent(), false);
    })) << "it is another update's loader";
    EXPECT_FALSE(schedule().serviceExited);
    store({due});
    EXPECT_TRUE(eventually([&] { return schedule().serviceExited || (setScheduledEvent(), false); }));
    device.unplug();
    ShutDownTesselRuntime();

    run(nullptr, kPid);
    EXPECT_EQ(device.image(), kImage);
    EXPECT_THAT(schedule().updates, IsEmpty());
}

TEST_F(UnattendedTest, ADamagedArchiveLeavesTheScheduleAndIsReported) {
    UpdateArchive damaged = UpdateArchive::of(kPid, {{"usb", "firmware"}});
    std::erase_if(damaged.files, [](const auto& file) { return file.first != "rules.json"; });
    store({dueEntry("A", folder / "lost"), dueEntry("B", damaged.write())});
    run(nullptr, kPid);
    EXPECT_THAT(schedule().updates, IsEmpty());

    store({dueEntry("C", folder / "lost")});
    runtime.startDesktop();
    EXPECT_TRUE(eventually([&] { return schedule().updates.empty() || (setScheduledEvent(), false); }));
    std::vector<std::string> statuses;
    for (const ScheduledUpdateStatusPayload& status : UpdatesStatusFile::read())
        statuses.push_back(status.updateId + " " + status.name + " " + status.reason);
    EXPECT_THAT(statuses,
                ElementsAre("A failed invalidRules", "B failed invalidRules", "C failed invalidRules"));
}

TEST_F(UnattendedTest, AnUpdateThatFindsNoRoomStaysInTheSchedule) {
    UpdateArchive content = UpdateArchive::of(kPid, {{"usb", std::string(8 << 20, '\n')}});
    content.files["rules.json"].append(900'000, ' ');
    const std::string archive = content.write();
    store({dueEntry("A", archive)});
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{500'000, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small); // as on a disk that is nearly full
    run(nullptr, kPid);
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(schedule().updates.size(), 1u);
    EXPECT_TRUE(fs::exists(archive));
}

TEST_F(UnattendedTest, AStatusTakesItsVersionsFromTheDevice) {
    InitTesselUpdateModules();
    runtime.plug(device, kPid);
    const FirmwareVersionPayload versions =
        FirmwareVersionPayload::Create(OwnedDeviceDecorator(eProductID{kPid}));
    EXPECT_EQ(versions.usb, "100");
    EXPECT_EQ(versions.headset, "");
}

TEST_F(UnattendedTest, QuittingNeedsNoFifo) {
    const LogCapture log(LogLevelInfo);
    runtime.startDesktop();
    EXPECT_TRUE(eventually([] { return fs::remove("/tmp/fifoDaemonAtrium"); }));
    ShutDownTesselRuntime();
    EXPECT_EQ(log.count("Setting m_exiting to true"), 1);
}

} // namespace
