// labels: threads
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Plugins/Firmware/Common/OverTheAir/HandleFile.h"
#include "Plugins/Firmware/Heather/TundroDFU.h"
#include "Plugins/Firmware/Juniper/OTADFU.h"
#include "Portico/PatientWaits.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/LogCapture.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using namespace VirtualWq;
using namespace testing;
using Texts = std::vector<std::string>;
using Packets = WqResponder::Packets;
using Handler = std::unique_ptr<IFWUpdate, IDisposableDeleter>;

constexpr uint16_t kUlo = 0x0154;
constexpr uint16_t kGlimra = 0x0130;
constexpr uint16_t kBase = 0x0C18;
constexpr uint16_t kSingleRemoteLock = 0x0A4C;
constexpr const char* kDone = "Update completed.";
constexpr const char* kTransferFailed = "Firmware update failed: File transfer failed.";

enum Way { ByCable, OverTheAir };

std::string handleFile(const std::string& serialNumber = "") {
    std::string path;
    HandleFile::GetMarkerFileLocation(wide(serialNumber), path);
    return path;
}

bool isAnyHandleFileLeft() {
    std::error_code error;
    const std::filesystem::directory_iterator files(std::filesystem::path(handleFile()).parent_path(), error);
    return std::ranges::any_of(
        files, [](const auto& file) { return file.path().filename().string().starts_with("handle"); });
}

/// A handler of the static libraries, and a virtual headset with the firmware version 214 or 120.
class OTATest : public Test, private IFWUEventsCallback {
protected:
    void plug(uint16_t pid, Way way, Model model) {
        PlayOptions options = onTheVirtualBus(way == ByCable ? pid : kBase);
        if (way == OverTheAir) options.headsetProductId = pid;
        device.emplace(options, model);
        plugWhenPossible(*device);
        component.pid = pid;
        ASSERT_TRUE(eventually([&] {
            return !(path = DFUHelper::DFUDevice::detail::GetUsbDevPath(options.productId)).empty();
        }));
    }
    void plug(uint16_t pid, Way way = ByCable) {
        plug(pid, way, way == ByCable ? Model::corded() : Model::base());
    }

    void writeImage(size_t size) {
        while (image.size() < size)
            image.push_back(static_cast<uint8_t>(image.size() % 251));
        std::ofstream(file) << std::string(image.begin(), image.end());
    }

    /// The first `times` steps that begin with this text get what `answer` makes, and are not carried out.
    void answer(const std::string& step, int times, std::function<Packets(const Packet&)> answer) {
        device->wq().addHook(
            [=, left = std::make_shared<int>(times)](const Packet& request) -> std::optional<Packets> {
                if (!WqStorage::isStep(request) || !WqStorage::describe(request).starts_with(step) ||
                    (*left)-- <= 0)
                    return {};
                return answer(request);
            });
    }
    void askForResend(const std::string& step, uint32_t offset, int times = 1) {
        answer(step, times,
               [=](const Packet& block) { return Packets{WqStorage::writeError(block, offset)}; });
    }

    Handler makeHandler() {
        const std::wstring name = wide(file);
        IDeviceManager* const manager = devices.manager;
        if (component.pid == kGlimra)
            return Handler(new OTADFU(path.c_str(), name.c_str(), manager, nullptr, &component));
        return Handler(new TundroDFU(path.c_str(), name.c_str(), manager, nullptr, &component));
    }

    /// The percentages and the final message.
    Texts run() {
        Handler handler = makeHandler();
        handler->setRestoreState(settings.data(), settings.size(), 0);
        handler->registerCallback(this);
        handler->Start();
        handler.reset();
        return std::exchange(m_reports, {});
    }

    /// The message of a run that has reported exactly one.
    std::string end() {
        Texts reports = run();
        std::erase_if(reports, [](const std::string& report) { return std::isdigit(report[0]); });
        return reports.size() == 1 ? reports[0] : PrintToString(reports);
    }

