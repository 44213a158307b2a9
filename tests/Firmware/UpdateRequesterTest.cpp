// labels: threads
#include "Api/Devices/FWUConfigArchive.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Firmware/BaseDFU.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/UpdatableWqDevice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using Result = IUpdateRequester::ReqResult;

constexpr PID_T kPid = 0xAD03;
/// An update can turn the first product into the second one.
constexpr PID_T kFormerUlo = 0x016D, kUlo = 0x015C;
constexpr PID_T kKeltra = 0x0127;
constexpr const char* kReplug = R"("shouldReplug": true)";

int recordedComponent() {
    FWUConfig config;
    const bool isRead = Corvex::Serializer<FWUConfig>(recoveryFile("AD03.xml").wstring()).Deserialize(config);
    return isRead ? config.nextComponent : -1;
}

/// What the handlers of one test share.
struct Stage {
    Corvex::ManualResetEvent gate{true};
    std::atomic<int> alive = 0;
    /// For each start, the first letter of the script and the component that the record named.
    std::string starts;
    std::wstring serialNumber;       ///< of the device, as the manager has told it
    std::vector<std::wstring> paths; ///< that the handlers were started with
};

/// Its file is its script. After a letter that names it: 's' started, 'p' 50 %, 'c' completed, 'e' error, 'f'
/// an error that allows no retry, '1' an error in the first attempt only, 'w' waits for the gate, 't' throws.
/// The filter drops every component whose letter is '-'.
class ScriptedHandler final : public BaseDFU {
public:
    ScriptedHandler(Stage& stage, const wchar_t* path, const wchar_t* file)
        : m_stage(stage), m_path(path), m_script(Corvex::ArchiveUtils::getFileContents(utf8(file))) {
        ++m_stage.alive;
    }
    ~ScriptedHandler() override { --m_stage.alive; }

    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>&) override {
        std::erase_if(plan, [](const DFUFileDescriptor& component) {
            return Corvex::ArchiveUtils::getFileContents(component.file).starts_with('-');
        });
    }

    void setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int) override {
        const wchar_t* const told = DFUParam::find({settings, count}, DFUParam::kSerialNumber);
        m_stage.serialNumber = told ? told : L"";
    }

private:
    void DoUpdateThread() override {
        const bool isFirstAttempt = m_stage.starts.find(m_script[0]) == std::string::npos;
        m_stage.paths.push_back(m_path);
        m_stage.starts += m_script[0] + std::to_string(recordedComponent()) + " ";
        for (const char step : m_script.substr(1)) {
            if (step == 's') OnProgress({FWU_STATUS_STARTED, DFU_PHASE_NONE, 0, kPid});
            if (step == 'p') OnProgress(makeFWUEventArgs(50, L"", DFU_PHASE_WRITING));
            if (step == 'c') OnProgress({FWU_STATUS_COMPLETED});
            if (step == 'e' || (step == '1' && isFirstAttempt)) OnProgress({FWU_STATUS_ERROR});
            if (step == 'f') OnProgress({FWU_STATUS_ERROR, DFU_PHASE_FATAL});
            if (step == 'w') m_stage.gate.WaitOne();
            if (step == 't') throw std::runtime_error("the device has left");
        }
    }
    void onDeviceAdded(IDevice*, const wchar_t*) override {}
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

    Stage& m_stage;
    const std::wstring m_path;
    const std::string m_script;
};

class UpdateRequesterTest : public testing::Test {
protected:
    explicit UpdateRequesterTest(int clockFactor = 50) : updates(clockFactor) {
        auto factory = std::make_unique<DFUHandlerFactory>("", updates.devices.manager);
        factory->RegisterStaticHandler(
            {kPid, VirtualWqDevice::kProductId, kFormerUlo, kUlo, kKeltra},
            {DFU_FILE_USB, DFU_FILE_LANGUAGE, DFU_FILE_HEADSET_OTA},
            [this](const wchar_t* path, const wchar_t* file, const AdditionalFWParams*) {
                return new ScriptedHandler(stage, path, file);
            });
        updates.requester.SetFactory(std::move(factory));
        updates.plug(device, kPid);
    }

