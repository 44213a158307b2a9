// labels: threads
#include "Api/Firmware/CsrHidDFU.h"

#include "DeviceManager/SecondGeneration/Session/WQController.h"
#include "Firmware/Manager/DFUDevice.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tools/virtual-headset/CsrHidDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = UpdatableDevice::Bytes;
using Copy = CsrHidDevice::Copy;

constexpr PID_T kPid = 0x0117;
const char* const kSucceeded = "Firmware update succeeded.";

std::string failure(const std::string& reason) {
    return "CSR HID firmware update failed: " + reason;
}

/// What a family adds. It declines the version "old".
class Family final : public CsrHidDFU {
    using CsrHidDFU::CsrHidDFU;
    bool is_update_acceptable(IDevice*, unsigned, std::wstring version) override { return version != L"old"; }
    bool wait_for_any_target_device(HID_VIDPID& found) override {
        int pid = m_targetPid;
        return do_wait_for_any_target_device(found, &pid, 1);
    }
};

class CsrHidDFUTest : public testing::Test {
protected:
    CsrHidDevice& plug(Copy copy) {
        updates.plug(device.emplace(onTheVirtualBus(kPid), copy), kPid);
        return *device;
    }
    std::vector<std::string> run(const wchar_t* version = L"new", size_t fileBytes = 250,
                                 int timeScale = 1000) {
        AdditionalFWParams params{.pid = kPid};
        setTextField(params.version, version);
        DeviceManager* const manager = updates.devices.manager;
        auto* const handler =
            new Family(DFUHelper::DFUDevice::GetDevPath(kPid).c_str(),
                       firmwareFile(std::string(fileBytes, 2)).c_str(), manager, manager, &params);
        handler->setTimeCompression(timeScale);
        return runHandler(handler);
    }

    const Bytes image = Bytes(250, 2); ///< five blocks
    FirmwareUpdates updates{5};
    std::optional<CsrHidDevice> device;
};

TEST_F(CsrHidDFUTest, WithoutTheLibraryANeedOrAnImageTheDeviceStaysUntouched) {
    plug(Copy::Needed);
    EXPECT_THAT(run(), ElementsAre(failure("Third party driver (HIDDFU) not loaded.")));
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    EXPECT_THAT(run(L"old"), ElementsAre("started", kSucceeded));
    EXPECT_THAT(run(L"new", 0), ElementsAre(failure("file not found.")));
    EXPECT_THAT(device->reports(), IsEmpty());
}

TEST_F(CsrHidDFUTest, ACopyThatEndsAtOnceIsNotMissed) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    plug(Copy::Needed);
    const std::vector<std::string> reports = run();
    ASSERT_GE(reports.size(), 9u);
    EXPECT_THAT(std::span(reports.data(), 8),
                ElementsAre("started", "6", "13", "20", "26", "33", "33", "33"));
    EXPECT_EQ(reports.back(), kSucceeded);
    EXPECT_EQ(device->image(), image);
    const std::vector<Bytes> written = device->reports();
    ASSERT_EQ(written.size(), 11u);
    EXPECT_THAT((std::vector{written[0], written[9], written[10]}),
                ElementsAre(Bytes{0x10, 1}, Bytes{0x10, 2}, Bytes{0x10, 4}));
}

TEST_F(CsrHidDFUTest, ANeighbourThatIsPluggedInMeanwhileIsNotAskedForTheCopy) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    for (const size_t report : {4, 9}) { // in the download, and at the restart
        VirtualWq::UpdatableWqDevice neighbour(onTheVirtualBus(kPid), VirtualWq::Model::corded());
        plug(Copy::Needed).setRestartTime(std::chrono::seconds(1));
        device->atReport(report, [&] { neighbour.plug(); });
        EXPECT_EQ(run().back(), kSucceeded);
        EXPECT_THAT(device->reports(), testing::Contains(Bytes{0x10, 2})) << report;
        neighbour.unplug();
        device->unplug();
        ASSERT_TRUE(eventually([] { return DFUHelper::DFUDevice::GetDevPath(kPid).empty(); }));
    }
}

TEST_F(CsrHidDFUTest, ADeviceThatComesBackWithItsOldVersionHasRefusedTheImage) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    plug(Copy::NotNeeded);
    EXPECT_EQ(run(L"215").back(), kSucceeded)
        << "the image shows version 202, and the device had another one";
    EXPECT_EQ(run(L"215").back(), failure("Device has refused the image."));
    EXPECT_EQ(run(L"202").back(), kSucceeded);
}