    const Platform::PatientWaits patience;
    ManagedDevices devices{20};
    std::optional<UpdatableWqDevice> device;
    std::wstring path;
    std::string file = std::getenv("HOME") + std::string("/bïld.bin");
    Bytes image;
    std::vector<BTDeviceSettingParams> settings; ///< of the request
    AdditionalFWParams component{
        .version = L"1.2", .languageId = 0x407, .csrReverseCrc32 = 0xC0DE, .fileType = DFU_FILE_LANGUAGE_OTA};

private:
    void onDFUProgress(const FWUEventArgs& report) override {
        const bool isEnd = report.status != FWU_STATUS_IN_PROGRESS;
        m_reports.push_back(isEnd ? utf8(report.message) : std::to_string(report.percentage));
    }

    Texts m_reports;
};

class EitherWayTest : public OTATest, public WithParamInterface<Way> {};
INSTANTIATE_TEST_SUITE_P(Ways, EitherWayTest, Values(ByCable, OverTheAir),
                         [](const auto& info) { return info.param == ByCable ? "ByCable" : "OverTheAir"; });

// --- Heather -----------------------------------------------------------------------------------------------

TEST_P(EitherWayTest, HeatherClosesAStaleFileAndGoesBackToANAK) {
    plug(kUlo, GetParam());
    writeImage(1000);
    HandleFile::SaveHandle({}, 9, 1);
    askForResend("write 200@800", 400);
    EXPECT_THAT(run(), ElementsAre("40", "80", "40", "80", "100", kDone));
    EXPECT_THAT(device->steps(), ElementsAre("close 1000", "open", "write 400@0", "write 400@400",
                                             "write 200@800", "write 200@400", "write 400@400",
                                             "write 200@800", "close 1000", "read", "close 1000"));
    EXPECT_EQ(device->image(), image);
    EXPECT_FALSE(isAnyHandleFileLeft());
}

TEST_P(EitherWayTest, HeatherSetsTheSetIdWithoutAFile) {
    plug(kUlo, GetParam());
    file.clear();
    setTextField(component.version, L"1.2.3");
    EXPECT_EQ(end(), "Firmware update failed: SetID setting failed.");
    setTextField(component.version, L"1.G");
    EXPECT_EQ(end(), "Firmware update failed: Bad version of update file.");
    setTextField(component.version, L"1.2.3.1F");
    EXPECT_EQ(end(), "SetID update succeeded.");
    EXPECT_EQ(toHex(device->wq().value(0x0A1D, device->headset())), "00 01 00 02 00 03 00 1F");
    EXPECT_EQ(device->wq().value(0x0A21, device->headset()), Bytes{0});
}

TEST_F(OTATest, HeatherTriesEachOpenAgain) {
    const auto refuse = [](const Packet& request) { return Packets{WqResponder::refusal(request)}; };
    plug(kUlo);
    writeImage(100);
    answer("open", 3 + 2, refuse);
    EXPECT_EQ(end(), kTransferFailed);
    answer("read", 3, refuse);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(std::ranges::count(device->steps(), "open"), 3 + 3);
    EXPECT_EQ(std::ranges::count(device->steps(), "read"), 4);
}

TEST_F(OTATest, ASecondHeadsetThatComesAndGoesChangesNothing) {
    constexpr VirtualWq::Address kSecond = 0x40000000;
    Model model = Model::base();
    model.nodes[kSecond] = {.settings = {{0x0A02, u16(kUlo)}}};
    plug(kUlo, OverTheAir, model);
    device->wq().setPresent(kSecond, false);
    // The NAKs make pauses in which the product takes notice of the second headset.
    for (const bool comes : {true, false})
        answer(comes ? "write 400@0" : "write 400@400", 1, [=, this](const Packet& block) {
            device->wq().connect(kSecond, comes);
            return Packets{WqStorage::writeError(block, comes ? 0 : 400)};
        });
    writeImage(1000);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
}

/// A headset of the same family behind the same base. It would take every step of an update.
struct OtherHeadset {
    const char* name;
    VirtualWq::Address address;
    uint16_t pid;
};

void PrintTo(const OtherHeadset& other, std::ostream* out) {
    *out << other.name;
}

// clang-format off
constexpr OtherHeadset kOtherHeadsets[] = {
    {"OfTheSameProduct",           0x40000000, kGlimra},
    {"OfAnotherProductAndInFront", 0x10000000, 0x0140},
};
// clang-format on

