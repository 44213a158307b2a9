// labels: threads
#include "Api/Devices/FWUConfigArchive.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/SerialQueue.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Handlers/MarivoBC5DFU.h"
#include "Firmware/Handlers/MirrowDFU.h"
#include "Firmware/Handlers/PnxDFU.h"
#include "Firmware/Handlers/TavikUsbDFU.h"
#include "Firmware/Handlers/TuningDFU.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/RecoveryStore.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/LogCapture.h"
#include "tools/virtual-headset/BC5Device.h"
#include "tools/virtual-headset/MirrowDevice.h"
#include "tools/virtual-headset/PnxDevice.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/TuningDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"
#include "tools/virtual-headset/WqWire.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using VirtualWq::fromHex;
using Bytes = UpdatableDevice::Bytes;

std::string failure(const std::string& reason) {
    return "Firmware update failed: " + reason;
}

/// A report of the data pipe.
Bytes pipeReport(const std::string& message) {
    Bytes report = fromHex("03 " + message);
    report.resize(33);
    return report;
}

/// As it is done before the update of a base.
void switchAudioSensingOff(PID_T pid) {
    const OwnedDeviceDecorator base(pid);
    base.device()->attach();
    interfaceOf<IAdvanceSettings>(base.getHostCommand())->setAudioSensing(false);
}

template <typename Handler, typename Device, PID_T kProductId>
class HandlerTest : public testing::Test {
protected:
    static constexpr PID_T kPid = kProductId;

    static void awaitAbsence() {
        EXPECT_TRUE(eventually([] { return DFUHelper::DFUDevice::detail::GetUsbDevPath(kPid).empty(); }));
    }

    /// It replaces the device before.
    template <typename... Quirks>
    Device& plug(Quirks... quirks) {
        device.reset();
        awaitAbsence();
        updates.plug(device.emplace(onTheVirtualBus(kPid), quirks...), kPid);
        return *device;
    }

    std::vector<std::string> run(const std::string& file) {
        return runHandler(
            new Handler(DFUHelper::DFUDevice::GetDevPath(kPid), firmwareFile(file), updates.devices.manager));
    }

    /// Another device of the product, whose update was cut, shows up in its loader while this one changes
    /// into its own at the report `switchReport`.
    void updateBesideALoader(const std::string& file, size_t switchReport) {
        Device neighbour(onTheVirtualBus(kPid));
        neighbour.setLocation(0x01500000);
        neighbour.dropOutAt(switchReport + 1);
        updates.plug(neighbour, kPid);
        run(file);
        ASSERT_EQ(neighbour.mode(), UpdatableDevice::Mode::Loader);

        plug().setRestartTime(2s);
        device->atReport(switchReport, [&] { neighbour.plug(); });
        run(file);
        EXPECT_EQ(neighbour.reports().size(), switchReport + 1);
        EXPECT_FALSE(device->image().empty());
    }

    std::string archive(const std::string& type, const std::string& file, const std::string& moreKeys = {}) {
        const UpdateArchive::Component component{type, file, moreKeys};
        return UpdateArchive::of(kPid, {component}).write();
    }

    std::vector<Bytes> pipeReports() const {
        std::vector<Bytes> reports = device->reports();
        std::erase_if(reports, [](const Bytes& report) { return report[0] != 3; });
        return reports;
    }

    FirmwareUpdates updates{5};
    std::optional<Device> device;
};

// --- PNX ---------------------------------------------------------------------------------------------------

using PnxDFUTest = HandlerTest<PnxDFU, PnxDevice, 0xAA01>;

Bytes pnxReport(uint8_t mark, size_t imageBytes) {
    Bytes report{8, mark, 0, 0};
    report.resize(4 + imageBytes, 2);
    report.resize(2052, 0xFF);
    return report;
}

TEST_F(PnxDFUTest, WritesAnImageAndThenFindsItUpToDate) {
    const std::filesystem::path home = std::filesystem::path(std::getenv("HOME")) / "Jürgen";
    create_directory(home);
    setenv("HOME", home.c_str(), true);
    plug().atReport(
        2, [] { EXPECT_TRUE(exists(recoveryFile("AA01.xml")) && exists(recoveryFile("AA01.zip"))); });
    const std::string update = archive("usb", std::string(3000, 2), R"("version": "202")");

    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_THAT(updates.recorder.takeRun(), ElementsAre("started AA01 0", "69", "100", "100", "done"));
    EXPECT_THAT(device->reports(),
                ElementsAre(Bytes{0x10, 1}, pnxReport(0, 2048), pnxReport(0, 952), pnxReport(0xFF, 0)));
    EXPECT_TRUE(is_empty(recoveryFile("")));
    EXPECT_EQ(updates.request(kPid, update, {}), kUpToDate);
}

