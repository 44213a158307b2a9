// labels: threads
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Platform/ChildProcess.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/LogCapture.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/WqWire.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <string_view>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using Bytes = UpdatableDevice::Bytes;

constexpr PID_T kPid = 0xAD03;

Bytes report(std::string_view start) {
    Bytes bytes = VirtualWq::fromHex(start);
    bytes.resize(64);
    return bytes;
}

/// Runs a shell command in the home folder.
bool succeeds(const std::string& command) {
    const auto child = Platform::ChildProcess::start("sh", {"-ec", "cd; " + command});
    return child->wait() && child->exitCode() == 0;
}

class TavikUsbDFUTest : public testing::Test {
protected:
    TavikUsbDFUTest() {
        fs::create_directory(home);
        setenv("HOME", home.c_str(), true);
        updates.plug(device, kPid);
    }

    FirmwareUpdates updates{4};
    const fs::path home = fs::path(std::getenv("HOME")) / "Jürgen";
    TavikDevice device{onTheVirtualBus(kPid), {}};
};

TEST_F(TavikUsbDFUTest, WritesAHexFileAndThenFindsItUpToDate) {
    const auto archive = UpdateArchive::of(kPid, {{"usb", ":020010000102EB\n", R"("version": "102")"}});
    device.atReport(1, [] {
        EXPECT_TRUE(exists(recoveryFile("AD03.xml")));
        EXPECT_EQ(fs::status(recoveryFile("AD03.zip")).permissions(), fs::perms(0600));
    });
    ASSERT_EQ(updates.request(kPid, archive), kUpdateStarted);
    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("started AD03 0", "50", "100", "done"));
    EXPECT_THAT(
        device.reports(),
        ElementsAre(report("61 30"), report("61 31 10 00 04 08 11 00 04 08"),
                    report("61 32 00 02 10 00 04 08 01 02"),
                    report("61 33 01 14 BE BA FE CA 61 03 00 00 10 00 04 08 02 00 00 00 03 00 00 00")));
    EXPECT_TRUE(fs::is_empty(recoveryFile("")));
    EXPECT_TRUE(fs::is_empty(Corvex::getAppTemporaryFolderUrl()));

    EXPECT_TRUE(eventually([&] { return updates.requester.CheckPrereq(kPid, false) == kUpdateStarted; }));
    EXPECT_EQ(updates.request(kPid, archive), kUpToDate);
}

TEST_F(TavikUsbDFUTest, ABadFileLeavesTheDeviceUntouched) {
    const LogCapture log(LogLevelError);
    const std::string files[] = {
        "",
        ":00000001FF\n",                                     // no data
        ":020010000102EB\n:00000006FA\n",                    // an unknown type
        ":0400100001\n",                                     // shorter than its count
        ":02001000zz02EB\n",                                 // no digits
        ":44001000" + std::string(2 * 0x44 + 2, '0') + "\n", // too many bytes
        ":020010000102EB" + std::string(250, ' ') + "\n",    // too long a line
    };
    for (const std::string& file : files) {
        ASSERT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {{"usb", file}})), kUpdateStarted) << file;
        EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("failed 0")) << file;
    }
    EXPECT_EQ(log.count("Reported error: Status: No files matching"), std::ssize(files));
    EXPECT_THAT(device.reports(), testing::IsEmpty());
}

TEST_F(TavikUsbDFUTest, ARecordThatFitsNoReportIsRefusedBeforeTheErase) {
    const std::string file = ":39001000" + std::string(2 * 0x39 + 2, '1') + "\n";
    ASSERT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {{"usb", file}})), kUpdateStarted);
    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("started AD03 0", "failed 0"));
    EXPECT_THAT(device.reports(), ElementsAre(report("61 30")));
}

TEST_F(TavikUsbDFUTest, TheRecordOfACutUpdateNamesTheComponentThatWasBeingWritten) {
    const auto archive = UpdateArchive::of(kPid, {{"usb", ":020010000102EB\n"}});
    device.dropOutAt(3);
    ASSERT_EQ(updates.request(kPid, archive), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    updates.plug(device, kPid);

    IUpdateRequester::DeviceRecoveryData record;
    uint32_t count = 0;
    EXPECT_EQ(updates.requester.GetRecoveriesFromLocalStore(&count, &record),
              IUpdateRequester::BufferTooSmall);
    count = 1;
    ASSERT_EQ(updates.requester.GetRecoveriesFromLocalStore(&count, &record),
              IUpdateRequester::RecoveryFound);
    EXPECT_EQ(record.pid, kPid);
    EXPECT_EQ(record.nextComponent, 0);
    EXPECT_EQ(record.filePath, recoveryFile("AD03.zip"));
    EXPECT_STREQ(record.serialNumber, L"UPD0001");
    EXPECT_STREQ(record.updateId, L"update-1");
    EXPECT_EQ(updates.requester.CheckPrereq(kPid, false).status, DFU_START_MORE_THAN_ONE_DEVICE);
    EXPECT_EQ(updates.requester.CheckPrereq(0xAA01, true).status, DFU_START_NO_SUCH_DEVICE);

    // An index past the plan must not count as done while the device sits in its loader.
    const FirmwareUpdates::Request recovery{{DFUParam::make(DFUParam::kRecovery, L"true")}, 2};
    ASSERT_EQ(updates.request(kPid, record.filePath, recovery), kUpdateStarted);
    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("50", "100", "done"));
    EXPECT_THAT(device.image(), ElementsAre(1, 2));
}