class OtherHeadsetTest : public OTATest, public WithParamInterface<OtherHeadset> {
protected:
    void plugBoth(uint16_t pid, uint16_t otherPid) {
        const VirtualWq::Address address = GetParam().address;
        Model model = Model::base();
        model.nodes.erase(VirtualWq::kPhoneAddress); // its absence would hold up the news of the headsets
        VirtualWq::Node& other = model.nodes[address] = model.nodes[VirtualWq::kHeadsetAddress];
        WqStorage::declare(other);
        plug(pid, OverTheAir, model);
        device->wq().setValue(0x0A02, u16(otherPid), address);
        device->wq().setValue(0x0A1E, byteArray("VIRTUALHEADSET03"), address);
        device->wq().addHook([=, this](const Packet& request) -> std::optional<Packets> {
            if (request.address != address || !WqStorage::isStep(request)) return {};
            ++stepsOfOther;
            return Packets{WqResponder::success(request)};
        });
    }

    std::atomic<int> stepsOfOther = 0;
};
INSTANTIATE_TEST_SUITE_P(Headsets, OtherHeadsetTest, ValuesIn(kOtherHeadsets), PrintToStringParamName());

TEST_P(OtherHeadsetTest, JuniperGoesOnInItsOwnAfterEachRestart) {
    plugBoth(kGlimra, GetParam().pid);
    writeImage(100);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
    EXPECT_EQ(device->wq().value(0x0E1A, GetParam().address), u16(0x409));
    EXPECT_EQ(stepsOfOther, 0);
}

TEST_P(OtherHeadsetTest, HeatherWritesItsOwnBesideOneWithAnIdThatItMayGetLater) {
    plugBoth(0x0163, 0x016D);
    writeImage(100);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
    EXPECT_EQ(stepsOfOther, 0);
}

TEST_P(OtherHeadsetTest, HeatherFailsWhenItsOwnDoesNotReturn) {
    plugBoth(kUlo, GetParam().pid == kGlimra ? kUlo : 0x0160);
    writeImage(100);
    answer("close", 1, [this](const Packet& request) {
        device->wq().connect(device->headset(), false);
        return Packets{WqResponder::success(request)};
    });
    EXPECT_EQ(end(), kTransferFailed);
    EXPECT_EQ(stepsOfOther, 0);
}

TEST_P(OtherHeadsetTest, HeatherSetsTheSetIdOfItsOwnThoughBothShowTheSameId) {
    constexpr uint16_t kSetId = 0x0A1D;
    plugBoth(0x016D, 0x016D);
    const std::string serialNumber = "VIRTUALHEADSET04";
    file.clear();
    setTextField(component.version, L"7.7.7.7");
    device->wq().setValue(0x0A1E, byteArray(serialNumber), device->headset());
    const auto* const bytes = reinterpret_cast<const unsigned char*>(serialNumber.data());
    settings = {DFUParam::make(DFUParam::kSerialNumber, bcdtowstr(bytes, 2 * serialNumber.size()))};
    EXPECT_EQ(end(), "SetID update succeeded.");
    EXPECT_EQ(device->wq().value(kSetId, device->headset()), fromHex("00 07 00 07 00 07 00 07"));
}

TEST_P(OtherHeadsetTest, TheFiltersAskTheirOwn) {
    plugBoth(kUlo, GetParam().pid == kGlimra ? kUlo : 0x0160);
    device->wq().setValue(0x0A04, join({u16(1), u16(99)}), GetParam().address);
    std::vector<DFUFileDescriptor> plan{
        {.type = DFU_FILE_HEADSET_OTA, .version = "214", .csrVersion = 0x1234},
        {.type = DFU_FILE_LANGUAGE_OTA, .version = "214", .languageId = 0x40C}};
    makeHandler()->DFUFileDescriptorFilter(plan, {DFUParam::make(DFUParam::kLanguageId, L"0x40C")});
    ASSERT_THAT(plan, SizeIs(1));
    EXPECT_EQ(plan.front().type, DFU_FILE_LANGUAGE_OTA);
}

struct Refusal {
    const char* name;
    const char* step;
    uint32_t offset;
    size_t steps; ///< that the headset gets in all
};

void PrintTo(const Refusal& refusal, std::ostream* out) {
    *out << refusal.name;
}