    Result request(const std::vector<UpdateArchive::Component>& components,
                   const FirmwareUpdates::Request& how = {}) {
        return updates.request(kPid, UpdateArchive::of(kPid, components).write(), how);
    }

    Stage stage;
    FirmwareUpdates updates;
    UpdateRecorder& recorder = updates.recorder;
    TavikDevice device{onTheVirtualBus(kPid)};
};

TEST_F(UpdateRequesterTest, EveryRunHasOneEnd) {
    const std::vector german{DFUParam::make(DFUParam::kLanguageName, L"0x407")};
    // clang-format off
    const struct {
        const char* name;
        std::vector<UpdateArchive::Component> components;
        FirmwareUpdates::Request how;
        std::vector<std::string> events;
        std::string starts;
        int recordAfterwards;
    } cases[] = {
        {"nothing left to write", {{"usb", "Ac"}}, {.nextComponent = 1}, {"done"}, "", -1},
        {"three components", {{"usb", "Aspc"}, {"lang", "Bspc"}, {"usb", "Cc"}}, {},
         {"started AD03 0", "16", "33", "started AD03 6", "50", "66", "100", "done"}, "A0 B1 C2 ", -1},
        {"a re-plug after each", {{"usb", "Ac", kReplug}, {"usb", "Bc", kReplug}}, {},
         {"50 replug", "asked", "100 replug", "asked", "done"}, "A0 B1 ", -1},
        {"what the device has is left out", {{"usb", "Ac", R"("version": "100.0")"}, {"usb", "Bc"}}, {},
         {"100", "done"}, "B1 ", -1},
        {"and does not shift the first component", {{"usb", "Ac", R"("version": "100.0")"}, {"usb", "Bc"}},
         {.nextComponent = 1}, {"100", "done"}, "B1 ", -1},
        {"one language", {{"lang", "Ac", R"("language": "0x409")"}, {"lang", "Bc", R"("language": "0x407")"}},
         {.settings = german}, {"100", "done"}, "B1 ", -1},
        {"a retry begins at the first of a type", {{"usb", "Ac"}, {"lang", "Bc"}, {"lang", "C1c"}}, {.maxAttempts = 2},
         {"33", "66", "33", "asked", "66", "100", "done"}, "A0 B1 C2 B1 C2 ", -1},
        {"but not before the run's first", {{"lang", "Ac"}, {"lang", "Bc"}, {"lang", "Ce"}},
         {.nextComponent = 1, .maxAttempts = 2}, {"66", "33", "asked", "66", "failed 0"}, "B1 C2 B1 C2 ", 2},
        {"an old record is not inherited", {{"usb", "At"}}, {}, {"failed 0"}, "A0 ", 0},
        {"two errors are one failure", {{"usb", "Aee"}}, {.maxAttempts = 2}, {"0", "asked", "failed 0"}, "A0 A0 ", 0},
        {"no result", {{"usb", "Ap"}}, {}, {"50", "failed 0"}, "A0 ", 0},
        {"a fatal error", {{"usb", "Af"}}, {.maxAttempts = 4}, {"failed 6"}, "A0 ", 0},
        {"no handler for the second", {{"usb", "Ac"}, {"bt", "Bc"}}, {.maxAttempts = 4},
         {"50", "failed 0"}, "A0 ", 1},
        {"nor after a re-plug", {{"usb", "Ac", kReplug}, {"bt", "Bc"}}, {.maxAttempts = 4},
         {"50 replug", "asked", "failed 0"}, "A0 ", 1},
        {"nothing to write keeps a record", {{"usb", "Ac"}}, {.nextComponent = 1}, {"done"}, "", 1},
    };
    // clang-format on
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        stage.starts.clear();
        ASSERT_EQ(request(each.components, each.how), kUpdateStarted);
        EXPECT_EQ(recorder.takeRun(), each.events);
        EXPECT_EQ(stage.starts, each.starts);
        EXPECT_EQ(recordedComponent(), each.recordAfterwards);
        EXPECT_EQ(stage.alive, 0);
        EXPECT_FALSE(updates.requester.IsAnyDFUongoing());
    }
    EXPECT_EQ(stage.serialNumber, L"UPD0001");
}