/// The library connects to the first loader that it finds.
TEST_F(CsrHidDFUTest, BesideTheLoaderOfAnotherDeviceNeitherIsWritten) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    CsrHidDevice neighbour(onTheVirtualBus(kPid), Copy::Needed);
    neighbour.setLocation(0x01500000);
    neighbour.dropOutAt(2); // it stays in its loader
    updates.plug(neighbour, kPid);
    run();
    plug(Copy::Needed).setRestartTime(std::chrono::seconds(1));
    device->atReport(1, [&] { neighbour.plug(); });
    EXPECT_EQ(run().back(), failure("Another device is in DFU mode."));
    EXPECT_EQ(neighbour.reports().size(), 2u);
}

TEST_F(CsrHidDFUTest, ADownloadThatStandsStillFails) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    plug(Copy::Needed).dropOutAt(2); // it stays in its loader
    run();
    updates.plug(*device, kPid);
    EXPECT_EQ(run(L"new", 1, 100).back(), failure("Firmware update unsuccessful."));
}

TEST_F(CsrHidDFUTest, WQIsOffWhileTheDeviceChangesIntoItsLoader) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    // An arrival switches WQ on, so the controller must have heard of it before the update begins.
    DeviceManager* const manager = updates.devices.manager;
    const auto controller = WQController::of(manager);
    ArrivalRecorder afterController;
    manager->registerCallback(&afterController);
    device.emplace(onTheVirtualBus(kPid), Copy::NotNeeded).speakWq({});
    updates.plug(*device, kPid);
    EXPECT_FALSE(afterController.arrivals(1).empty());
    manager->unregisterCallback(&afterController);

    const std::wstring path = DFUHelper::DFUDevice::GetDevPath(kPid);
    std::atomic<bool> wasOff = false;
    device->atReport(1, [&] { wasOff = !controller->isWQEnabled(path.c_str()); });
    EXPECT_EQ(run().back(), kSucceeded);
    EXPECT_TRUE(wasOff);
    EXPECT_TRUE(controller->isWQEnabled(path.c_str()));
}

struct Case {
    const char* name;
    Copy copy;
    size_t cut; ///< the report at which the plug is pulled
    std::string end;
};

class CsrHidEndTest : public CsrHidDFUTest, public testing::WithParamInterface<Case> {};

TEST_P(CsrHidEndTest, TellsTheTruthAndAnotherRunFinishesAfterACut) {
    installCsrHidLibrary(CSR_HID_DFU_STAND_IN);
    plug(GetParam().copy).dropOutAt(GetParam().cut);
    EXPECT_EQ(run().back(), GetParam().end);
    if (GetParam().cut != 0) {
        device->unplug();
        ASSERT_TRUE(eventually([] { return DFUHelper::DFUDevice::GetDevPath(kPid).empty(); }));
        updates.plug(*device, kPid);
        EXPECT_EQ(run().back(), kSucceeded);
    }
    EXPECT_EQ(device->image(), image);
    EXPECT_EQ(device->owesCopy(), GetParam().end != kSucceeded && GetParam().cut == 0);
}

std::vector<Case> cases() {
    const std::string afterwards = failure("Could not perform post DFU load processing.");
    // clang-format off
    return {
        {"NoCopy",         Copy::NotNeeded,     0,  kSucceeded},
        {"SilentCopy",     Copy::CannotBeAsked, 0,  kSucceeded},
        {"LateNeed",       Copy::AsksLater,     0,  kSucceeded},
        {"LateResult",     Copy::TellsLater,    0,  kSucceeded},
        {"FailedCopy",     Copy::Fails,         0,  afterwards},
        {"LateAnswer",     Copy::FailsLater,    0,  afterwards},
        {"EndlessCopy",    Copy::NeverEnds,     0,  afterwards},
        {"CutAtSwitch",    Copy::Needed,        1,  failure("Failed to switch to driverless DFU mode..")},
        {"CutAtBegin",     Copy::Needed,        2,  failure("DFU loading failed to start.")},
        {"CutAt40Percent", Copy::Needed,        5,  failure("Firmware update unsuccessful.")},
        {"CutAtEnd",       Copy::Needed,        8,  failure("Firmware update unsuccessful.")},
        {"CutAtRestart",   Copy::Needed,        9,  failure("Failed to reset device at the end of DFU process.")},
        {"CutAtCopy",      Copy::Needed,        10, afterwards},
        {"CutAtReset",     Copy::Needed,        11, afterwards},
    };
    // clang-format on
}

INSTANTIATE_TEST_SUITE_P(Ends, CsrHidEndTest, testing::ValuesIn(cases()),
                         [](const auto& info) { return info.param.name; });

} // namespace