// clang-format off
constexpr Refusal kRefusals[] = {
    {"BeyondTheImage",    "write 400@400", 5000, 3},
    {"BeyondWhatWasSent", "write 400@0",   800,  2},
    {"AlwaysTheSame",     "write 400@400", 400,  3 + 7},
    {"RoundAndRound",     "write 200@800", 400,  4 + 10 * 3},
};
// clang-format on

class RefusalTest : public OTATest, public WithParamInterface<Refusal> {};
INSTANTIATE_TEST_SUITE_P(Blocks, RefusalTest, ValuesIn(kRefusals), PrintToStringParamName());

TEST_P(RefusalTest, EndsTheTransferAndLeavesTheHandleFile) {
    plug(kUlo);
    writeImage(1000);
    askForResend(GetParam().step, GetParam().offset, 1000);
    EXPECT_EQ(end(), kTransferFailed);
    EXPECT_THAT(device->steps(), SizeIs(GetParam().steps));
    EXPECT_THAT(Corvex::ArchiveUtils::getFileContents(handleFile(device->description().serialNumber)),
                EndsWith("{\n\t\"crc\" : 49374,\n\t\"fileHandle\" : 7\n}\n"));
}

TEST_F(OTATest, NothingIsChangedWithoutAnImageOrWhenTheHeadsetIsNotReady) {
    for (const uint16_t pid : {kUlo, kGlimra}) {
        plug(pid);
        std::filesystem::remove(file);
        EXPECT_EQ(end(), kTransferFailed);
        std::ofstream{file};
        EXPECT_EQ(end(), kTransferFailed);
        writeImage(10);
        device->wq().setValue(0x0818, {0});
        EXPECT_THAT(end(), HasSubstr("reports device not ready. Quit without loading file."));
        EXPECT_THAT(device->steps(), IsEmpty());
    }
}

// --- Juniper -----------------------------------------------------------------------------------------------

TEST_P(EitherWayTest, JuniperLeavesTheHeadsetWithTheNewLanguageOnly) {
    plug(kGlimra, GetParam());
    writeImage(11 * 102 + 50);
    HandleFile::SaveHandle({}, 7, 1);
    std::vector<Bytes> locks;
    std::mutex mutex;
    device->wq().addHook([&](const Packet& request) -> std::optional<Packets> {
        if (request.type != PerformCommand || request.id() != kSingleRemoteLock) return {};
        const std::lock_guard guard(mutex);
        locks.push_back(request.arguments());
        return {};
    });
    EXPECT_EQ(end(), kDone);
    if (const std::lock_guard guard(mutex); GetParam() == OverTheAir) {
        EXPECT_THAT(locks, ElementsAre(Bytes{1}, Bytes{0}, Bytes{1}, Bytes{0}));
    }

    Texts expected = {"close with 0", "remove 409", "restart 2", "target 2", "open"};
    for (int block = 0; block < 11; ++block)
        expected.push_back((block == 9 ? "write 102@" : "send 102@") + std::to_string(block * 102));
    expected.insert(expected.end(), {"send 50@1122", "checksum", "close with C0DE", "remove 40C",
                                     "mount 2 407 102", "restart 2"});
    EXPECT_EQ(device->steps(), expected);
    EXPECT_EQ(device->image(), image);
    EXPECT_EQ(device->wq().value(0x0E1A, device->headset()), u16(0x407));
    EXPECT_THAT(device->partitions(),
                ElementsAre(FieldsAre(0x8002, 1, 3), FieldsAre(0x407, 0x102, 2), FieldsAre(0, 0, 1)));
    EXPECT_FALSE(isAnyHandleFileLeft());
}

TEST_F(OTATest, JuniperTakesNoOtherHeadsetForTheOneThatRestarts) {
    plug(kGlimra);
    UpdatableWqDevice other(onTheVirtualBus(kGlimra), Model::corded());
    other.description().locationId = 7;
    other.plug();
    ASSERT_TRUE(eventually(
        [this] { return DFUHelper::DFUDevice::detail::GetUsbDevices(devices.manager).size() == 2; }));
    writeImage(100);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
    EXPECT_THAT(other.steps(), IsEmpty());
}

