// labels: threads
#include "Base/TypeConverter.h"
#include "Firmware/Handlers/Dect/DectBaseDFU.h"
#include "Firmware/Handlers/Dect/VenloDFU.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/PatientWaits.h"
#include "Updates/UpdateCoordinator/FWVersionComparer.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/DectImages.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/LogCapture.h"
#include "tools/virtual-headset/WqWire.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

namespace {

using namespace Dect;
using DectImages::pattern;
using testing::ElementsAre;
using testing::StartsWith;
using Kind = DectDevice::Kind;

template <typename Handler>
std::unique_ptr<IFWUpdate, IDisposableDeleter> make(IDeviceManager* manager = nullptr, PID_T pid = 0) {
    return std::unique_ptr<IFWUpdate, IDisposableDeleter>(
        new Handler(manager ? DFUHelper::DFUDevice::GetDevPath(pid) : L"", L"", manager));
}

const Bytes kOldDate{0x20, 1, 1, 0, 0};
const Bytes kImageDate{0x24, 0x12, 0x31, 0x23, 0x59};

/// Appends what a device tells of itself.
Bytes withIdentity(Bytes mail, const Bytes& date, uint32_t id = DectDevice::kDeviceId) {
    DectDevice::append(mail, id, 4);
    DectDevice::append(mail, 0, 4);
    mail.push_back(AFM_MAIN);
    mail.insert(mail.end(), date.begin(), date.end());
    DectDevice::append(mail, DectDevice::kFlashStart, 4);
    DectDevice::append(mail, DectDevice::kFlashSize, 4);
    return mail;
}

class DectHandlersTest : public testing::Test {
protected:
    explicit DectHandlersTest(int clockFactor = 10) : updates(clockFactor) {}

    /// It replaces the device before, whose late removal would count for the new one.
    DectDevice& plug(PID_T productId, Kind kind = Kind::Base) {
        base.reset();
        awaitAbsence();
        pid = productId;
        updates.plug(base.emplace(onTheVirtualBus(pid), kind), pid);
        return *base;
    }

    void start(const std::string& file, const char* extension = ".fwu") {
        const char* const type = pid == 0xCA03 ? "usb" : "base";
        ASSERT_EQ(updates.request(pid, UpdateArchive::of(pid, {{type, file, "", extension}})),
                  kUpdateStarted);
    }

    void awaitAbsence() {
        EXPECT_TRUE(
            eventually([&] { return pid == 0 || DFUHelper::DFUDevice::detail::GetUsbDevPath(pid).empty(); }));
    }

    std::string endOfRun() { return updates.recorder.takeRun().back(); }

    /// Waits until the product has sent a mail that begins like this.
    bool awaitMail(const Bytes& head) {
        return eventually([&] {
            return std::ranges::any_of(base->reports(), [&](const Bytes& report) {
                return std::equal(head.begin(), head.end(), report.begin() + 3);
            });
        });
    }