TEST_F(PnxDFUTest, ARecoveryBeginsAtTheComponentThatWasCutAndNotAtThatOfAnOldRecord) {
    const std::string update = archive("usb", std::string(3000, 2));
    DFUFileDescriptor first;
    first.pid = kPid;
    RecoveryStore::save_DFU_params(update.c_str(), first, "old", 2, "100");
    plug().dropOutAt(3);
    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");

    updates.plug(*device, kPid);
    IUpdateRequester::DeviceRecoveryData records[2];
    uint32_t count = 2;
    ASSERT_EQ(updates.requester.GetRecoveriesFromLocalStore(&count, records),
              IUpdateRequester::RecoveryFound);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(records[0].pid, kPid);
    EXPECT_EQ(records[0].nextComponent, 0);

    // The record of the recovery still names the device.
    const std::wstring name = records[0].productName;
    EXPECT_FALSE(name.empty());
    RecoveryStore::save_DFU_params(update.c_str(), first, "recovery", 0, "100");
    updates.requester.GetRecoveriesFromLocalStore(&count, records);
    EXPECT_EQ(records[0].productName, name);
}

TEST_F(PnxDFUTest, ASearchIsLoggedOnlyWhenItFindsSomethingElse) {
    const std::string update = archive("usb", std::string(3000, 2));
    const LogCapture log(LogLevelInfo);
    const auto searchTwice = [this] {
        for (uint32_t i = 0, count = 0; i < 2; ++i)
            updates.requester.GetRecoveriesFromLocalStore(&count, nullptr);
    };
    searchTwice();
    EXPECT_EQ(log.count("No non-operable devices found"), 1);
    plug().dropOutAt(3);
    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    updates.plug(*device, kPid);
    searchTwice();
    EXPECT_EQ(log.count("Retrieving device recovery data"), 2);
    device.reset();
    awaitAbsence();
    searchTwice();
    EXPECT_EQ(log.count("No non-operable devices found"), 2);
}