TEST_F(OTATest, JuniperTakesNoHeadsetThatComesWhileItsOwnRestarts) {
    plug(kGlimra);
    UpdatableWqDevice other(onTheVirtualBus(kGlimra), Model::corded());
    other.description().locationId = 7;
    other.description().serialNumber = "V0003";
    const std::jthread neighbour([&] {
        EXPECT_TRUE(eventually(
            [this] { return DFUHelper::DFUDevice::detail::GetUsbDevices(devices.manager).empty(); }));
        other.plug();
    });
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    other.wq().setValue(0x0E1A, u16(0x407));
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(other.wq().value(0x0E1A), u16(0x407));
}

TEST_F(OTATest, JuniperSelectsALanguageThatAnEarlierRunHasOnlyMounted) {
    const auto filtered = [this](const char* version) {
        std::vector<DFUFileDescriptor> plan{
            {.type = DFU_FILE_LANGUAGE_OTA, .version = version, .languageId = 0x407}};
        makeHandler()->DFUFileDescriptorFilter(plan, {DFUParam::make(DFUParam::kLanguageId, L"0x407")});
        return plan;
    };
    plug(kGlimra);
    writeImage(100);
    device->setPartitions({{0x8002, 1, 3}, {0x407, 0x102, 2}, {0, 0, 1}});
    EXPECT_THAT(filtered("102"), SizeIs(1));
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->wq().value(0x0E1A), u16(0x407));
    EXPECT_THAT(filtered("102"), IsEmpty());
    EXPECT_THAT(filtered("1.2"), IsEmpty());
    EXPECT_THAT(filtered("102.5"), SizeIs(1));
}

TEST_F(OTATest, JuniperResendsALostBlockOfAnImageAndUpgrades) {
    plug(kGlimra);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(30 * 102);
    answer("send 102@204", 1, [](const Packet&) { return Packets{}; });
    device->wq().setValue(0x0E1A, u16(0));
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
    EXPECT_EQ(device->steps().front(), "target 3");
    EXPECT_EQ(device->steps().back(), "restart 4");
    EXPECT_EQ(device->wq().value(0x0E1A), u16(0x409));
}

TEST_F(OTATest, JuniperSelectsTheRequestedOrTheSpokenLanguageAgainAfterAnImage) {
    plug(kGlimra, OverTheAir);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    device->wq().setValue(0x0E1A, u16(0x40C), device->headset());
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->wq().value(0x0E1A, device->headset()), u16(0x40C));
    settings = {DFUParam::make(DFUParam::kLanguageId, L"0x409")};
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->wq().value(0x0E1A, device->headset()), u16(0x409));
}

TEST_F(OTATest, JuniperAsksABusyHeadsetForItsLanguageAgain) {
    plug(kGlimra, OverTheAir);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    device->wq().setValue(0x0E1A, u16(0x40C), device->headset());
    const Fault refusal{.effect = Fault::Refuse, .id = 0x0E1A, .times = 1};
    device->wq().addFault(refusal);
    device->wq().addHook([=, this](const Packet& request) -> std::optional<Packets> {
        if (WqStorage::isStep(request) && WqStorage::describe(request).starts_with("restart")) {
            device->wq().setValue(0x0E1A, u16(0x409), device->headset()); // as the new image begins
            device->wq().addFault(refusal);
        }
        return {};
    });
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->wq().value(0x0E1A, device->headset()), u16(0x40C));
}

TEST_F(OTATest, JuniperResendsABlockThatIsRefusedLateAndHasNoAcknowledgedOneBehindIt) {
    plug(kGlimra);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(10 * 102 + 50);
    constexpr uint16_t kWriteWithoutAck = 9;
    device->wq().addFault(
        {.effect = Fault::Late, .id = kWriteWithoutAck, .delay = std::chrono::milliseconds(200)});
    askForResend("send 50@1020", 1020);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(device->image(), image);
}