TEST_F(UpdateRequesterTest, RefusesWhatCannotStartAndLeavesNothingBehind) {
    using R = IUpdateRequester;
    const auto with = [](const char* keys) { return UpdateArchive::of(kPid, {{"usb", "Ac", keys}}); };
    const auto rules = [](const char* json) { return UpdateArchive{{{"rules.json", json}}}; };
    // clang-format off
    const std::pair<UpdateArchive, Result> cases[] = {
        {{{{"other.json", "{}"}}},                       {R::NoRulesFile,  DFU_START_FAILED}},
        {rules("nonsense"),                              {R::BadRulesFile, DFU_START_FAILED}},
        {rules("[1]"),                                   {R::BadRulesFile, DFU_START_FAILED}},
        {rules(R"({"components": [7]})"),                {R::BadRulesFile, DFU_START_FAILED}},
        {with(R"("type": "USB")"),                       {R::BadRulesFile, DFU_START_FAILED}},
        {with(R"("transport": "wqftp")"),                {R::BadRulesFile, DFU_START_FAILED}},
        {with(R"("filename": "../evil")"),               {R::BadRulesFile, DFU_START_FAILED}},
        {with(R"("version": 7)"),                        {R::NotStarted,   DFU_START_FAILED}},
        {with(R"("pid": "AA01")"),                       {R::NotStarted,   DFU_START_FAILED}},
        {with(R"("language": "0x407")"),                 {R::NotStarted,   DFU_START_INTERNAL_ERROR}},
        {with(R"("type": "bt")"),                        {R::NotStarted,   DFU_START_NOT_SUPPORTED}},
        {with(R"("version": "100")"),                    {R::Accepted,     DFU_START_UP_TO_DATE}},
        {UpdateArchive::of(kPid, {{"usb", "-"}}),        {R::NotStarted,   DFU_START_NOT_SUPPORTED}},
        {UpdateArchive::of(kPid, {{"usb", "Ac"}, {"usb", "Bc", R"("pid": "AD04")"}}),
                                                         {R::NotStarted,   DFU_START_NO_SUCH_DEVICE}},
    };
    // clang-format on
    for (const auto& [archive, result] : cases)
        EXPECT_EQ(updates.request(kPid, archive), result) << archive.files.rbegin()->second;
    EXPECT_EQ(updates.request(0xAD04, with("")).status, DFU_START_NO_SUCH_DEVICE);
    const auto ask = [&](const char* archive, IDFUObserver* observer) {
        return updates.requester.RequestDFU(kPid, archive, observer, 0, nullptr, 0, nullptr, nullptr, 0, 1,
                                            nullptr);
    };
    EXPECT_EQ(ask(nullptr, &recorder).result, R::NoArchive);
    EXPECT_EQ(ask("x", nullptr).result, R::NoObserver);

    EXPECT_THAT(recorder.events(), IsEmpty());
    EXPECT_FALSE(updates.requester.IsAnyDFUongoing());
    EXPECT_FALSE(exists(recoveryFile("AD03.xml")));
    EXPECT_TRUE(fs::is_empty(Corvex::getAppTemporaryFolderUrl()));
}

