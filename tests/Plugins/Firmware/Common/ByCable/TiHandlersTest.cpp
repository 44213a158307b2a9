// labels: threads
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Firmware/Manager/PlanFilter.h"
#include "Plugins/Firmware/Birch/Birch.h"
#include "Plugins/Firmware/Hazel/Hazel.h"
#include "Portico/Clock.h"
#include "tests/Plugins/Firmware/Common/ByCable/ByCableFixture.h"
#include "tests/Support/Eventually.h"
#include "tools/virtual-headset/TiDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"
#include "tools/virtual-headset/WqIds.h"

#include <gmock/gmock.h>

#include <chrono>
#include <numeric>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace VirtualWq;
using testing::ElementsAre;
using testing::IsEmpty;
using Entry = TuningDirectory::Entry;

constexpr PID_T kPid = 0xAF0A;

/// Its version is 0x0215.
Bytes imageOf(size_t size) {
    Bytes image(size);
    std::iota(image.begin(), image.end(), uint8_t{0x14});
    image[0] = 2;
    return image;
}

class TiHandlerTest : public ByCableFixture {
protected:
    void plug(TiDevice::Pipe pipe = {}) { updates.plug(device.emplace(onTheVirtualBus(kPid), pipe), kPid); }
    Reports update(const Bytes& image, const wchar_t* version = L"215", const wchar_t* kind = L"usb") {
        return runHandler(make<Birch>(component(kPid, kind, version), image));
    }

    void refuseVersion(int times) {
        device->wq().addFault({.effect = Fault::Refuse, .id = 0x0A27, .times = times});
    }

    std::optional<TiDevice> device;
};

using BirchTest = TiHandlerTest;

TEST_F(BirchTest, WritesAnOddImageInEvenBlocksAndComparesTheVersion) {
    plug();
    const Reports reports = update(imageOf(1001));
    EXPECT_THAT(std::span(reports).first(3), ElementsAre("started", "6", "12"));
    EXPECT_THAT(std::span(reports).last(2), ElementsAre("100", "Firmware update succeeded."));
    EXPECT_EQ(device->image(), join({imageOf(1001), {0}}));

    std::vector<std::string> heads;
    for (const Bytes& report : device->reports())
        heads.push_back(toHex({report.begin(), report.begin() + 8}));
    ASSERT_EQ(heads.size(), 22u);
    EXPECT_THAT(std::span(heads).first(4), ElementsAre("07 92 00 00 00 00 00 00", "07 91 01 00 00 00 00 00",
                                                       "07 94 02 00 00 00 00 00", "07 99 03 38 00 00 00 00"));
    EXPECT_THAT(std::span(heads).last(2), ElementsAre("07 99 14 32 B8 03 00 00", "07 97 15 00 00 00 00 00"));

    EXPECT_EQ(update(imageOf(72), L"216").back(), "Firmware update failed: Version check failed");
}

TEST_F(BirchTest, ADeviceThatIsSlowToTellItsVersionOrReturnsElsewhereIsStillCompared) {
    const char* const failed = "Firmware update failed: Version check failed";
    plug();
    device->atReport(6, [this] { refuseVersion(1); });
    EXPECT_EQ(update(imageOf(72), L"216").back(), failed);
    device->atReport(device->reports().size() + 6, [this] { device->setLocation(0x01700000); });
    EXPECT_EQ(update(imageOf(72), L"216").back(), failed);
}

TEST_F(BirchTest, ADeviceThatNoLongerTellsItsVersionHasFailed) {
    plug();
    device->atReport(6, [this] { refuseVersion(-1); });
    EXPECT_EQ(update(imageOf(72)).back(), "Firmware update failed: Version check failed");
    EXPECT_EQ(update(imageOf(72)).back(), "Firmware update succeeded.") << "it never told one";
}

TEST_F(BirchTest, ABootloaderGetsAMinuteToRestart) {
    plug();
    const Platform::TimePoint start = Platform::now();
    EXPECT_EQ(update(imageOf(72), L"215", L"bootloader").back(), "Firmware update succeeded.");
    EXPECT_GE(Platform::now() - start, std::chrono::minutes(1));
}