TEST_F(OTATest, JuniperGivesAHeadsetTimeToLeaveAndTakesOneThatStaysOnlyInTheNewVersion) {
    const LogCapture log(LogLevelInfo);
    plug(kGlimra, OverTheAir);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    answer("restart", 2, [](const Packet& request) { return Packets{WqResponder::success(request)}; });
    EXPECT_EQ(end(), "Firmware update failed: Upgrade reboot failed");
    const Texts messages = log.messages();
    const auto waited = std::ranges::find(messages, "The headset was not seen to leave for its restart.");
    EXPECT_THAT(Texts(waited, messages.end()), Contains("Searching for BT connected Glimra device"));
    settings = {DFUParam::make(DFUParam::kVersion, L"214")};
    EXPECT_EQ(end(), kDone);
}

TEST_F(OTATest, HeatherTakesAHeadsetThatNeverLeavesOnlyInTheNewVersion) {
    plug(kUlo, OverTheAir);
    writeImage(100);
    answer("close", 1, [](const Packet& request) { return Packets{WqResponder::success(request)}; });
    EXPECT_EQ(end(), kTransferFailed);
    answer("close", 1, [](const Packet& request) { return Packets{WqResponder::success(request)}; });
    settings = {DFUParam::make(DFUParam::kVersion, L"214")};
    EXPECT_EQ(end(), kDone);
}

TEST_F(OTATest, AHeadsetMayAnswerLateAndShowAnotherProductAfterItsRestart) {
    plug(kGlimra, OverTheAir);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    device->wq().addHook([this](const Packet& request) -> std::optional<Packets> {
        if (WqStorage::isStep(request) && WqStorage::describe(request).starts_with("restart")) {
            device->wq().setValue(0x0A02, u16(0x0140), device->headset());
            device->wq().addFault(
                {.effect = Fault::Silent, .id = 0x0A02, .address = device->headset(), .times = 2});
        }
        constexpr uint16_t kPowerState = 0x0814;
        if (request.type != GetSetting || request.id() != kPowerState) return {};
        return Packets{WqResponder::success(request, join({request.arguments(), u16(300)}))}; // seconds
    });
    EXPECT_EQ(end(), kDone);
}

TEST_F(OTATest, JuniperClosesAFileWithAWrongChecksumAndFails) {
    plug(kGlimra);
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    answer("checksum", 1, [](const Packet& request) {
        return Packets{WqResponder::success(request, join({u32(7), u32(1)}))};
    });
    EXPECT_EQ(end(), kTransferFailed);
    EXPECT_EQ(device->steps().back(), "close with C0DE");
    EXPECT_FALSE(isAnyHandleFileLeft());
}

TEST_F(OTATest, JuniperGivesUpOnPartitionsThatItCannotUse) {
    plug(kGlimra);
    writeImage(100);
    answer("remove", 1000, [](const Packet& request) { return Packets{WqResponder::success(request)}; });
    EXPECT_THAT(end(), EndsWith("Remove partition failed."));
    EXPECT_THAT(device->steps(), ElementsAre("remove 409", "restart 2"));

    device->setPartitions({{0x8002, 1, 0}, {0, 0, 1}});
    EXPECT_THAT(end(), EndsWith("Problem with existing partitions."));

    std::vector<WqStorage::Partition> endless(64, {0x8002, 1, 0});
    endless.push_back({0, 0, 1});
    device->setPartitions(endless);
    EXPECT_THAT(end(), EndsWith("Could not find suitable partition for update."));
}

TEST_F(OTATest, AnotherHeadsetDoesNotPassForOneThatStaysAway) {
    component.fileType = DFU_FILE_HEADSET_OTA;
    writeImage(100);
    for (const auto& [pid, restart] : {std::pair(kUlo, 3), std::pair(kGlimra, 6)}) {
        plug(pid);
        UpdatableWqDevice other(onTheVirtualBus(pid), Model::corded());
        other.description().locationId = 7;
        other.description().serialNumber.clear();
        device->dropOutAt(static_cast<size_t>(restart), true);
        const std::jthread neighbour([&] {
            EXPECT_TRUE(eventually(
                [this] { return DFUHelper::DFUDevice::detail::GetUsbDevices(devices.manager).empty(); }));
            other.plug();
        });
        EXPECT_THAT(end(), StartsWith("Firmware update failed")) << pid;
        EXPECT_THAT(other.steps(), IsEmpty());
    }
}