TEST_F(UpdateRequesterTest, AnArchiveIsNotDamagedForLackOfRoom) {
    const Result noRoom{IUpdateRequester::NoRoom, DFU_START_FAILED};
    const std::string archive = UpdateArchive::of(kPid, {{"usb", "Ac"}}).write();
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{0, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    const Result withoutSpace = updates.request(kPid, archive, {});
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(withoutSpace, noRoom);

    const fs::path temporary = Corvex::getAppTemporaryFolderUrl();
    fs::remove(temporary);
    std::ofstream(temporary) << "no folder";
    EXPECT_EQ(updates.request(kPid, archive, {}), noRoom);
}

TEST_F(UpdateRequesterTest, OfTwoRequestsAtOnceOneRuns) {
    stage.gate.Reset();
    const std::string archive = UpdateArchive::of(kPid, {{"usb", "Awc"}}).write();
    const auto ask = [&] { return updates.request(kPid, archive, {}).result; };
    auto other = std::async(std::launch::async, ask);
    EXPECT_THAT(
        (std::vector{ask(), other.get()}),
        testing::UnorderedElementsAre(IUpdateRequester::Accepted, IUpdateRequester::UpdateInProgress));
    EXPECT_TRUE(updates.requester.IsDFUongoing(archive.c_str()));
    EXPECT_FALSE(updates.requester.IsDFUongoing("other.zip"));
    stage.gate.Set();
    EXPECT_THAT(recorder.takeRun(), ElementsAre("100", "done"));
}

TEST_F(UpdateRequesterTest, OnlyTheFirstAnswerToAnOpenQuestionCounts) {
    recorder.answer = nullptr;
    ASSERT_EQ(request({{"usb", "Ac", kReplug}, {"usb", "Bc"}}), kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return recorder.receiver != nullptr; }));
    IDFU_UI_EventReceiver& receiver = *recorder.receiver;
    receiver.Cancelled();
    receiver.PluggedIn();
    EXPECT_THAT(recorder.takeRun(), ElementsAre("50 replug", "asked", "failed 0"));

    stage.gate.Reset();
    recorder.answer = &IDFU_UI_EventReceiver::Cancelled;
    ASSERT_EQ(request({{"usb", "Cwc", kReplug}}), kUpdateStarted);
    receiver.Cancelled();
    stage.gate.Set();
    EXPECT_THAT(recorder.takeRun(), ElementsAre("100 replug", "asked", "done"));
    EXPECT_EQ(stage.starts, "A0 C0 ");
}

TEST_F(UpdateRequesterTest, AnObserverMayRequestTheNextUpdateAndThrow) {
    struct Impatient final : IDFUObserver {
        void DFUstarted(const PID_T&, const DFUFileType&) override {}
        void DFUprogress(const ProgressArg&) override {}
        void DFUfailed(const DFUPhase&) override {}
        void DFUdone() override { next(); }
        std::function<void()> next;
    } first;
    first.next = [this] {
        EXPECT_EQ(request({{"usb", "Bc"}}, {.options = IUpdateRequester::kWithoutUIObserver}),
                  kUpdateStarted);
        throw std::runtime_error("impatient");
    };
    UpdateRecorder page;
    updates.requester.RegisterUIObserverDFU(&page);
    const std::string archive = UpdateArchive::of(kPid, {{"usb", "Asc"}}).write();
    ASSERT_EQ(updates.requester.RequestDFU(kPid, archive.c_str(), &first, 0, nullptr, 0, nullptr, nullptr, 0,
                                           1, nullptr),
              kUpdateStarted);
    EXPECT_THAT(recorder.takeRun(), ElementsAre("100", "done"));
    EXPECT_THAT(page.takeRun(), ElementsAre("started AD03 0", "100", "done"));
}

TEST_F(UpdateRequesterTest, TheShutdownWaitsForTheRunningComponentAndStartsNoOther) {
    stage.gate.Reset();
    ASSERT_EQ(request({{"usb", "Awc"}, {"usb", "Bc"}}), kUpdateStarted);
    auto ending = std::async(std::launch::async, deleteUpdateRequester);
    EXPECT_EQ(ending.wait_for(std::chrono::milliseconds(500)), std::future_status::timeout);
    stage.gate.Set();
    ending.get();
    EXPECT_EQ(recorder.events().back(), "failed 0");
    EXPECT_EQ(stage.starts, "A0 ");
    EXPECT_EQ(recordedComponent(), 1);
}

TEST_F(UpdateRequesterTest, TheShutdownEndsARunThatWaitsForTheUser) {
    recorder.answer = nullptr;
    ASSERT_EQ(request({{"usb", "Ae"}}, {.maxAttempts = 0}), kUpdateStarted);
    ASSERT_TRUE(eventually([&] { return recorder.receiver != nullptr; }));
    deleteUpdateRequester();
    EXPECT_THAT(recorder.events(), ElementsAre("0", "asked", "failed 0"));
}