TEST_F(BirchTest, AnotherDeviceDoesNotPassForOneThatStaysAwayAfterItsRestart) {
    for (const bool comesLater : {false, true}) {
        plug();
        auto* const handler = make<Birch>(component(kPid, L"usb", L"215"), imageOf(72));
        UpdatableWqDevice other(onTheVirtualBus(kPid), Model::corded()); // at another port
        other.description().serialNumber.clear();
        const auto has = [this](size_t count) {
            return [=, this] {
                return DFUHelper::DFUDevice::detail::GetUsbDevices(updates.devices.manager).size() == count;
            };
        };
        if (!comesLater) other.plug();
        ASSERT_TRUE(eventually(has(comesLater ? 1 : 2)));
        const std::jthread neighbour([&] {
            if (comesLater && eventually(has(0))) other.plug();
        });
        device->dropOutAt(6); // the restart
        EXPECT_EQ(runHandler(handler).back(),
                  "Firmware update failed: Device failed to be restored after DFU");
    }
}

TEST_F(BirchTest, WritesTheSetIdOnlyFromFourNumbers) {
    plug();
    for (const wchar_t* text : {L"1.2.3", L"1.2.x.4"})
        EXPECT_THAT(update({}, text, L"setid"),
                    ElementsAre("started", "Firmware update failed: SetID setting failed."));
    EXPECT_EQ(device->wq().value(0x0A1D), Bytes(8));
    EXPECT_THAT(update({}, L"1a.2.3.ff", L"setid"), ElementsAre("started", "SetID update succeeded."));
    EXPECT_EQ(toHex(device->wq().value(0x0A1D)), "00 1A 00 02 00 03 00 FF");
    EXPECT_EQ(device->wq().value(0x0A21), Bytes{0});
    EXPECT_THAT(device->reports(), IsEmpty());
}

TEST_F(BirchTest, ThePipeReadsAnImageBack) {
    struct : IDeviceCallback {
        void onDataReceived(const ReportDataEventArgs& report) override { pipe.onDataReceived(report); }
        UpdatePipe pipe;
    } end;
    plug();
    IDevice* found = nullptr;
    updates.devices.manager->getDevice(kCorvexVendorId, kPid, &found);
    const OwnedDevice held(found);
    held->registerCallback(&end);
    held->attach();
    Bytes image = imageOf(101);
    const auto unheard = [](size_t) {};
    ASSERT_TRUE(end.pipe.switch_to_dfu(*held) && end.pipe.write_firmware(image, unheard));
    EXPECT_TRUE(end.pipe.verify_firmware(image, unheard));
    ++image.back();
    EXPECT_FALSE(end.pipe.verify_firmware(image, unheard));
}

struct PipeCase {
    const char* name;
    TiDevice::Pipe pipe;
    size_t imageSize;
    size_t reports;
    std::string failure;
};

class BirchPipeTest : public TiHandlerTest, public testing::WithParamInterface<PipeCase> {};

TEST_P(BirchPipeTest, EndsAsTheDeviceAndTheFileAllow) {
    const auto& [name, pipe, imageSize, reports, failure] = GetParam();
    plug(pipe);
    EXPECT_EQ(update(imageOf(imageSize)).back(),
              failure.empty() ? "Firmware update succeeded." : "Firmware update failed: " + failure);
    EXPECT_EQ(device->reports().size(), reports);
    EXPECT_EQ(device->image(), failure.empty() ? imageOf(imageSize) : Bytes());
}

// clang-format off
INSTANTIATE_TEST_SUITE_P(All, BirchPipeTest, testing::Values(
    PipeCase{"Status14",       {.blockStatus = 14}, 72,  6,   ""},
    PipeCase{"Status2",        {.blockStatus = 2},  72,  4,   "Write firmware failed."},
    PipeCase{"SequenceWraps",  {.size = 10},        600, 304, ""},
    PipeCase{"LongReport",     {.size = 300},       600, 7,   ""},
    PipeCase{"ShortReport",    {.size = 9},         72,  0,   "Failed to switch to DFU mode."},
    PipeCase{"AnotherInputId", {.inputId = 9},      72,  1,   "Failed to switch to DFU mode."},
    PipeCase{"NoHeader",       {},                  71,  0,   "Process firmware file is failed."}),
    [](const auto& info) { return info.param.name; });
// clang-format on

class HazelTest : public TiHandlerTest {
protected:
    HazelTest() {
        plug();
        device->tuning().setEntries(before);
    }
    Reports tune(const Bytes& content, bool clears) {
        Hazel* const handler = make<Hazel>({.pid = kPid}, content);
        if (clears) handler->setClearTuningFileDirectory();
        return runHandler(handler);
    }
    /// From now on the tuning request with this id gets this answer; an empty one is a refusal.
    void answer(uint8_t id, const char* bytes) {
        device->wq().addHook([=](const Packet& request) -> std::optional<WqResponder::Packets> {
            if (request.id() != Id::kTuning || numberAt(request.arguments(), 2, 1) != id) return {};
            return {{*bytes ? WqResponder::success(request, byteArray(fromHex(bytes)))
                            : WqResponder::refusal(request)}};
        });
    }