/// The played headset keeps its version. One of Juniper does not tell it by cable.
TEST_P(EitherWayTest, AHeadsetThatComesBackWithItsOldVersionHasRefusedTheImage) {
    writeImage(100);
    plug(GetParam() == ByCable ? kUlo : kGlimra, GetParam());
    component.fileType = DFU_FILE_HEADSET_OTA;
    setTextField(component.version, L"300");
    EXPECT_THAT(end(), StartsWith("Firmware update failed"));
    setTextField(component.version, GetParam() == ByCable ? L"120" : L"214");
    EXPECT_EQ(end(), kDone);
    component.fileType = DFU_FILE_LANGUAGE_OTA;
    setTextField(component.version, L"3");
    EXPECT_EQ(end(), kDone) << "a language pack has a version of its own";
}

TEST_F(OTATest, JuniperRefusesALanguagePackWithoutALanguage) {
    plug(kGlimra);
    writeImage(100);
    component.languageId = 0;
    EXPECT_EQ(end(), "Firmware update failed: The language pack does not name its language.");
    EXPECT_THAT(device->steps(), IsEmpty());
}

// --- The handle file ---------------------------------------------------------------------------------------

TEST_F(OTATest, AStaleFileIsClosedInItsOwnHeadset) {
    const auto pathOfUlo = [] { return DFUHelper::DFUDevice::detail::GetUsbDevPath(kUlo); };
    plug(kUlo);
    writeImage(100);
    askForResend("write 100@0", 800);
    EXPECT_EQ(end(), kTransferFailed);

    UpdatableWqDevice other(onTheVirtualBus(kUlo), Model::corded());
    other.description().serialNumber = "OTHER";
    const auto replace = [&](UpdatableWqDevice& former, UpdatableWqDevice& next) {
        former.unplug();
        ASSERT_TRUE(eventually([&] { return pathOfUlo().empty(); }));
        next.plug();
        // At first the manager may still take it for the former one, which had the same port.
        const std::wstring serialNumber = wide(next.description().serialNumber);
        ASSERT_TRUE(eventually([&] {
            path = pathOfUlo();
            return !path.empty() && OwnedDeviceDecorator(path).getSerialNumber() == serialNumber;
        }));
    };
    replace(*device, other);
    EXPECT_EQ(end(), kDone);
    EXPECT_EQ(other.steps().front(), "open");
    replace(other, *device);
    EXPECT_EQ(end(), kDone);
    EXPECT_THAT(device->steps(), Contains("close 100").Times(3)) << "one more than in an ordinary run";
}

TEST_F(OTATest, TheHandleFileTakesOnlyNumbers) {
    uint32_t handle = 1;
    uint32_t crc = 1;
    EXPECT_EQ(HandleFile::RestoreHandle({}, handle, crc), DM_RESULT_FAIL);
    HandleFile::SaveHandle({}, 3, UINT32_MAX);
    EXPECT_EQ(HandleFile::RestoreHandle({}, handle, crc), DM_RESULT_SUCCESS);
    EXPECT_EQ(std::pair(handle, crc), std::pair(3U, UINT32_MAX));
    for (const char* const text : {R"({"crc": "1"})", R"({"fileHandle": -1})", "[1]"}) {
        std::ofstream(handleFile()) << text;
        EXPECT_EQ(HandleFile::RestoreHandle({}, handle, crc), DM_RESULT_FAIL) << text;
    }
    std::ofstream{handleFile()};
    EXPECT_EQ(HandleFile::RestoreHandle({}, handle, crc), DM_RESULT_SUCCESS);
    EXPECT_EQ(std::pair(handle, crc), std::pair(0U, 0U));
}

// --- The filters -------------------------------------------------------------------------------------------

/// A plan is written as words: F is a full image, S a short one, P a pack and U a component for USB, each
/// with its language. The headset runs version 214 on the stack 0x1234, speaks 0x407, and its first language
/// partition holds version 1 of 0x409.
struct Filtering {
    const char* name;
    uint16_t pid;
    const char* plan;
    uint32_t stack;
    const char* version;
    std::vector<std::pair<const wchar_t*, const wchar_t*>> settings;
    const char* remains;
    bool isReachable = true;
    Way way = OverTheAir;
};

void PrintTo(const Filtering& filtering, std::ostream* out) {
    *out << filtering.name;
}