TEST_F(TavikUsbDFUTest, TheUpdateThatWasCutLastIsTheFirstToRecover) {
    ASSERT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {{"usb", "a bad file"}})), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    device.unplug();

    constexpr PID_T kOther = 0xAD04; // its loader is the same
    TavikDevice other(onTheVirtualBus(kOther), {});
    other.dropOutAt(3);
    updates.plug(other, kOther);
    ASSERT_EQ(updates.request(kOther, UpdateArchive::of(kOther, {{"usb", ":020010000102EB\n"}})),
              kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    updates.plug(other, kOther);

    IUpdateRequester::DeviceRecoveryData records[2];
    uint32_t count = 2;
    ASSERT_EQ(updates.requester.GetRecoveriesFromLocalStore(&count, records),
              IUpdateRequester::RecoveryFound);
    EXPECT_EQ(records[0].pid, kOther);
    EXPECT_EQ(records[1].pid, kPid);
}

TEST_F(TavikUsbDFUTest, ADeviceThatIsSeenWorkingWaitsForNoRepair) {
    const std::string archive = UpdateArchive::of(kPid, {{"usb", ""}}).write();
    const auto record = RecoveryStore::save_DFU_params(archive.c_str(), {.pid = kPid}, "", 0, "");
    EXPECT_FALSE(RecoveryStore::read(record).StillWorks);
    TavikDevice twin(onTheVirtualBus(kPid));
    twin.setSerialNumber("TWIN");
    twin.setLocation(0x01500000);
    device.unplug();
    updates.plug(twin, kPid);
    updates.requester.writeBackSettings();
    EXPECT_FALSE(RecoveryStore::read(record).StillWorks);
    device.plug();
    ASSERT_TRUE(eventually([] { return DFUHelper::DFUDevice::isAttachedTwice(kPid); }));
    updates.requester.writeBackSettings();
    EXPECT_TRUE(RecoveryStore::read(record).StillWorks);
}

TEST_F(TavikUsbDFUTest, ARetryTakesNoOtherDeviceOfTheProduct) {
    device.dropOutAt(3);
    updates.recorder.answer = nullptr;
    const std::string archive = UpdateArchive::of(kPid, {{"usb", ":020010000102EB\n"}}).write();
    ASSERT_EQ(updates.request(kPid, archive, {.maxAttempts = 2}), kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));

    TavikDevice other(onTheVirtualBus(kPid), {});
    other.setSerialNumber("OTHER");
    other.setLocation(0x01500000);
    updates.plug(other, kPid);
    device.plug();
    ASSERT_TRUE(eventually([] { return !DFUHelper::DFUDevice::GetNonopDevPath(kPid).empty(); }));
    updates.recorder.receiver.load()->RePlugged();
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_THAT(device.image(), ElementsAre(1, 2));
    EXPECT_THAT(other.reports(), testing::IsEmpty());
}

TEST_F(TavikUsbDFUTest, TheBytesOfAFileFromAnotherProgramArriveExactly) {
    Bytes image(9000); // more than 256 lines, across a border of 64 KiB
    std::ranges::generate(image, std::independent_bits_engine<std::mt19937, 8, uint16_t>(7));
    std::ofstream(home / "image") << std::string(image.begin(), image.end());
    ASSERT_TRUE(succeeds("srec_cat image -binary -offset 0x0804F000 -o image.hex -intel -crlf"));

    const std::string hex = Corvex::ArchiveUtils::getFileContents(home / "image.hex");
    ASSERT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {{"usb", hex}})), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_EQ(device.image(), image);
}

TEST_F(TavikUsbDFUTest, AnArchiveWithItsFileInAFolderIsRefusedAsDamaged) {
    ASSERT_TRUE(succeeds(R"(mkdir fw; echo image >fw/a; zip -qr a.zip fw; echo '{"components": [)"
                         R"({"type": "usb", "filename": "fw/a"}]}' >rules.json; zip -q a.zip rules.json)"));
    EXPECT_EQ(updates.request(kPid, home / "a.zip", {}).result, IUpdateRequester::BadRulesFile);
}

TEST_F(TavikUsbDFUTest, TheSampleArchiveIsSoundAndInstalls) {
    const fs::path tool = fs::absolute(__FILE__).parent_path() / "../../tools/make-sample-archive";
    ASSERT_TRUE(succeeds("'" + tool.string() + "' sample.zip; unzip -tq sample.zip; unzip -q sample.zip; " +
                         "sha512sum -c signature.sha512"));
    ASSERT_EQ(updates.request(kPid, home / "sample.zip", {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_EQ(device.image().size(), 16000U);
}

} // namespace