    const std::vector<Entry> before = {{{0, 0, 1}, 2, 5}, {{0, 0, 2}, 1, 20}};
    const Bytes header = fromHex("AA AA 01 00 02 00 03 01 0A 00 04 00 BB BB CC CC");
    const Bytes file = join({header, imageOf(20)});
    const std::string failed = "Tuning update failed: Write tuning file is failed.";
};

TEST_F(HazelTest, AddsTheFileBehindTheOthersOrInTheirPlace) {
    EXPECT_THAT(tune(file, false), ElementsAre("started", "67", "89", "100", "Tuning update succeeded."));
    TuningDirectory& directory = device->tuning();
    EXPECT_THAT(directory.entries(), ElementsAre(before[0], before[1], Entry{{1, 2, 0x103}, 3, 22}));
    EXPECT_EQ(directory.stored(22), header);
    EXPECT_EQ(directory.stored(23), imageOf(8));
    EXPECT_EQ(directory.stored(25).size(), 4u);
    EXPECT_EQ(directory.newestFile(), file);

    tune(file, true);
    EXPECT_THAT(directory.entries(), ElementsAre(Entry{{1, 2, 0x103}, 3, 7}));
}

TEST_F(HazelTest, AFileThatTheDeviceHasStaysInThePlanWithANewOne) {
    plug();
    DFUHandlerFactory factory("", updates.devices.manager);
    const auto remain = [&](const std::vector<std::string>& versions) {
        std::vector<DFUFileDescriptor> plan;
        for (const std::string& version : versions)
            plan.push_back({.type = DFU_FILE_TUNING, .pid = kPid, .version = version});
        filterDFUDescriptor(factory, plan, {});
        return plan.size();
    };
    EXPECT_TRUE(eventually([&] { return remain({"1"}) == 0; }));
    EXPECT_EQ(remain({"1", "2"}), 2u);
}

/// Each block takes many fragments, and the WQ report is not the longest output report of this device.
TEST_F(HazelTest, WritesAFileOfMoreThan64KiB) {
    const Bytes large = join({fromHex("00 00 01 00 02 00 03 00 00 81 00 02 00 00 00 00"), imageOf(0x10200)});
    EXPECT_EQ(tune(large, true).back(), "Tuning update succeeded.");
    EXPECT_EQ(device->image(), large);
}

TEST_F(HazelTest, ABadFileLeavesTheDirectoryAsItWas) {
    const Bytes longBlock =
        join({fromHex("00 00 01 00 02 00 03 00 F9 07 F9 07 00 00 00 00"), Bytes(2 * 0x07F9)});
    for (const Bytes& bad : {Bytes(15), Bytes(16), header, join({file, {0}}), longBlock})
        EXPECT_THAT(tune(bad, true), ElementsAre(failed));
    EXPECT_THAT(tune({}, true), ElementsAre("Tuning update failed: Process tuning file is failed."));
    EXPECT_EQ(device->tuning().entries(), before);
}

TEST_F(HazelTest, ADirectoryThatCannotBeClearedOrIsNotInitializedStillTakesTheFile) {
    answer(15, "");
    tune(file, true);
    EXPECT_EQ(device->tuning().entries().back().token, 22);
    answer(11, "0B 00 FF FF");
    tune(file, true);
    EXPECT_EQ(device->tuning().entries().back().token, 7);
}

TEST_F(HazelTest, ABadAnswerEntersNoFile) {
    // clang-format off
    const std::pair<uint8_t, const char*> answers[] = {
        {27, "1B 00 01 00"},
        {27, "1B 00 00"},
        {19, "FF 00 13 00 05 00"},
        {12, "0C 00 00 00"},
        {10, "0A 00 07"},
    };
    // clang-format on
    for (const auto& [id, bytes] : answers) {
        answer(id, bytes);
        EXPECT_EQ(tune(file, false).back(), failed) << bytes;
        EXPECT_EQ(device->tuning().entries(), before);
        device->wq().addHook(
            [this](const Packet& request) { return device->tuning().answer(request); }); // sound again
    }
    answer(15, "0F 00");
    EXPECT_EQ(tune(file, true).back(), failed);
}

} // namespace