/// The second generation answers within time limits, which a very fast clock would cut too short.
struct SecondGenerationUpdateTest : UpdateRequesterTest {
    static constexpr PID_T kUnit = VirtualWqDevice::kProductId;
    static constexpr uint16_t kSecureConnection = 0x0421;

    SecondGenerationUpdateTest() : UpdateRequesterTest(4) { updates.plug(unit.device(), kUnit); }

    bool isOn() { return unit.wq().value(kSecureConnection).at(0) == 1; }

    /// Requests an update that waits for the gate.
    Result begin(const char* script, size_t maxAttempts) {
        stage.gate.Reset();
        return updates.request(kUnit, UpdateArchive::of(kUnit, {{"usb", script}}).write(),
                               {.maxAttempts = maxAttempts});
    }

    VirtualWqDevice unit{VirtualWq::Model::bare(
        {.settings = {{.id = kSecureConnection, .value = {1}, .command = kSecureConnection}},
         .commands = {}})};
};

TEST_F(SecondGenerationUpdateTest, TheSecureConnectionIsOffDuringARunAndOnAgainAfterEveryKindOfEnd) {
    recorder.answer = &IDFU_UI_EventReceiver::Cancelled;
    for (const char* const script : {"Awc", "Awf", "Awe"}) { // done, failed and cancelled
        ASSERT_EQ(begin(script, 2), kUpdateStarted);
        EXPECT_FALSE(isOn()) << script;
        stage.gate.Set();
        recorder.takeRun();
        EXPECT_TRUE(isOn()) << script;
    }
    EXPECT_EQ(updates.request(kUnit, UpdateArchive::of(kUnit, {{"bt", "Ac"}})).status,
              DFU_START_NOT_SUPPORTED);
    EXPECT_TRUE(isOn());
}

TEST_F(SecondGenerationUpdateTest, TheSecureConnectionOfADeviceThatHadLeftIsOnAgainAfterTheNextRun) {
    ASSERT_EQ(begin("Awe", 1), kUpdateStarted);
    unit.unplug();
    stage.gate.Set();
    EXPECT_EQ(recorder.takeRun().back(), "failed 0");
    EXPECT_FALSE(isOn());

    updates.plug(unit.device(), kUnit);
    ASSERT_EQ(begin("Bwc", 1), kUpdateStarted);
    stage.gate.Set();
    EXPECT_EQ(recorder.takeRun().back(), "done");
    EXPECT_TRUE(isOn());
}

TEST_F(SecondGenerationUpdateTest, AnotherDeviceKeepsItsOwnSecureConnection) {
    ASSERT_EQ(begin("Awe", 1), kUpdateStarted);
    unit.unplug();
    VirtualWqDevice another{VirtualWq::Model::bare(
        {.settings = {{.id = kSecureConnection, .value = {0}, .command = kSecureConnection}}})};
    another.device().description().serialNumber = "ANOTHER";
    updates.plug(another.device(), kUnit);
    stage.gate.Set();
    EXPECT_EQ(recorder.takeRun().back(), "failed 0");
    EXPECT_EQ(another.wq().value(kSecureConnection).at(0), 0);
}

TEST_F(SecondGenerationUpdateTest, ARecoveryLeavesTheDeviceAtThePortOfTheCutAlone) {
    unit.unplug();
    unit.device().description().productId = kKeltra;
    unit.device().description().serialNumber = "";
    updates.plug(unit.device(), kKeltra);
    ASSERT_EQ(updates.request(kKeltra, UpdateArchive::of(kKeltra, {{"usb", "Awe"}})), kUpdateStarted);
    EXPECT_EQ(recorder.takeRun().back(), "failed 0");
    EXPECT_TRUE(isOn());

    VirtualWqDevice broken(VirtualWq::Model::bare(), ProductId::kHidCsrBootloader);
    broken.plug();
    ASSERT_TRUE(eventually([] { return !DFUHelper::DFUDevice::GetNonopDevPath(kKeltra).empty(); }));
    stage.gate.Reset();
    const FirmwareUpdates::Request recovery{.settings = {DFUParam::make(DFUParam::kRecovery, L"true")}};
    ASSERT_EQ(updates.request(kKeltra, recoveryFile("127.zip"), recovery), kUpdateStarted);
    EXPECT_TRUE(isOn());
    stage.gate.Set();
    recorder.takeRun();
}