/// The rescue data of a broken device outlives the updates of others of its product.
TEST_F(PnxDFUTest, EachDeviceHasARecordOfItsOwn) {
    const std::string update = archive("usb", std::string(3000, 2));
    const auto records = [this] {
        std::vector<IUpdateRequester::DeviceRecoveryData> found(10);
        uint32_t count = 10;
        const auto result = updates.requester.GetRecoveriesFromLocalStore(&count, found.data());
        found.resize(result == IUpdateRequester::RecoveryFound ? count : 0);
        return found;
    };
    PnxDevice broken(onTheVirtualBus(kPid)), other(onTheVirtualBus(kPid));
    broken.setSerialNumber("BROKEN");
    other.setSerialNumber("OTHER");
    broken.dropOutAt(3);
    updates.plug(broken, kPid);
    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");

    // The other one is cut too, and recovered.
    other.dropOutAt(3);
    updates.plug(other, kPid);
    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    updates.plug(other, kPid);
    ASSERT_EQ(records().size(), 1u);
    EXPECT_STREQ(records()[0].serialNumber, L"OTHER") << "the latest";
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    ASSERT_EQ(updates.request(kPid, records()[0].filePath, recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");

    // Then it is found in its loader without a record, and repaired with that of the broken one.
    other.dropOutAt(other.reports().size() + 3);
    run(std::string(3000, 2));
    updates.plug(other, kPid);
    ASSERT_EQ(records().size(), 1u);
    ASSERT_EQ(updates.request(kPid, records()[0].filePath, recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    other.unplug();

    awaitAbsence();
    updates.plug(broken, kPid);
    ASSERT_EQ(records().size(), 1u);
    EXPECT_STREQ(records()[0].serialNumber, L"BROKEN");
    ASSERT_EQ(updates.request(kPid, records()[0].filePath, recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(PnxDFUTest, ARetryDoesNotGoOnInAnotherDevice) {
    updates.recorder.answer = nullptr;
    plug().dropOutAt(3);
    ASSERT_EQ(updates.request(kPid, archive("usb", std::string(3000, 2)), {.maxAttempts = 2}),
              kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));
    PnxDevice other(onTheVirtualBus(kPid));
    other.setSerialNumber("OTHER");
    updates.plug(other, kPid);
    updates.recorder.receiver.load()->RePlugged();
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_THAT(other.reports(), IsEmpty());
    FWUConfig record;
    Corvex::Serializer<FWUConfig>(recoveryFile("AA01.xml").wstring()).Deserialize(record);
    EXPECT_EQ(record.SerialNumber, L"UPD0001");
    EXPECT_FALSE(record.StillWorks);
}

TEST_F(PnxDFUTest, ARetryOfARecoveryDoesNotGoOnInAnotherDevice) {
    const std::string image(3000, 2);
    plug().dropOutAt(3);
    run(image);
    device->dropOutAt(5);
    updates.plug(*device, kPid);
    updates.recorder.answer = nullptr;
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")},
                                            .maxAttempts = 2};
    ASSERT_EQ(updates.request(kPid, archive("usb", image), recovery), kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));
    PnxDevice other(onTheVirtualBus(kPid));
    other.setLocation(0x01500000);
    updates.plug(other, kPid);
    updates.recorder.receiver.load()->RePlugged();
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_THAT(other.reports(), IsEmpty());
}

using PnxBaseTest = HandlerTest<PnxDFU, PnxDevice, 0xAC01>;

TEST_F(PnxBaseTest, ALoaderIsNotUpToDateWhenTheArchiveHasNothingForIt) {
    plug().dropOutAt(2);
    run("image");
    updates.plug(*device, kPid);
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    EXPECT_EQ(updates.request(kPid, archive("hs", "image"), recovery).status, DFU_START_NOT_SUPPORTED);
}

/// The loader does not tell which of two records is its device's.
TEST_F(PnxBaseTest, ARecoveryWithTheRecordOfAnotherDeviceSkipsNothing) {
    const UpdateArchive::Component usb{"usb", std::string(3000, 2)}, dect{"base", "image"};
    const std::string twoImages = UpdateArchive::of(kPid, {usb, usb}).write();
    const std::string dectFirst = UpdateArchive::of(kPid, {dect, usb}).write();
    PnxDevice other(onTheVirtualBus(kPid));
    other.setSerialNumber("OTHER");
    const auto keepRecord = [](const std::string& archive, int cutAt) {
        DFUFileDescriptor first;
        first.pid = kPid;
        RecoveryStore::save_DFU_params(archive.c_str(), first, "", cutAt, "");
    };
    IUpdateRequester::DeviceRecoveryData found;
    for (const auto& [archive, cut, cutOfOther] : {std::tuple(twoImages, 0, 1), {dectFirst, 1, 0}}) {
        plug().dropOutAt(3);
        keepRecord(archive, cut);
        run(usb.content);
        updates.plug(other, kPid);
        keepRecord(archive, cutOfOther);
        other.unplug();

        awaitAbsence();
        updates.plug(*device, kPid);
        uint32_t count = 1;
        ASSERT_EQ(updates.requester.GetRecoveriesFromLocalStore(&count, &found),
                  IUpdateRequester::RecoveryFound);
        EXPECT_EQ(found.nextComponent, 0);
    }
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    ASSERT_EQ(updates.request(kPid, found.filePath, recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done") << "the loader takes no DECT image";
}

using PnxOrrinTest = HandlerTest<PnxDFU, PnxDevice, 0xAB01>;

TEST_F(PnxOrrinTest, ALoaderIsRecoveredWhenTheArchiveBeginsWithTheBase) {
    plug().dropOutAt(3);
    run("image");
    updates.plug(*device, kPid);
    const std::string update = UpdateArchive::of(kPid, {{"base", "image"}, {"usb", "image"}}).write();
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    ASSERT_EQ(updates.request(kPid, update, recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
}

TEST_F(PnxOrrinTest, ABaseWithoutASerialNumberIsWholeAgainAfterItsRepairAtAnotherPort) {
    device.emplace(onTheVirtualBus(kPid)).setSerialNumber("");
    device->dropOutAt(3);
    updates.plug(*device, kPid);
    updates.requester.noteAudio(kPid);
    switchAudioSensingOff(kPid);
    ASSERT_EQ(updates.request(kPid, archive("usb", std::string(3000, 2)), {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");

    device->setLocation(0x01500000);
    updates.plug(*device, kPid);
    EXPECT_FALSE(device->sensesAudio());
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    ASSERT_EQ(updates.request(kPid, recoveryFile("AB01.zip"), recovery), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_TRUE(device->sensesAudio());
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(PnxDFUTest, NeitherABadFileNorAStrangeLoaderCountsAsSuccess) {
    plug();
    EXPECT_THAT(run(""), ElementsAre(failure("Invalid firmware file")));
    EXPECT_THAT(device->reports(), IsEmpty());
    // A verdict without a text, the final state before the first block, an unknown state, one that is busy
    // for ever, and a loader that confirms the image but comes back itself.
    for (const auto& quirks : {PnxDevice::Quirks{.result = 11},
                               {.stuckState = 6},
                               {.stuckState = 0},
                               {.stuckState = 4},
                               {.staysInLoader = true}}) {
        plug(quirks);
        EXPECT_EQ(run("image").back(), failure("Firmware update failed."));
    }
    EXPECT_EQ(run("image").back(), failure("Firmware update failed.")) << "the recovery of the last one";
}

TEST_F(PnxDFUTest, ALoaderThatWaitsForTheNextBlockGetsTheImageFromItsBeginning) {
    plug(PnxDevice::Quirks{.refusedBlock = 2});
    const std::string image(3000, 2);
    EXPECT_EQ(run(image).back(), failure("Firmware update failed."));
    EXPECT_EQ(run(image).back(), "Firmware update completed.");
    Bytes expected(image.begin(), image.end());
    expected.resize(4096, 0xFF);
    EXPECT_EQ(device->image(), expected);
}

// --- BC5 ---------------------------------------------------------------------------------------------------

using MarivoBC5DFUTest = HandlerTest<MarivoBC5DFU, BC5Device, 0xAC01>;

TEST_F(MarivoBC5DFUTest, LeavesOutTheSuffixAndGoesOnAfterAnAcknowledgedRetry) {
    plug(BC5Device::Quirks{.mutedBlock = 2});
    EXPECT_THAT(run(std::string(16, 2)), ElementsAre(failure("Incomplete file")));
    EXPECT_THAT(run(std::string(77, 2)),
                ElementsAre("started", "0", "49", "98", "100", "BC5 firmware update completed"));
    EXPECT_EQ(device->image(), Bytes(61, 2));
    EXPECT_EQ(device->reports().front(), pipeReport("58 1E 08"));
}

TEST_F(MarivoBC5DFUTest, AFailureThatIsReportedTwiceCountsOnce) {
    plug(BC5Device::Quirks{.badBlock = 2});
    ASSERT_EQ(updates.request(kPid, archive("bc5", std::string(77, 2)), {.maxAttempts = 2}), kUpdateStarted);
    const std::vector<std::string> events = updates.recorder.takeRun();
    EXPECT_EQ(std::ranges::count(events, "asked"), 1);
    EXPECT_EQ(events.back(), "failed 0");
    Bytes commands;
    for (const Bytes& report : pipeReports())
        commands.push_back(report[1]);
    EXPECT_EQ(commands, fromHex("58 5A 5A 5C 5C 5C 5C 5B 58 5A 5A 5C 5C 5C 5C 5B"));

    EXPECT_THAT(run(std::string(77, 2)), ElementsAre("started", "0", "49", "98", "Terminating",
                                                     failure("Device is unable to write memory")));
    EXPECT_THAT(updates.recorder.events(), IsEmpty());
}

TEST_F(MarivoBC5DFUTest, AnAcknowledgeThatComesLateDoesNotCountForTheNextReport) {
    // Half a second and seven seconds of the product's clock.
    BC5Device::Quirks quirks{.workTime = 100ms, .slowBlock = 2, .slowTime = 1400ms};
    plug(quirks);
    EXPECT_EQ(run(std::string(77, 2)).back(), "BC5 firmware update completed");
    EXPECT_EQ(device->image(), Bytes(61, 2));
    quirks.refusesImage = true;
    plug(quirks);
    EXPECT_EQ(run(std::string(77, 2)).back(),
              failure("File is for this device but fails some vendor-specific verification test"));
}

TEST_F(MarivoBC5DFUTest, AnAcknowledgeThatComesLateIsNotTakenForTheVerdict) {
    plug(BC5Device::Quirks{.diesOfImage = true, .workTime = 1100ms}); // more than the 5 seconds for a block
    EXPECT_EQ(run(std::string(77, 2)).back(), failure("Maximum retries exceeded."));
}

TEST_F(MarivoBC5DFUTest, TheSecondAcknowledgeOfARepeatedBlockIsNotTakenForTheVerdict) {
    plug(BC5Device::Quirks{.refusesImage = true, .workTime = 200ms, .repeatedBlock = 2});
    hidal_set_patient(true); // as in a program that does nothing but update firmware
    EXPECT_EQ(run(std::string(77, 2)).back(),
              failure("File is for this device but fails some vendor-specific verification test"));
}

TEST_F(MarivoBC5DFUTest, ABlockThatCannotBeWrittenEndsTheUpdate) {
    plug().dropOutAt(3);
    EXPECT_EQ(run(std::string(77, 2)).back(), failure("Maximum retries exceeded."));
}

// --- Tuning ------------------------------------------------------------------------------------------------

using TuningDFUTest = HandlerTest<TuningDFU, TuningDevice, 0xAC01>;

const char* const kTuningFile = "SetNvs 1A0 3 01 FF 7C\r\nSetNvs 20B 2 07 01\r\n";
const char* const kTuned = "Tuning parameter update completed.";

TEST_F(TuningDFUTest, WritesByteByByteAndRestoresTheAudioSettings) {
    plug();
    EXPECT_THAT(run(kTuningFile), ElementsAre("started", "33", "66", "100", kTuned));
    EXPECT_EQ(device->image(), fromHex("01 FF 7C 07 01"));
    EXPECT_TRUE(device->hasItsAudioSettings());
}

TEST_F(TuningDFUTest, WritesRunsOfBytesWithTheVersionLast) {
    updates.devices.manager->setDeviceFilterEnabled(false); // the product is listed with the other page
    plug(TuningDevice::Quirks{.usagePage = 0xFFA2});
    EXPECT_THAT(run(kTuningFile), ElementsAre("started", "100", kTuned));
    std::vector<Bytes> reports = pipeReports();
    reports.erase(std::unique(reports.begin(), reports.end()), reports.end()); // a late reply is asked again
    EXPECT_THAT(reports, ElementsAre(pipeReport("19 01 A0 03 01 FF 7C"), pipeReport("1A 01 A0 03 00"),
                                     pipeReport("19 02 0B 02 07 01"), pipeReport("1A 02 0B 02 00"),
                                     pipeReport("3F 02 0B 02 07")));
}

TEST_F(TuningDFUTest, AWrongReadBackLeavesTheVersionAlone) {
    plug(TuningDevice::Quirks{.badAddress = 0x1A1});
    EXPECT_THAT(run(kTuningFile),
                ElementsAre("started", "33", failure("Errors occurred while writing tuning parameters.")));
    EXPECT_EQ(std::ranges::count(pipeReports(), pipeReport("19 01 A1 01 FF")), 3);
    EXPECT_THAT(device->image(), IsEmpty());
    EXPECT_TRUE(device->hasItsAudioSettings());
}

TEST_F(TuningDFUTest, AReadBackThatComesLateDoesNotCountForTheNextBytes) {
    // Half a second and six seconds of the product's clock.
    plug(TuningDevice::Quirks{.workTime = 100ms, .slowRead = 2, .slowTime = 1200ms});
    EXPECT_EQ(run(kTuningFile).back(), kTuned);
    EXPECT_EQ(device->image(), fromHex("01 FF 7C 07 01"));
}

TEST_F(TuningDFUTest, NothingIsDoneWithoutAHeadsetOrABase) {
    plug(TuningDevice::Quirks{.headsetType = 0});
    EXPECT_THAT(run(kTuningFile), ElementsAre("started", failure("Headset not found")));
    EXPECT_EQ(updates.request(kPid, archive("tuning", kTuningFile), {}).status, DFU_START_HEADSET_NOT_FOUND);
    const UpdateArchive::Component headset{"hs", "image", R"("headsetId": "1")"};
    EXPECT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {{"base", "image"}, headset})).status,
              DFU_START_HEADSET_NOT_FOUND);
    EXPECT_THAT(pipeReports(), IsEmpty());
    plug().dropOutAt(1);
    EXPECT_THAT(run(kTuningFile), ElementsAre("started", failure("Unable to attach device")));
}

TEST_F(TuningDFUTest, TheNextUpdateRestoresTheAudioSettingsThatACutOneHasChanged) {
    const auto cutAndGoOn = [this](const std::string& next, const char* serialNumber = "B1") {
        device.reset();
        awaitAbsence();
        device.emplace(onTheVirtualBus(kPid)).setSerialNumber(serialNumber);
        device->dropOutAt(9);
        updates.plug(*device, kPid);
        EXPECT_EQ(updates.request(kPid, archive("tuning", kTuningFile), {}), kUpdateStarted);
        EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
        EXPECT_FALSE(device->hasItsAudioSettings());
        updates.plug(*device, kPid);
        return updates.request(kPid, next, {});
    };
    for (const char* const serialNumber : {"B1", ""}) {
        ASSERT_EQ(cutAndGoOn(archive("tuning", kTuningFile), serialNumber), kUpdateStarted);
        EXPECT_EQ(updates.recorder.takeRun().back(), "done");
        EXPECT_TRUE(device->hasItsAudioSettings());
        EXPECT_TRUE(is_empty(recoveryFile("")));
    }
    EXPECT_EQ(cutAndGoOn(archive("usb", "image", R"("version": "100")")), kUpToDate);
    EXPECT_TRUE(device->hasItsAudioSettings());
}

TEST_F(TuningDFUTest, ARefusedUpdateLeavesTheAudioSettingsAsTheyWere) {
    for (const char* const serialNumber : {"B1", ""}) {
        device.reset();
        awaitAbsence();
        device.emplace(onTheVirtualBus(kPid), TuningDevice::Quirks{.refusedSetting = 1})
            .setSerialNumber(serialNumber);
        updates.plug(*device, kPid);
        updates.requester.noteAudio(kPid);
        switchAudioSensingOff(kPid);
        ASSERT_FALSE(device->hasItsAudioSettings());
        updates.requester.writeBackSettings(); // another device has been plugged in
        EXPECT_FALSE(device->hasItsAudioSettings());
        EXPECT_EQ(updates.request(kPid, archive("bt", "image"), {}).status, DFU_START_NOT_SUPPORTED);
        EXPECT_TRUE(device->hasItsAudioSettings());
        EXPECT_TRUE(is_empty(recoveryFile("")));
    }
}

TEST(TuningFileTest, ReadsTheLinesAndRefusesACountBeyondThem) {
    const auto file = TuningFile::parse("a remark\n@%PTMAIL% setnvs %PTMAILOPTIONS% 0x100 2 01 02 more\n"
                                        "SetNvs 101 1 1FF x\nSetNvs 104 1 03 x\nSetNvs 200 1 04\n");
    ASSERT_TRUE(file);
    const std::vector<TuningFile::Run> runs = file->runs(16);
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0].values, (Bytes{0x01, 0xFF}));
    EXPECT_EQ(runs[1].address, 0x104);
    EXPECT_EQ(file->version.values, (Bytes{0, 0}));
    EXPECT_FALSE(TuningFile::parse("nothing"));
    EXPECT_FALSE(TuningFile::parse("SetNvs 100 3 01 02"));
}

// --- Mirrow ------------------------------------------------------------------------------------------------

using MirrowDFUTest = HandlerTest<MirrowDFU, MirrowDevice, 0x1200>;

std::string record(const std::string& body) {
    const Bytes frame = Mirrow::add_escapes(Bytes(body.begin(), body.end()));
    return {frame.begin(), frame.end()};
}

TEST_F(MirrowDFUTest, SendsRecordsThatAreLongerThanAReport) {
    const std::string image = "\x01\x04\x10" + std::string(88, 'x');
    plug();
    EXPECT_THAT(run(record("D" + image) + record("E")),
                ElementsAre("started", "97", "100", "Firmware update completed."));
    EXPECT_EQ(device->image(), Bytes(image.begin(), image.end()));
}

TEST_F(MirrowDFUTest, ABadFileLeavesTheDeviceUntouchedAndARefusedRecordFails) {
    const auto fails = ElementsAre("started", failure("Unable to update the Mirrow device."));
    plug();
    for (const std::string& file : {std::string(), "x" + record("E"), record("E") + "x",
                                    std::string("\1D\x10\4"), record(std::string(1023, 'D'))})
        EXPECT_THAT(run(file), fails);
    EXPECT_THAT(device->reports(), IsEmpty());
    EXPECT_THAT(run(record(std::string(1022, '?'))), fails);
    EXPECT_EQ(device->mode(), UpdatableDevice::Mode::Loader);
}

TEST_F(MirrowDFUTest, AResponseThatComesLateIsNotTakenForTheVerdict) {
    // A quarter of a second and three seconds of the product's clock.
    plug(MirrowDevice::Quirks{.workTime = 50ms, .slowRecord = 1, .slowTime = 600ms});
    EXPECT_EQ(run(record("Dab") + record("Dcd") + record("E")).back(), "Firmware update completed.");
    EXPECT_EQ(device->image(), (Bytes{'a', 'b', 'c', 'd'}));
}

TEST_F(MirrowDFUTest, HalfARecordThatACutRunHasLeftInTheLoaderSpoilsNothing) {
    plug();
    run(record("?"));
    const std::string half = "\1?ab";
    Mirrow::Loader(updates.devices.manager, DFUHelper::DFUDevice::GetDevPath(kPid))
        .WriteRecord(Bytes(half.begin(), half.end()));
    EXPECT_EQ(run(record("Dcd") + record("E")).back(), "Firmware update completed.");
    EXPECT_EQ(device->image(), (Bytes{'c', 'd'}));
}

TEST_F(MirrowDFUTest, ALoaderThatRestartsInPlaceOfItsLastAnswerHasNotTakenTheImage) {
    plug(MirrowDevice::Quirks{.fatalRecord = 2});
    EXPECT_EQ(run(record("Dab") + record("E")).back(), failure("Unable to update the Mirrow device."));
}

TEST_F(MirrowDFUTest, ANeighbourThatIsPluggedInMeanwhileIsNeitherAnObstacleNorTheUpdatedDevice) {
    VirtualWq::UpdatableWqDevice neighbour(onTheVirtualBus(kPid), VirtualWq::Model::corded());
    plug().atReport(4, [&] { neighbour.plug(); });
    EXPECT_EQ(run(record("Dab") + record("E")).back(), "Firmware update completed.");
}

// --- Tavik -------------------------------------------------------------------------------------------------

using TavikDFUTest = HandlerTest<TavikUsbDFU, TavikDevice, 0xAD03>;

TEST_F(TavikDFUTest, AReplyThatTheLoaderOwesToACutRunAnswersNoCommand) {
    using B = DescriptorBuilder;
    VirtualDevice loader(
        {.productId = 0xAD02,
         .descriptor =
             B(0xFF00, 3).value(B::Input, 0x61, 1, 8, 63).value(B::Output, 0x61, 2, 8, 63).build()});
    Platform::SerialQueue work("Loader");
    const auto reply = [&](bool isAccepted) {
        work.post([&, isAccepted] {
            std::this_thread::sleep_for(50ms);
            Bytes report(64);
            report[0] = 0x61;
            report[2] = isAccepted ? 0 : 1;
            loader.send(report);
        });
    };
    std::atomic<std::chrono::steady_clock::time_point> start;
    loader.whenWritten = [&](const Bytes& command) {
        // For half a second it works on the last line of the cut run. It refuses the whole image.
        if (command[1] == '1' && std::chrono::steady_clock::now() - start.load() < 500ms) reply(true);
        reply(command[1] != '3');
    };
    loader.plug();
    ASSERT_TRUE(eventually([] { return !DFUHelper::DFUDevice::GetNonopDevPath(kPid).empty(); }));
    start = std::chrono::steady_clock::now();
    EXPECT_EQ(run(":020010000102EB\n").back(), failure("Firmware update failed."));
    work.runAndWait([] {});
}

/// The update had failed because the last answer was lost.
TEST_F(TavikDFUTest, ADeviceThatIsUpToDateNeedsNoRecord) {
    plug().dropOutAt(4, true);
    const std::string update = archive("usb", ":020010000102EB\n", R"("version": "102")");
    ASSERT_EQ(updates.request(kPid, update, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_TRUE(exists(recoveryFile("AD03.xml")));
    updates.plug(*device, kPid);
    EXPECT_EQ(updates.request(kPid, update, {}), kUpToDate);
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

// --- Devices without a serial number -----------------------------------------------------------------------

class NamelessDevicesTest : public HandlerTest<TavikUsbDFU, TavikDevice, 0xAD03> {
protected:
    NamelessDevicesTest() {
        for (TavikDevice* const each : {&one, &other})
            each->setSerialNumber("");
    }

    std::vector<IUpdateRequester::DeviceRecoveryData> records() {
        std::vector<IUpdateRequester::DeviceRecoveryData> found(10);
        uint32_t count = 10;
        const auto result = updates.requester.GetRecoveriesFromLocalStore(&count, found.data());
        found.resize(result == IUpdateRequester::RecoveryFound ? count : 0);
        return found;
    }

    std::string update(TavikDevice& which, const std::string& file,
                       const FirmwareUpdates::Request& how = {}) {
        updates.plug(which, kPid);
        EXPECT_EQ(updates.request(kPid, file, how), kUpdateStarted);
        return updates.recorder.takeRun().back();
    }

    void cut(TavikDevice& which, const std::string& file) {
        which.dropOutAt(which.reports().size() + 3);
        EXPECT_EQ(update(which, file), "failed 0");
        awaitAbsence();
    }

    void repair(TavikDevice& which) {
        updates.plug(which, kPid);
        ASSERT_EQ(records().size(), 1u);
        EXPECT_EQ(update(which, records()[0].filePath, recovery), "done");
        which.unplug();
        awaitAbsence();
    }

    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    const std::string image = archive("usb", ":020010000102EB\n");
    TavikDevice one{onTheVirtualBus(kPid)}, other{onTheVirtualBus(kPid)};
};

TEST_F(NamelessDevicesTest, EachThatWasCutAtOnePortCanBeRepairedAtAnyPort) {
    cut(one, image);
    // The other one fails more often than there is room for records, while its firmware still runs.
    for (int attempt = 0; attempt < 5; ++attempt)
        EXPECT_EQ(update(other, archive("usb", "no image")), "failed 0");
    EXPECT_EQ(update(other, image), "done");
    cut(other, image);

    one.setLocation(0x01500000);
    repair(other);
    repair(one);
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(NamelessDevicesTest, TheArchiveAloneIsEnoughForARepair) {
    cut(one, image);
    std::filesystem::resize_file(recoveryFile("AD03.xml"), 0);
    repair(one);
    EXPECT_TRUE(is_empty(recoveryFile("")));
    cut(one, image);
    std::filesystem::remove(recoveryFile("AD03.xml"));
    repair(one);
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(NamelessDevicesTest, EachOfTwoLoadersIsRecoveredWithTheRecordOfItsPort) {
    other.setLocation(0x01500000);
    cut(one, image);
    cut(other, archive("usb", ":020010000304E7\n"));
    updates.plug(one, kPid);
    other.plug();
    ASSERT_TRUE(eventually([&] { return records().size() == 2; }));
    for (const auto& record : records()) {
        EXPECT_EQ(updates.requester.CheckPrereq(kPid, true).result, IUpdateRequester::Accepted);
        ASSERT_EQ(updates.request(kPid, record.filePath, recovery), kUpdateStarted);
        EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    }
    EXPECT_EQ(one.image(), (Bytes{1, 2}));
    EXPECT_EQ(other.image(), (Bytes{3, 4}));
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(NamelessDevicesTest, ARunGoesOnAtThePortWhereTheDeviceIsPluggedInAgain) {
    updates.recorder.answer = nullptr;
    uint32_t port = 0x01600000;
    const auto finishElsewhere = [&](size_t cutAt, const std::string& file, FirmwareUpdates::Request how) {
        one.dropOutAt(one.reports().size() + cutAt); // 0 for no cut
        how.maxAttempts = 2;
        updates.recorder.receiver = nullptr;
        updates.plug(one, kPid);
        ASSERT_EQ(updates.request(kPid, file, how), kUpdateStarted);
        ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));
        one.setLocation(port += 0x00100000);
        updates.plug(one, kPid);
        updates.recorder.receiver.load()->RePlugged();
        EXPECT_EQ(updates.recorder.takeRun().back(), "done");
        one.unplug();
        awaitAbsence();
    };
    const UpdateArchive::Component first{"usb", ":020010000304E7\n", R"("shouldReplug": true)"};
    finishElsewhere(0, UpdateArchive::of(kPid, {first, {"usb", ":020010000102EB\n"}}).write(), {});
    finishElsewhere(3, image, {});
    cut(one, image);
    updates.plug(one, kPid);
    finishElsewhere(2, records().at(0).filePath, recovery);
}

TEST_F(NamelessDevicesTest, ARunThatAsksNoUserDoesNotGoOnWithAnotherDevice) {
    other.setLocation(0x01500000);
    one.dropOutAt(one.reports().size() + 3);
    updates.plug(one, kPid);
    ASSERT_EQ(updates.request(kPid, image, {.maxAttempts = 4}), kUpdateStarted);
    awaitAbsence();
    other.plug();
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_EQ(other.image(), Bytes());
}

TEST_F(NamelessDevicesTest, OneThatIsUpToDateDoesNotAnswerForTheOther) {
    const std::string newest = archive("usb", ":020010000102EB\n", R"("version": "102")");
    EXPECT_EQ(update(one, newest), "done");
    for (const uint32_t port : {0x01500000, 0x01700000}) {
        other.setLocation(port);
        updates.plug(one, kPid);
        other.plug();
        ASSERT_TRUE(eventually([] { return DFUHelper::DFUDevice::isAttachedTwice(kPid); }));
        EXPECT_EQ(updates.request(kPid, newest, {}).status, DFU_START_MORE_THAN_ONE_DEVICE);
    }
}

TEST_F(NamelessDevicesTest, ADeviceThatStillWorksIsNotRecoveredInPlaceOfTheBrokenOne) {
    constexpr PID_T kSibling = 0xAD04; // it shares their loader
    TavikDevice sibling(onTheVirtualBus(kSibling));
    sibling.setLocation(0x01500000);
    updates.plug(sibling, kSibling);
    ASSERT_EQ(updates.request(kSibling, UpdateArchive::of(kSibling, {{"usb", "no image"}})), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    sibling.unplug();

    cut(one, image);
    one.setLocation(0x01500000);
    updates.plug(one, kPid);
    ASSERT_EQ(records().size(), 2u);
    EXPECT_EQ(records()[0].pid, kPid);
}

TEST_F(NamelessDevicesTest, ADeviceThatWasRepairedWithTheRecordOfAnotherUsesUpItsOwn) {
    cut(one, image);
    other.setSerialNumber("OTHER");
    other.setLocation(0x01500000);
    cut(other, archive("usb", ":020010000304E7\n"));
    other.setLocation(0x01600000); // where the first one was
    repair(other);
    repair(one);
    EXPECT_EQ(one.image(), (Bytes{1, 2}));
    EXPECT_TRUE(is_empty(recoveryFile("")));
}

TEST_F(NamelessDevicesTest, AnotherOneThatWorksDoesNotFreeTheRecordOfTheBrokenOne) {
    updates.recorder.answer = nullptr;
    one.dropOutAt(3);
    updates.plug(one, kPid);
    ASSERT_EQ(updates.request(kPid, image, {.maxAttempts = 2}), kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return updates.recorder.receiver != nullptr; }));
    other.setLocation(0x01500000);
    updates.plug(other, kPid);
    updates.recorder.receiver.load()->Cancelled();
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_EQ(update(other, archive("usb", ":020010000304E7\n")), "done");
    other.unplug();
    awaitAbsence();
    repair(one);
    EXPECT_EQ(one.image(), (Bytes{1, 2}));
}

TEST_F(NamelessDevicesTest, TwoLoadersAreRefusedWhenAnImageCouldGetIntoTheWrongOne) {
    const auto isRefused = [this] {
        uint32_t count = 0;
        return updates.requester.GetRecoveriesFromLocalStore(&count, nullptr) ==
                   IUpdateRequester::MoreThanOneDevice &&
               updates.requester.CheckPrereq(kPid, true).status == DFU_START_MORE_THAN_ONE_DEVICE;
    };
    other.setLocation(0x01500000);
    cut(one, image);
    cut(other, image);
    other.setLocation(0x01400000);
    updates.plug(one, kPid);
    other.plug();
    EXPECT_TRUE(eventually(isRefused)) << "one was moved";

    other.unplug();
    other.setLocation(0x01500000);
    other.plug();
    EXPECT_TRUE(eventually([&] { return records().size() == 2; }));
    DFUFileDescriptor first;
    first.pid = 0xAD05; // it shares their loader
    RecoveryStore::save_DFU_params(image.c_str(), first, "", 0, "");
    EXPECT_TRUE(isRefused());
}

TEST_F(NamelessDevicesTest, AnotherOneThatComesBackFromTheLoaderIsNoSuccess) {
    one.setSerialNumber("ONE");
    other.setSerialNumber("OTHER");
    cut(other, image);
    one.dropOutAt(1, true); // it is pulled while it changes into its loader
    updates.plug(one, kPid);
    const std::jthread user([&] {
        EXPECT_TRUE(eventually([] { return DFUHelper::DFUDevice::GetDevPath(kPid).empty(); }));
        other.plug();
    });
    ASSERT_EQ(updates.request(kPid, image, {}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
}

// --- A second device ---------------------------------------------------------------------------------------

// clang-format off
TEST_F(PnxDFUTest,    LeavesTheLoaderAtAnotherPortAlone) { updateBesideALoader("image", 1); }
TEST_F(MirrowDFUTest, LeavesTheLoaderAtAnotherPortAlone) { updateBesideALoader(record("Dab") + record("E"), 3); }
TEST_F(TavikDFUTest,  LeavesTheLoaderAtAnotherPortAlone) { updateBesideALoader(":020010000102EB\n", 1); }
// clang-format on

TEST(MirrowFramesTest, EscapesAndChecks) {
    EXPECT_EQ(Mirrow::calculate_crc(fromHex("31 32 33 34 35 36 37 38 39")), 0x31C3);
    const Bytes body = fromHex("01 04 10 20");
    EXPECT_EQ(Mirrow::add_escapes(body), fromHex("01 10 01 10 04 10 10 20 04"));
    EXPECT_EQ(Mirrow::remove_escapes(fromHex("01 10 01 10 04 10 10 20 04 10")), body);
    EXPECT_EQ(Mirrow::get_frame_length(fromHex("01 10 01 10 04 10 10 20 04 01 04")), 9u);
    EXPECT_EQ(Mirrow::get_frame_length(fromHex("01 10 04")), 3u);
}

} // namespace