std::vector<Filtering> filterings() {
    using namespace DFUParam;
    const char* const all = "F0 F409 F407 S0 S409 S407 P409 P407 P40C U0";
    const char* const packs = "F0 S0 P409 P407 P40C";
    // clang-format off
    return {
        {"HeatherOtherStack",     kUlo,    all,              1,      "300", {},                                            "F0 F407 U0"},
        {"HeatherSameStack",      kUlo,    all,              0x1234, "300", {},                                            "S0 S407 U0"},
        {"HeatherOnlyFullImages", kUlo,    "F0 F409 P407",   0x1234, "300", {},                                            "F0"},
        {"HeatherLanguageOnly",   kUlo,    all,              0x1234, "214", {{kLanguageId, L"0x40C"}},                     "P40C U0"},
        {"HeatherDefault",        kUlo,    all,              0x1234, "214", {{kLanguageId, L"32769"}},                     "P409 U0"},
        {"HeatherNoNumber",       kUlo,    all,              0x1234, "214", {{kLanguageId, L"French"}},                    "F409 U0"},
        {"HeatherRecovery",       kUlo,    all,              0x1234, "214", {{kRecovery, L"true"}},                        "F0 F409 U0"},
        {"HeatherUnreachable",    kUlo,    all,              0x1234, "214", {},                                            "F0 F409 U0", false},
        {"HeatherByCable",        kUlo,    all,              0x1234, "120", {{kLanguageId, L"0x40C"}},                     "P40C U0", true, ByCable},
        {"JuniperSameStack",      kGlimra, packs,            0x1234, "2",   {},                                            "S0 P407"},
        {"JuniperOnlyFullImages", kGlimra, "F0 P409 P407",   0x1234, "2",   {},                                            "F0 P407"},
        {"JuniperRecovery",       kGlimra, packs,            0x1234, "2",   {{kRecovery, L"true"}},                        "U0 P407"},
        {"JuniperLanguageOnly",   kGlimra, packs,            1,      "2",   {{kVersion, L"214"}, {kLanguageId, L"0x40C"}}, "P40C"},
        {"JuniperInstalledPack",  kGlimra, packs,            1,      "1",   {{kLanguageId, L"0x409"}},                     "F0"},
        {"JuniperTakesEnglish",   kGlimra, packs,            1,      "2",   {{kLanguageId, L"0x411"}},                     "F0 P409"},
        {"JuniperTakesTheFirst",  kGlimra, "P40A P40C F0",   1,      "2",   {},                                            "P40A"},
        {"JuniperUnreachable",    kGlimra, packs,            0x1234, "1",   {},                                            "F0 P409", false},
    };
    // clang-format on
}

class FilterTest : public OTATest, public WithParamInterface<Filtering> {};
INSTANTIATE_TEST_SUITE_P(Plans, FilterTest, ValuesIn(filterings()), PrintToStringParamName());

TEST_P(FilterTest, KeepsWhatTheHeadsetNeeds) {
    const Filtering& given = GetParam();
    plug(given.pid, given.way);
    device->wq().setValue(0x0E1A, u16(0x407), device->headset());
    if (!given.isReachable) device->wq().setPresent(device->headset(), false);

    std::vector<DFUFileDescriptor> plan;
    std::istringstream words(given.plan);
    for (std::string word; words >> word;)
        plan.push_back({.type = word[0] == 'P'   ? DFU_FILE_LANGUAGE_OTA
                                : word[0] == 'U' ? DFU_FILE_USB
                                                 : DFU_FILE_HEADSET_OTA,
                        .file = word,
                        .version = given.version,
                        .languageId = std::stoi(word.substr(1), nullptr, 16),
                        .full = word[0] != 'S',
                        .csrVersion = given.stack});
    std::vector<BTDeviceSettingParams> settings;
    for (const auto& [name, value] : given.settings)
        settings.push_back(DFUParam::make(name, value));
    makeHandler()->DFUFileDescriptorFilter(plan, settings);

    std::string remains;
    for (const DFUFileDescriptor& each : plan)
        remains += (remains.empty() ? "" : " ") +
                   (each.type == DFU_FILE_USB ? "U" + each.file.substr(1) : each.file);
    EXPECT_EQ(remains, given.remains);
}

} // namespace