TEST_F(SecondGenerationUpdateTest, ADeviceThatLeavesWhileItIsAskedForItsVersionIsNotReplacedByAnother) {
    VirtualWqDevice another;
    another.device().description().serialNumber = "ANOTHER";
    another.plug();
    ASSERT_TRUE(eventually([] { return DFUHelper::DFUDevice::isAttachedTwice(kUnit); }));
    ASSERT_EQ(DFUHelper::DFUDevice::GetDevPath(kUnit), unit.path());
    unit.forget();
    auto requested = std::async(std::launch::async, [this] { return begin("Ac", 1); });
    EXPECT_TRUE(unit.waitForPacket("10"));
    unit.unplug();
    EXPECT_EQ(requested.get().status, DFU_START_NO_SUCH_DEVICE);
}

/// The handlers of file transfers compare the versions themselves, and then leave nothing of the plan.
TEST_F(SecondGenerationUpdateTest, AFileTransferIsUpToDateOnlyWithTheVersionThatRuns) {
    const auto ask = [&](const std::string& version) {
        const std::string keys = R"("transport": "wqftp", "version": ")" + version + '"';
        return updates.request(kUnit, UpdateArchive::of(kUnit, {{"bt", "-", keys}}));
    };
    EXPECT_EQ(ask("100"), kUpToDate);
    EXPECT_EQ(ask("101").status, DFU_START_NOT_SUPPORTED);

    PlayOptions options = onTheVirtualBus(0x0C18);
    options.headsetProductId = kUnit;
    VirtualWq::UpdatableWqDevice base(options, VirtualWq::Model::base()); // its headset has another version
    base.description().locationId = 7;
    updates.plug(base, 0x0C18);
    EXPECT_TRUE(eventually([&] { return ask("100").status == DFU_START_MORE_THAN_ONE_DEVICE; }));
    base.unplug();
    unit.unplug();
    EXPECT_TRUE(eventually([&] { return ask("100").status == DFU_START_HEADSET_NOT_FOUND; }));
}

/// Another headset has the id already that the updated one gets.
TEST_F(SecondGenerationUpdateTest, EachComponentGoesIntoTheChosenDeviceThoughItsProductIdChanges) {
    using VirtualWq::UpdatableWqDevice;
    UpdatableWqDevice chosen(onTheVirtualBus(kFormerUlo), VirtualWq::Model::corded());
    UpdatableWqDevice other(onTheVirtualBus(kUlo), VirtualWq::Model::corded());
    other.description().locationId = 7;
    other.description().serialNumber = "OTHER";
    updates.plug(other, kUlo);
    updates.plug(chosen, kFormerUlo);
    const std::wstring former = DFUHelper::DFUDevice::GetDevPath(kFormerUlo);

    stage.gate.Reset();
    const UpdateArchive archive = UpdateArchive::of(
        kFormerUlo, {{"usb", "Ac"}, {"usb", "Bswc", R"("pid": "15C")"}, {"usb", "Cc", R"("pid": "15C")"}});
    ASSERT_EQ(updates.request(kFormerUlo, archive), kUpdateStarted);
    EXPECT_TRUE(eventually([&] { return std::ranges::count(recorder.events(), "started AD03 0") != 0; }));
    chosen.unplug();
    chosen.description().productId = kUlo;
    chosen.plug();
    stage.gate.Set();
    EXPECT_EQ(recorder.takeRun().back(), "done");
    std::wstring present = former;
    present.replace(present.find(L"016d"), 4, L"015c");
    EXPECT_THAT(stage.paths, ElementsAre(former, former, present));
}

TEST_F(SecondGenerationUpdateTest, AComponentWithoutAVersionIsNotUpToDate) {
    // The device reports an empty version of its voice prompts.
    ASSERT_EQ(updates.request(kUnit, UpdateArchive::of(kUnit, {{"lang", "Ac", R"("version": "")"}})),
              kUpdateStarted);
    EXPECT_EQ(recorder.takeRun().back(), "done");
}

} // namespace