    FirmwareUpdates updates;
    std::optional<DectDevice> base;
    PID_T pid = 0;
    const Bytes image = pattern(192);
    const std::string file = DectImages::firmware({{0x1000, image}});
};

TEST_F(DectHandlersTest, ABaseFetchesAndVerifiesItsImage) {
    plug(0xAC01);
    start(file);
    EXPECT_THAT(updates.recorder.takeRun(),
                ElementsAre(StartsWith("started AC01"), "44", "55", "66", "77", "88", "99", "100", "done"));
    EXPECT_EQ(base->image(), image);
    std::vector<std::string> reports;
    for (const Bytes& report : base->reports())
        reports.push_back(VirtualWq::toHex(report));
    ASSERT_EQ(reports.size(), 15U);
    EXPECT_THAT(reports[0], StartsWith("05 20 04 00 4F 01 07 00"));
    EXPECT_THAT(reports[1], StartsWith("05 20 03 80 4F 01 00"));
    EXPECT_THAT(reports[2], StartsWith("05 20 04 03 4F 00 01 00"));
    EXPECT_THAT(reports[4], StartsWith("05 20 4F 08 4F"));
    Bytes rest{0x05, 0x80};
    rest.insert(rest.end(), image.begin() + 46, image.begin() + 64);
    rest.resize(64);
    EXPECT_EQ(base->reports()[5], rest);
    EXPECT_THAT(reports[13], StartsWith("05 20 04 00 4F 00 07 00"));

    std::string appData;
    Corvex::PathUtils::getUserAppDataDirectory(appData);
    EXPECT_GT(std::filesystem::file_size(appData + "/Corvex/Logs/fwuapi.log"), 0U);
}

TEST_F(DectHandlersTest, TheRunGoesOnWhenTheBaseIsPluggedInAgain) {
    plug(0xAB01).dropOutAt(7);
    start(file);
    ASSERT_TRUE(eventually([&] { return base->reports().size() >= 7; }));
    base->plug();
    EXPECT_EQ(endOfRun(), "done");
    EXPECT_EQ(base->image(), image);
}

TEST_F(DectHandlersTest, AReportThatIsRefusedOnceIsSentAgain) {
    PlayOptions options = onTheVirtualBus(pid = 0xAC01);
    options.temper = std::make_shared<Temper>();
    updates.plug(base.emplace(options), pid);
    base->atReport(5, [&] { options.temper->refuseOnce(); });
    start(file);
    EXPECT_EQ(endOfRun(), "done");
    EXPECT_EQ(base->image(), image);
}

TEST_F(DectHandlersTest, AStreamImageArrivesWhole) {
    plug(0xAC01, Kind::StreamBase);
    const std::string stream = DectImages::stream(pattern(1000));
    start(stream, ".fws");
    EXPECT_EQ(endOfRun(), "done");
    EXPECT_EQ(base->image(), Bytes(stream.begin(), stream.end()));
}

TEST_F(DectHandlersTest, ARunEndsOnceWhileTheBaseSendsWithoutPause) {
    plug(0xAC01).fallSilent();
    start(file);
    ASSERT_TRUE(eventually([&] { return base->reports().size() >= 2; }));
    const std::jthread flood([&](const std::stop_token& stop) {
        for (int count = 0; !stop.stop_requested(); ++count) {
            // Restarts, each of which is answered, and among them "not ready".
            base->sendMail(count % 50 == 49 ? Bytes{0x0C, 0x4F, 0, 1, 12} : Bytes{0x01, 0x40, 0});
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    });
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
    EXPECT_THAT(updates.recorder.events(), testing::IsEmpty());
}

TEST_F(DectHandlersTest, TheStatusOfAnotherDeviceDoesNotCompleteTheRun) {
    plug(0xAC01).atReport(5, [&] {
        base->fallSilent();
        base->sendMail({0x0C, 0x4F, 0, 3, 18, 0, 30}); // busy, success, no capability
        base->sendMail({0x0C, 0x4F, 0, 1, 12});        // not ready
    });
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
}

TEST_F(DectHandlersTest, AnotherDeviceThatCannotBeUpdatedDoesNotEndTheRun) {
    Bytes announcement{0x02, 0x4F, 1, 1, 99}; // device 1, for which there is no image
    announcement.resize(26);
    announcement[12] = AFM_MAIN;
    const Bytes notReady{0x0C, 0x4F, 0, 2, 18, 12}; // busy, not ready
    for (const auto& [productId, kind, mail] :
         {std::tuple(0xAC01, Kind::Base, notReady), {0xCA03, Kind::VenloInPlace, announcement}}) {
        plug(static_cast<PID_T>(productId), kind).atReport(5, [&] { base->sendMail(mail); });
        start(file);
        EXPECT_EQ(endOfRun(), "done");
        EXPECT_EQ(base->image(), image);
    }
}

TEST_F(DectHandlersTest, TheRunGoesOnWhileAnotherDeviceFetchesItsImage) {
    const LogCapture log(LogLevelInfo);
    const auto mail = [](Bytes head, std::initializer_list<uint32_t> numbers) {
        for (const uint32_t number : numbers)
            DectDevice::append(head, number, 4);
        return head;
    };
    plug(0xAC01).atReport(5, [&] { base->sendMail(withIdentity({0x05, 0x4F, 1}, kOldDate)); });
    start(file);
    ASSERT_TRUE(eventually(
        [&] { return log.count("DeviceNr: 0 Status: DCS_UP_TO_DATE Mode: AFM_UNSPECIFIED") != 0; }));

    constexpr uint32_t kTransfer = 2;
    base->sendMail(mail({0x07, 0x4F, 1}, {kTransfer, DectDevice::kFlashStart, 8}));
    EXPECT_TRUE(awaitMail({0x08, 0x4F, 1}));
    base->sendMail(mail({0x0B, 0x4F}, {kTransfer}));
    EXPECT_EQ(endOfRun(), "done");
}

TEST_F(DectHandlersTest, AStatusBeforeTheImageHasArrivedDoesNotCompleteTheRun) {
    for (const auto& [productId, kind] : {std::pair(0xAC01, Kind::Base), {0xCA03, Kind::VenloInPlace}})
        for (const uint8_t status : {0, 30}) { // success, no capability
            plug(static_cast<PID_T>(productId), kind).atReport(1, [&] {
                base->sendMail({0x0C, 0x4F, 0, 1, status});
            });
            start(file);
            EXPECT_EQ(endOfRun(), "done");
            EXPECT_EQ(base->image(), image);
        }
}

TEST_F(DectHandlersTest, AnOutdatedDeviceThatDoesNotAnswerDoesNotCutTheUpdateOfAnother) {
    plug(0xAC01).atReport(5, [&] {
        base->sendMail(withIdentity({0x02, 0x4F, 1, 1}, kOldDate));
        base->sendMail({0x0C, 0x4F, 0, 2, 18, 12}); // busy, not ready
    });
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed")) << "one of the two is still outdated";
    EXPECT_EQ(base->image(), image);
}

/// The clock leaves the test time to announce a second headset.
class DectHeadsetsTest : public DectHandlersTest {
protected:
    DectHeadsetsTest() : DectHandlersTest(1) {}
};

TEST_F(DectHeadsetsTest, TheRunGoesOnWithAHeadsetThatIsAnnouncedAfterACurrentOne) {
    constexpr uint32_t kHeadset = 77;
    const LogCapture log(LogLevelInfo);
    plug(0xAC01);
    start(DectImages::firmware({{0x1000, image}}, kHeadset));
    ASSERT_TRUE(awaitMail({0x03, 0x4F, 0, AFM_UNSPECIFIED}));
    base->sendMail(withIdentity({0x02, 0x4F, 1, 1}, kImageDate, kHeadset));
    ASSERT_TRUE(
        eventually([&] { return log.count("DeviceNr: 1 Status: DCS_UP_TO_DATE Mode: AFM_MAIN") != 0; }));
    base->sendMail(withIdentity({0x02, 0x4F, 1, 2}, kOldDate, kHeadset));
    ASSERT_TRUE(awaitMail({0x03, 0x4F, 2, AFM_MAIN}));
    base->sendMail(withIdentity({0x05, 0x4F, 2}, kOldDate, kHeadset));
    ASSERT_TRUE(awaitMail({0x06, 0x4F, 2}));
    base->sendMail({0x0B, 0x4F, 1, 0, 0, 0});
    EXPECT_EQ(endOfRun(), "done");
}

TEST_F(DectHandlersTest, AHeadsetMayAnnounceItselfLongAfterItsBaseHasRefusedTheImage) {
    constexpr uint32_t kHeadset = 77;
    plug(0xAC01);
    start(DectImages::firmware({{0x1000, image}}, kHeadset));
    ASSERT_TRUE(awaitMail({0x03, 0x4F, 0, AFM_UNSPECIFIED}));
    Platform::sleepFor(std::chrono::seconds(15));
    base->sendMail(withIdentity({0x02, 0x4F, 1, 1}, kImageDate, kHeadset));
    EXPECT_EQ(endOfRun(), "done");
}

TEST_F(DectHandlersTest, AnImageForAnotherDeviceEndsTheRunWithoutAFurtherAttempt) {
    for (const auto& [productId, kind, type] :
         {std::tuple(0xAC01, Kind::Base, "base"), {0xCA03, Kind::VenloInPlace, "usb"}}) {
        plug(static_cast<PID_T>(productId), kind);
        const UpdateArchive::Component foreign{type, DectImages::firmware({{0x1000, image}}, 77), "", ".fwu"};
        ASSERT_EQ(updates.request(pid, UpdateArchive::of(pid, {foreign}).write(), {.maxAttempts = 3}),
                  kUpdateStarted);
        EXPECT_EQ(endOfRun(), "failed " + std::to_string(DFU_PHASE_FATAL));
    }
}

TEST_F(DectHandlersTest, OnlyAHeadsetCanRefuseAnImageForHeadsets) {
    for (const auto& [isSwitchedOn, phase] : {std::pair(false, DFU_PHASE_ABSENT), {true, DFU_PHASE_FATAL}}) {
        plug(0xAC25);
        const UpdateArchive::Component foreign{"hs", DectImages::firmware({{0x1000, image}}, 77), "", ".fwu"};
        ASSERT_EQ(updates.request(0xACFE, UpdateArchive::of(0xACFE, {foreign}).write(), {.maxAttempts = 3}),
                  kUpdateStarted);
        ASSERT_TRUE(awaitMail({0x03, 0x4F, 0, AFM_UNSPECIFIED}));
        if (isSwitchedOn) base->sendMail(withIdentity({0x02, 0x4F, 1, 1}, kOldDate, 78));
        EXPECT_EQ(endOfRun(), "failed " + std::to_string(phase));
    }
}

TEST_F(DectHandlersTest, AVerificationDoesNotCountForWhatIsWrittenAfterIt) {
    plug(0xCA03, Kind::VenloInPlace).atReport(13, [&] { // the last checksum
        base->fallSilent();
        Bytes request{0x07, 0x4F, 0};
        for (const uint32_t number :
             {1U, DectDevice::kFlashStart, 64U}) // the transfer, the address, the size
            DectDevice::append(request, number, 4);
        base->sendMail(request);
    });
    start(file);
    ASSERT_TRUE(eventually([&] { return base->reports().size() >= 15; }));
    base->restartAs(DectDevice::Mode::Firmware);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
}

TEST_F(DectHandlersTest, AVenloIsDoneWhenItReturnsWithItsImage) {
    for (const auto& [productId, kind] : {std::pair(0xCA01, Kind::Venlo), {0xCA03, Kind::VenloInPlace}}) {
        plug(static_cast<PID_T>(productId), kind);
        start(file);
        EXPECT_EQ(endOfRun(), "done");
        EXPECT_EQ(base->image(), image);
    }
}

TEST_F(DectHandlersTest, AVenloThatReturnsWithoutItsImageHasFailed) {
    plug(0xCA01, Kind::Venlo).atReport(10, [&] {
        base->fallSilent();
        base->restartAs(DectDevice::Mode::Firmware);
    });
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
    EXPECT_EQ(base->mode(), DectDevice::Mode::Firmware);
}

TEST_F(DectHandlersTest, AVenloThatReturnsWithItsOldDateHasFailed) {
    for (const auto& [productId, kind, lastChecksum] :
         {std::tuple(0xCA01, Kind::Venlo, 16U), {0xCA03, Kind::VenloInPlace, 13U}})
        for (const bool saysComplete : {false, true}) {
            plug(static_cast<PID_T>(productId), kind).breakFlash();
            if (saysComplete) base->atReport(lastChecksum, [&] { base->sendMail({0x0B, 0x4F, 1, 0, 0, 0}); });
            start(file);
            EXPECT_THAT(endOfRun(), StartsWith("failed"));
            EXPECT_EQ(base->mode(), DectDevice::Mode::Firmware);
        }
}

TEST_F(DectHandlersTest, AVenloIsWrittenAndAwaitedAtItsOwnPort) {
    const auto run = [&] {
        const std::wstring path = DFUHelper::DFUDevice::GetDevPath(pid);
        return runHandler(new VenloDFU(path, firmwareFile(file), updates.devices.manager)).back();
    };
    DectDevice neighbour(onTheVirtualBus(0xCA01), Kind::Venlo);
    neighbour.setLocation(0x01500000);
    neighbour.restartAs(DectDevice::Mode::Loader);
    plug(0xCA01, Kind::Venlo).atReport(3, [&] { neighbour.plug(); }); // the grant
    EXPECT_EQ(run(), "Firmware update completed.");
    EXPECT_THAT(neighbour.reports(), testing::IsEmpty());
    base.reset();
    ASSERT_TRUE(eventually(
        [&] { return DFUHelper::DFUDevice::GetDevPath(pid) == DFUHelper::DFUDevice::GetNonopDevPath(pid); }));

    // The neighbour gets the image. Then it is there when another one returns without it.
    EXPECT_EQ(run(), "Firmware update completed.");
    neighbour.unplug();
    awaitAbsence();
    base.emplace(onTheVirtualBus(0xCA01), Kind::Venlo).breakFlash();
    base->restartAs(DectDevice::Mode::Loader);
    updates.plug(*base, pid);
    base->atReport(5, [&] { neighbour.plug(); });
    EXPECT_THAT(run(), StartsWith("Firmware update failed"));
}

TEST_F(DectHandlersTest, AVenloRefusesTheImageOfAnotherDevice) {
    plug(0xCA01, Kind::Venlo);
    start(DectImages::firmware({{0x1000, image}}, 77));
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
    EXPECT_EQ(base->mode(), DectDevice::Mode::Firmware);
}

/// The clock bridges the 40 minutes that a run may last.
class DectLimitTest : public DectHandlersTest {
protected:
    DectLimitTest() : DectHandlersTest(600) {}

    const Platform::PatientWaits patience;
};

TEST_F(DectLimitTest, ABaseThatNeverSaysThatItHasItsImageHasFailed) {
    constexpr size_t kLastChecksum = 13;
    plug(0xAC01).breakFlash();
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
    EXPECT_GT(base->reports().size(), 2 * kLastChecksum) << "it began again";

    plug(0xAC01).atReport(kLastChecksum, [&] { base->fallSilent(); });
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
}

TEST_F(DectLimitTest, ABaseThatReturnsWithItsOldDateAndFallsSilentHasFailed) {
    plug(0xAC01).atReport(13, [&] { // the last checksum
        base->fallSilent();
        for (const Bytes& mail : {Bytes{0x0B, 0x4F, 1, 0, 0, 0}, // it has the whole image
                                  {0x01, 0x40, 0},               // it has restarted
                                  {0x01, 0x4F, 0},
                                  withIdentity({0x02, 0x4F, 1, 0}, kOldDate)})
            base->sendMail(mail);
    });
    start(file);
    EXPECT_THAT(endOfRun(), StartsWith("failed"));
}

TEST_F(DectHandlersTest, TheFiltersKeepWhatSuitsTheHeadsetAndTheLanguage) {
    plug(0xAC22);
    const auto filter = [&](IFWUpdate& handler, PID_T planned, const wchar_t* language) {
        std::vector<DFUFileDescriptor> plan;
        const auto add = [&](const char* name, DFUFileType type, int32_t headset, int32_t languageId) {
            DFUFileDescriptor& component = plan.emplace_back();
            std::tie(component.file, component.type, component.pid, component.headsetId,
                     component.languageId) = std::tie(name, type, planned, headset, languageId);
        };
        add("base", DFU_FILE_BASE, 9, 0);
        add("hs", DFU_FILE_HEADSET, 0, 0);
        add("tuning9", DFU_FILE_TUNING, 9, 0);
        add("english", DFU_FILE_LANGUAGE, 0, 1033);
        add("german", DFU_FILE_LANGUAGE, 0, 1031);
        add("english9", DFU_FILE_LANGUAGE, 9, 1033);
        handler.DFUFileDescriptorFilter(plan, {DFUParam::make(DFUParam::kLanguageId, language)});
        std::string names;
        for (const DFUFileDescriptor& component : plan)
            names += component.file + " ";
        return names;
    };
    const auto marivo = make<MarivoBaseDFU>(updates.devices.manager, pid);
    EXPECT_EQ(filter(*marivo, pid, L"none"), "base hs english ");
    EXPECT_EQ(filter(*marivo, pid, L"0x407"), "base hs german ");
    EXPECT_EQ(filter(*marivo, 0xACFE, L"0x407"), "base hs ");
    EXPECT_EQ(filter(*make<OrrinBaseDFU>(), pid, L""), "base hs english german english9 ");
}

TEST_F(DectHandlersTest, AKipIsComparedThroughItsBase) {
    plug(0xAC25);
    FWUResponsePayload offer;
    offer.productId = "ACFE";
    offer.components = {{.version = "1", .type = "hs"}};
    EXPECT_EQ(FWVersionComparer::CheckVersion(offer).result, IFWCompareStrategy::CR_NEWER);
}

TEST_F(DectHandlersTest, AKipIsUpdatedThroughItsBase) {
    plug(0xAC25);
    const UpdateArchive::Component headset{"hs", file, "", ".fwu"};
    EXPECT_NE(updates.request(0xACFF, UpdateArchive::of(0xACFF, {headset})), kUpdateStarted)
        << "another base's";
    ASSERT_EQ(updates.request(0xACFE, UpdateArchive::of(0xACFE, {headset})), kUpdateStarted);
    EXPECT_EQ(endOfRun(), "done");
    EXPECT_EQ(base->image(), image);
}

TEST(DectSkuTest, TheNameMustHoldTheProductAndItsTag) {
    const auto orrin = make<OrrinBaseDFU>(), marivo = make<MarivoBaseDFU>(), venlo = make<VenloDFU>();
    // clang-format off
    const std::tuple<IFWUpdate*, int, const wchar_t*, bool> cases[] = {
        {orrin.get(),  0xAB01, L"ab01_UC_1", true},
        {orrin.get(),  0xAB01, L"ab01_OC_1", false},
        {orrin.get(),  0xAB12, L"ab01_OC_1", false},
        {orrin.get(),  0xAB05, L"ab05_UC_1", false},
        {marivo.get(), 0,      L"anything",  true},
        {marivo.get(), 0xAC11, L"AC11_OC_1", true},
        {marivo.get(), 0xAC01, L"AC01_uc_1", false},
        {venlo.get(),  0xCA03, L"CA03",      true},
        {venlo.get(),  0xCA00, L"CA00_UC_1", false},
    };
    // clang-format on
    for (const auto& [handler, pid, name, isValid] : cases) {
        handler->setEnableSKUValidation(false);
        EXPECT_TRUE(handler->ValidateSKU(pid, name));
        handler->setEnableSKUValidation(true);
        EXPECT_EQ(handler->ValidateSKU(pid, name), isValid) << name;
    }
}

} // namespace
