// labels: threads
#include "Api/Calls/CallID.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Firmware/BaseDFU.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ISession.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Updates/IUpdateHandler.h"
#include "Base/UriTools.h"
#include "ClientRestAPI/ChangeQueue.h"
#include "ClientRestAPI/DeviceRestService.h"
#include "ClientRestAPI/SettingValues.h"
#include "ClientRestAPI/SettingsToRead.h"
#include "ClientRestAPI/TesselRestAPI.h"
#include "ClientRestAPI/UpdateObserver.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Firmware/Manager/RecoveryStore.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/ClientRestAPI/LocalApiFixture.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DownloadServer.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/FullDisk.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/DectDevice.h"
#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/TavikDevice.h"
#include "tools/virtual-headset/WqIds.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

using testing::HasSubstr;

namespace {

constexpr int kHeadset = 0x0ABC;

class LocalApiTest : public LocalApiFixture {
protected:
    /// Returns the field that names the headset, once its settings are known.
    std::string plugHeadset() {
        headset.setFeature({3, 0xE5});
        headset.setFeature({4, 0xAA, 0x02});
        headset.plug();
        return readSettingsOf(kHeadset);
    }

    std::string readSettingsOf(int productId) {
        const std::string path = "path=" + Corvex::UriTools::UriEncode(listed(productId)["path"].asString());
        EXPECT_TRUE(eventually([&] { return api("devices/getallsettings?" + path)["state"] == "ready"; }));
        return path;
    }

    Json::Value setting(const std::string& path, const std::string& name) {
        const Json::Value all = api("devices/getallsettings?" + path);
        for (const Json::Value& each : all["settings"])
            if (each["name"] == name) return each;
        return {};
    }

    VirtualDevice headset{VirtualDevice::standard()};
};

constexpr const char* kManaged = R"({"clientMode": "XQ",
    "plugins": [{"pluginId": 3600, "name": "Open", "enabled": true, "locked": false},
                {"pluginId": 3100, "name": "Fixed", "enabled": true, "locked": true}],
    "preferences": [{"smartHold": true, "locked": true}]})";

// "@" stands for the field that names the headset.
// clang-format off
constexpr std::pair<const char*, const char*> kBadRequests[] = {
    {"changes/poll?since=x",                                      "whole number"},
    {"devices/setactive",                                         "\"path\" is missing"},
    {"devices/setactive?path=nowhere",                            "not connected"},
    {"devices/getallsettings?path=",                              "not connected"},
    {"devices/readsettings?path=nowhere",                         "not connected"},
    {"devices/restoredefaults?path=nowhere",                      "not connected"},
    {"devices/setsetting?@&name=ringToneVoip",                    "\"value\" is missing"},
    {"devices/setsetting?@&name=ringToneVoip&value=sound9",       "cannot have this value"},
    {"devices/setsetting?@&name=noiseBlock&value=true",           "no such setting"},
    {"devices/setsetting?@&name=&value=true",                     "no such setting"},
    {"devices/getmodulesettings?@",                               "no settings in a Bluetooth module"},
    {"devices/readmodulesettings?@",                              "no settings in a Bluetooth module"},
    {"devices/setmodulesetting?@&name=A2DP&value=true",           "no settings in a Bluetooth module"},
    {"configuration/setpreference?name=colour&value=1",           "no such preference"},
    {"configuration/setpreference?name=smartHold&value=false",    "locked"},
    {"configuration/setpreference?name=kmtp&value=yes",           "true or false"},
    {"configuration/setpreference?name=pollDelay&value=-1",       "whole number"},
    {"configuration/setpreference?name=logLevel&value=loud",      "no such log level"},
    {"configuration/setpreference?name=defaultSoftPhone&value=7", "cannot be the default"},
    {"configuration/setplugin?id=3100&enabled=false",             "locked"},
    {"configuration/setplugin?id=5&enabled=false",                "no such plug-in"},
    {"plugins/load?id=5",                                         "could not be loaded"},
    {"plugins/unload?id=3100",                                    "locked"},
    {"updates/check?pid=1%26x",                                   "whole number"},
    {"updates/check",                                             "No source of updates"},
    {"updates/local?id=1&path=%2Fetc%2Fpasswd",                   "not a firmware archive"},
    {"updates/local?id=1&path=http%3A%2F%2Fhost%2Fa.zip",         "not a firmware archive"},
    {"updates/start?id=unknown",                                  "no longer offered"},
    {"updates/start?id=unknown&dfuparamLang=German",              "whole number"},
    {"updates/answerreplug?answer=later",                         "replugged or cancelled"},
    {"updates/answerreplug?answer=replugged",                     "No update waits"},
    {"updates/remind?id=unknown&minutes=5",                       "no longer offered"},
    {"updates/downloadarchive?id=unknown&pid=113",                "no longer offered"},
    {"updates/downloadtheme?name=Rain",                           "no such theme"},
    {"tessel/validate",                                           "No cloud service"},
    {"tessel/validation?from=x",                                  "whole number"},
    {"tessel/createCSVTempFile",                                  "not been tested"},
    {"tessel/log?severity=info",                                  "\"message\" is missing"},
    {"tessel/log?message=m&severity=grave",                       "no such severity"},
};

constexpr const char* kNeedTheFramework[] = {
    "devices/restoredefaults?path=any",
    "configuration/getpreferences",
    "configuration/setpreference?name=kmtp&value=true",
    "configuration/setplugin?id=3600&enabled=true",
    "plugins/getsoftphonelist",
    "plugins/load?id=3600",
    "plugins/unload?id=3600",
    "updates/list",
    "updates/local?id=1&path=%2Fa.zip",
    "updates/start?id=1&dfuparamLang=1033&dfuparamRecovery=true",
    "updates/remind?id=1&minutes=5",
    "updates/downloadarchive?id=1&pid=113",
    "tessel/info",
};

// With a member of the answer.
constexpr std::pair<const char*, const char*> kNeedNothing[] = {
    {"changes/poll?since=0",   "changes"},
    {"devices/list",           "devices"},
    {"updates/status",         "state"},
    {"updates/dismiss",        "status"},
    {"updates/clearreconnect", "status"},
    {"updates/themes",         "themes"},
    {"tessel/connection",      "cloud"},
    {"tessel/validation",      "rows"},
};
// clang-format on

TEST_F(LocalApiTest, BadInputIsRefusedAndChangesNothing) {
    start(kManaged);
    const std::string path = plugHeadset();
    const auto state = [&] {
        return std::tuple(api("configuration/getpreferences"), api("plugins/getsoftphonelist"),
                          api("devices/getallsettings?" + path));
    };
    const auto before = state();
    for (const auto& [form, words] : kBadRequests) {
        std::string request = form;
        if (const size_t at = request.find('@'); at != std::string::npos) request.replace(at, 1, path);
        EXPECT_THAT(api(request)["error"].asString(), HasSubstr(words)) << request;
    }
    const std::string longAsJson = Corvex::UriTools::UriEncode(std::string(3000, '\1'));
    EXPECT_THAT(
        api("configuration/setpreference?name=playGreetingFile&value=" + longAsJson)["error"].asString(),
        HasSubstr("too long"));
    EXPECT_EQ(state(), before);
}

TEST_F(LocalApiTest, OnAFullDiskAChangeFailsAndIsTakenBack) {
    start(kManaged);
    const auto values = [this] {
        return api("configuration/getpreferences").toStyledString() +
               api("plugins/getsoftphonelist").toStyledString();
    };
    const std::string before = values();
    const std::string archive =
        UpdateArchive::of(0xAD03, {{"usb", ":00000001FF\n", R"("version": "200")"}}).write();
    {
        const FullDisk disk(installed.userFile.parent_path().parent_path());
        for (const char* change :
             {"setpreference?name=smartLock&value=false", "setplugin?id=3600&enabled=false"})
            EXPECT_THAT(api("configuration/" + std::string(change))["error"].asString(),
                        HasSubstr("No space left on device"));
        EXPECT_EQ(values(), before);
        EXPECT_EQ(api("updates/local?id=own&path=" + Corvex::UriTools::UriEncode(archive))["status"], "ok");
    }
    EXPECT_EQ(api("configuration/setpreference?name=smartLock&value=false")["status"], "ok");
}

TEST(LocalApiAlone, AnswersWithoutAnyPartOfTheFramework) {
    const TemporaryHome home;
    TesselRestAPI alone(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                        nullptr, nullptr);
    alone.Init(false);
    const LocalApiClient api(&alone);
    for (const auto& [request, words] : kBadRequests)
        EXPECT_TRUE(api(request).isMember("error")) << request;
    for (const char* request : kNeedTheFramework)
        EXPECT_THAT(api(request)["error"].asString(), HasSubstr("not running")) << request;
    for (const auto& [request, member] : kNeedNothing)
        EXPECT_TRUE(api(request).isMember(member)) << request;
    EXPECT_EQ(api("devices/list")["devices"], Json::Value(Json::arrayValue));

    std::wstring answer = L"untouched";
    EXPECT_EQ(alone.Execute(L"/tesselapi/devices", nullptr, answer.data(), 9), RT_RESULT_MALFORMED_PATH);
    EXPECT_EQ(alone.Execute(L"/other/devices/list", nullptr, answer.data(), 9), RT_RESULT_MALFORMED_PATH);
    EXPECT_EQ(alone.Execute(L"tesselapi//what/ever", nullptr, answer.data(), 3), RT_RESULT_ANSWER_TOO_LONG);
    EXPECT_EQ(answer, L"untouched");
    EXPECT_EQ(alone.Execute(L"tesselapi//what/ever", nullptr, answer.data(), 4), RT_RESULT_SUCCESS);
    EXPECT_STREQ(answer.c_str(), L"{}\n");

    const LogCapture log;
    api("tessel/log?message=Gr%C3%BC%C3%9Fe+%2B&severity=warn&filename=app.js&linenumber=7");
    EXPECT_EQ(log.lines().back().message, "Grüße +");
    EXPECT_EQ(log.lines().back().level, LogLevelWarn);
    EXPECT_EQ(log.lines().back().origin, "app.js:7");
}

TEST(LocalApiAlone, EverySettingAtOnceFitsOneAnswer) {
    LocalApi::KnownSettings all{.wereRead = true, .languages = std::vector<uint16_t>(64, 0xFFFF)};
    for (int number = 0; number < SETTING_NONE; ++number) {
        DevSettingDataLockable& setting = all.values.emplace_back();
        setting.id = static_cast<NDevSettingId>(number);
        const char* const* symbols = nullptr;
        DeviceSettingsDefs_GetSymbols(setting.id, &symbols);
        const auto type = DeviceSettingsDefs_GetType(setting.id);
        if (type == DST_SYMBOL) setting.value.symbol = symbols ? *symbols : nullptr;
        if (type == DST_INT) setting.value.intValue = std::numeric_limits<int32_t>::max();
        if (type == DST_TEXT) std::fill_n(setting.value.text, sizeof setting.value.text - 1, '"');
    }
    EXPECT_LT(LocalApi::compactText(all.describe(kHeadset)).size(), 16384u);
}

TEST(SettingsToRead, SilenceLosesNothingAndAQuestionThatIsNeverAnsweredIsGivenUp) {
    LocalApi::SettingsToRead toRead;
    for (int count = 0; count < 3 * SETTING_NONE; ++count)
        EXPECT_TRUE(toRead.note(SettingAnswer::Silence, count > 0).empty());

    /// Returns how many questions it takes, and which settings are found to be absent.
    const auto readAll = [&] {
        int questions = 0;
        std::vector<NDevSettingId> absent;
        for (; const auto id = toRead.next(); ++questions) {
            const bool isAnswered = *id != SETTING_RING_TONE_VOIP;
            std::ranges::copy(toRead.note(isAnswered ? SettingAnswer::Value : SettingAnswer::Silence, false),
                              std::back_inserter(absent));
        }
        return std::pair(questions, absent);
    };
    EXPECT_EQ(readAll(), std::pair(SETTING_NONE + 1, std::vector{SETTING_RING_TONE_VOIP}));
    toRead.restart();
    EXPECT_EQ(readAll(), std::pair(SETTING_NONE - 1, std::vector<NDevSettingId>()));
}

TEST(KnownSettings, OnlyWhatTakesEffectIsOffered) {
    constexpr int kWithoutVoiceAlert = 0xAF0E;
    constexpr int kOffOrLow = 0x0413;
    constexpr int kWithoutMobileLine = 0x0412;
    // clang-format off
    const struct { int id; const char* value; std::vector<std::string> offered; int productId = kHeadset; } cases[] = {
        {SETTING_AUDIO_BANDWIDTH_VOIP,       "stereo",       {"narrowband", "wideband"}},
        {SETTING_TWA_PERIOD,                 "off",          {"2", "4", "6", "8"}},
        {SETTING_DEFAULT_LINE_TYPE,          "voip",         {"pstn", "voip", "mobile"}},
        {SETTING_DEFAULT_LINE_TYPE,          "voip",         {"pstn", "voip"}, kWithoutMobileLine},
        {SETTING_DAISY_CHAIN_AUDIO,          "unknown",      {"party", "stereo"}},
        {SETTING_VOLUME_CONTROL_ORIENTATION, "unknown",      {"right", "left"}},
        {SETTING_VOLUME_CONTROL_ORIENTATION, "leftRight",    {"leftRight", "leftRightSwapped"}},
        {SETTING_MUTE_TONE_VOLUME,           "low",          {"off", "low", "standard"}},
        {SETTING_MUTE_TONE_VOLUME,           "low",          {"off", "low"}, kOffOrLow},
        {SETTING_MUTE_ALERT,                 "voiceVisible", {"off", "timed"}, kWithoutVoiceAlert},
        {SETTING_MUTE_ALERT_MODE,            "timed",        {"timed", "off"}, kWithoutVoiceAlert},
        {SETTING_MUTE_ALERT_MODE,            "timed",        {"timed", "voiceActivated", "off"}},
    };
    // clang-format on
    for (const auto& each : cases) {
        const LocalApi::KnownSettings known{.values = {setting(each.id, each.value)}};
        const Json::Value described = known.describe(each.productId)["settings"][0];
        std::vector<std::string> offered;
        for (const Json::Value& symbol : described["symbols"])
            offered.push_back(symbol.asString());
        EXPECT_EQ(offered, each.offered) << each.id;
        EXPECT_EQ(described["value"], each.value);
    }
}

/// Returns the change as "id=value", or the reason why it is refused.
std::string requested(const LocalApi::KnownSettings& known, const std::string& form) {
    LocalApi::Fields fields;
    fields.add(form);
    try {
        const DevSettingData change = known.requestedChange(fields, kHeadset);
        return std::to_string(change.id) + "=" + textOf(change);
    } catch (const LocalApi::Refusal& refusal) {
        return refusal.what();
    }
}

TEST(KnownSettings, EachNumberHasItsOwnLimit) {
    DevSettingDataLockable inOneByte = setting(SETTING_MUTE_REMINDER_FREQUENCY2, "1");
    inOneByte.largest = 255;
    const LocalApi::KnownSettings known{
        .values = {inOneByte, setting(58, "1"), setting(59, "1"), setting(66, "1")}};
    EXPECT_THAT(requested(known, "name=muteReminderFrequency2&value=256"), HasSubstr("whole number"));
    EXPECT_EQ(requested(known, "name=muteReminderFrequency2&value=255"), "46=255");
    Json::Value described = known.describe(kHeadset)["settings"];
    Json::Value offered;
    described.removeIndex(0, &offered);
    EXPECT_EQ(offered["max"], 255);
    EXPECT_EQ(described[0]["max"], std::numeric_limits<int32_t>::max());
    EXPECT_EQ(described[1]["max"], 0xFFFF);
    EXPECT_EQ(requested(known, "name=aalTwaReportingTimePeriod&value=70000"), "58=70000");
    for (const std::string name :
         {"conversationDynamicsReportingTimePeriod", "linkQualityReportingTimePeriod"})
        EXPECT_THAT(requested(known, "name=" + name + "&value=70000"), HasSubstr("whole number")) << name;
}

TEST(KnownSettings, TheModeOfTheMuteAlertIsWrittenAsTheAlert) {
    // clang-format off
    const struct { const char *alert, *mode, *written; } cases[] = {
        {"timed",        "voiceActivated", "43=voiceAudible"},
        {"voiceVisible", "voiceActivated", "43=voiceVisible"},
        {"voiceVisible", "timed",          "43=timed"},
        {"timed",        "off",            "43=off"},
    };
    // clang-format on
    for (const auto& each : cases) {
        LocalApi::KnownSettings known{
            .values = {setting(SETTING_MUTE_ALERT, each.alert), setting(SETTING_MUTE_ALERT_MODE, "timed")}};
        EXPECT_EQ(requested(known, std::string("name=muteAlertMode&value=") + each.mode), each.written);
        known.assume(setting(SETTING_MUTE_ALERT, each.written + 3));
        EXPECT_STREQ(known.values[1].value.symbol, each.mode) << "both are shown as changed";
    }
}

TEST_F(LocalApiTest, ManyOffersComeInPortions) {
    start();
    IUpdateHandler* coordinator = nullptr;
    getUpdateCoordinator(&coordinator);
    for (int number = 0; number <= 12; ++number) {
        const std::string notes(number == 3 ? 20000 : 3000, 'n');
        IUpdateHandler::FWUpdate update;
        update.deployMode = IUpdateHandler::dmAdvertise;
        update.pid = 0x100 + number;
        update.url = "/none.zip";
        update.notesUrl = notes.c_str();
        update.isUpdateValid = true;
        coordinator->ReceiveFWUpdate(std::to_string(number).c_str(), update);
    }
    EXPECT_EQ(api("updates/list")["count"], 12) << "one fits no answer";
    std::set<std::string> ids;
    for (int portion = 0; portion < 3; ++portion) {
        const Json::Value answer = api("updates/list?from=" + std::to_string(ids.size()));
        for (const Json::Value& update : answer["updates"])
            ids.insert(update["id"].asString());
    }
    EXPECT_EQ(ids.size(), 12u);

    EXPECT_EQ(api("updates/remind?id=0&minutes=90")["status"], "ok");
    EXPECT_EQ(api("updates/list")["updates"][0]["notificationInterval"], 90);
}

TEST_F(LocalApiTest, NobodyIsRemindedOfAFailedUpdate) {
    start();
    IUpdateHandler* coordinator = nullptr;
    getUpdateCoordinator(&coordinator);
    const std::string archive = UpdateArchive::of(0xAD03, {{"usb", ":020000000102FB\n"}}).write();
    IUpdateHandler::FWUpdate update;
    update.deployMode = IUpdateHandler::dmAdvertise;
    update.pid = 0xAD03;
    update.url = archive.c_str();
    update.allowDecline = update.isUpdateValid = true;
    coordinator->ReceiveFWUpdate("a", update);
    EXPECT_EQ(api("updates/list")["updates"][0]["allowDecline"], true);
    api("updates/start?id=a");
    EXPECT_TRUE(eventually([&] { return api("updates/status")["state"] == "failed"; })); // there is no device
    EXPECT_EQ(api("updates/list")["count"], 1);
    api("updates/dismiss");
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "a");
    EXPECT_EQ(api("updates/list")["updates"][0]["allowDecline"], false);
}

TEST(LocalApiAlone, OnlyItsOwnReportsChangeTheUsersRun) {
    LocalApi::ChangeQueue changes;
    LocalApi::UpdateObserver observer(changes);
    observer.beginRun({.updateType = utFirmware});
    observer.UpdateStatusChange({.state = UpdateState::Done, .updateType = utFirmware});
    observer.UpdateStatusChange({.state = UpdateState::Failed, .updateType = utSoftware});
    EXPECT_EQ(observer.describeRun()["state"], "done");
}

TEST(LocalApiAlone, AFailureSaysWhatToDo) {
    LocalApi::ChangeQueue changes;
    LocalApi::UpdateObserver observer(changes);
    const auto reasonAfter = [&](UpdateState state, UpdFailReason reason) {
        observer.beginRun({.updateType = utFirmware});
        observer.UpdateStatusChange({.state = state, .updateType = utFirmware});
        observer.UpdateStatusChange(
            {.state = UpdateState::Failed, .failReason = reason, .updateType = utFirmware});
        return observer.describeRun()["reason"].asString();
    };
    using enum UpdFailReason;
    EXPECT_THAT(reasonAfter(UpdateState::Preparing, TooManyDevices), HasSubstr("Unplug all but the one"));
    EXPECT_THAT(reasonAfter(UpdateState::Downloading, TransferFailed),
                HasSubstr("Check the network connection"));
    EXPECT_THAT(reasonAfter(UpdateState::Executing, TransferFailed), HasSubstr("Plug it in again"));
}

/// Runs an action in place of an update.
class ActingHandler : public BaseDFU {
public:
    explicit ActingHandler(std::function<void()> action) : m_action(std::move(action)) {}

private:
    void DoUpdateThread() override {
        m_action();
        OnProgress({FWU_STATUS_COMPLETED});
    }
    void onDeviceAdded(IDevice*, const wchar_t*) override {}
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

    const std::function<void()> m_action;
};

/// Notes for which language an update is asked, and writes nothing.
class LanguageWitness final : public ActingHandler {
public:
    explicit LanguageWitness(std::atomic<int32_t>& language) : ActingHandler([] {}), m_language(language) {}

private:
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>&,
                                 const std::vector<BTDeviceSettingParams>& settings) override {
        m_language = DFUParam::languageId(settings).value_or(0);
    }

    std::atomic<int32_t>& m_language;
};

TEST_F(LocalApiTest, AFailedUpdateStaysOfferedAndACutOneIsRecoveredInItsLanguage) {
    constexpr PID_T kPid = 0xAD03;
    const auto endsAs = [&](const char* state) {
        EXPECT_TRUE(eventually([&] { return api("updates/status")["state"] == state; }))
            << api("updates/status").toStyledString();
        EXPECT_EQ(api("updates/dismiss")["status"], "ok");
    };
    start();
    const std::string archive =
        UpdateArchive::of(kPid, {{"usb", ":020000000102FB\n", R"("languageId": "0x407")"}}).write();
    api("updates/local?id=a&path=" + Corvex::UriTools::UriEncode(archive));
    api("updates/start?id=a");
    endsAs("failed"); // there is no device
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "a");

    TavikDevice device(onTheVirtualBus(kPid));
    device.dropOutAt(3);
    plugWhenPossible(device);
    listed(kPid);
    api("updates/start?id=a");
    EXPECT_TRUE(eventually([&] { return api("updates/status")["replugRequested"] == true; }));
    api("updates/answerreplug?answer=cancelled");
    endsAs("failed");

    device.plug();
    std::string recovery;
    EXPECT_TRUE(eventually([&] {
        recovery = api("updates/list")["interrupted"][0]["id"].asString();
        return !recovery.empty();
    }));
    EXPECT_EQ(api("updates/list")["count"], 0) << "its recovery takes its place";
    std::atomic<int32_t> language = 0;
    auto factory = std::make_unique<DFUHandlerFactory>("", nullptr);
    factory->RegisterStaticHandler(kPid, DFU_FILE_USB,
                                   [&](const auto&...) { return new LanguageWitness(language); });
    UpdateRequesterImp::instance().SetFactory(std::move(factory));
    api("updates/start?dfuparamRecovery=true&id=" + recovery);
    endsAs("done");
    EXPECT_EQ(language, 0x407);
    ShutDownTesselRuntime();
}

TEST_F(LocalApiTest, OnlyTheLanguagesOfAnArchiveCanBeChosen) {
    start();
    IUpdateHandler* coordinator = nullptr;
    getUpdateCoordinator(&coordinator);
    constexpr PID_T kWithPrompts = 0x0130, kWithout = 0xAD03;
    // clang-format off
    const struct {
        PID_T pid;
        std::optional<std::set<int32_t>> known;
        bool canChoose;
    } cases[] = {
        {kWithPrompts, std::set{1031},      true},
        {kWithPrompts, std::set<int32_t>(), false},
        {kWithPrompts, std::nullopt,        true},
        {kWithout,     std::nullopt,        false},
    };
    // clang-format on
    for (const auto& [pid, known, canChoose] : cases) {
        IUpdateHandler::FWUpdate offer{{.deployMode = IUpdateHandler::dmAdvertise}, pid, nullptr, true};
        offer.languageIds = known;
        coordinator->RefreshUpdateList(nullptr, 0);
        coordinator->ReceiveFWUpdate("a", offer);
        const Json::Value update = api("updates/list")["updates"][0];
        EXPECT_EQ(update.isMember("languages"), canChoose);
        EXPECT_EQ(update["languages"].size(), known.value_or(std::set<int32_t>()).size());
    }
}

TEST_F(LocalApiTest, AChosenLanguageCountsForOneRunAndItsRecovery) {
    constexpr PID_T kPid = 0xAD03;
    start();
    std::atomic<int32_t> language = -1;
    auto factory = std::make_unique<DFUHandlerFactory>("", nullptr);
    factory->RegisterStaticHandler(kPid, DFU_FILE_USB,
                                   [&](const auto&...) { return new LanguageWitness(language); });
    UpdateRequesterImp::instance().SetFactory(std::move(factory));
    const std::string archive = UpdateArchive::of(kPid, {{"usb", "", R"("languageId": "0x407")"}}).write();
    const auto runTo = [&](const char* state, const char* choice) {
        api(std::string("updates/start?id=a") + choice);
        EXPECT_TRUE(eventually([&] { return api("updates/status")["state"] == state; }))
            << api("updates/status").toStyledString();
        api("updates/dismiss");
    };
    TavikDevice device(onTheVirtualBus(kPid));
    for (const auto& [choice, writtenLanguage] : {std::pair("", 0), {"&dfuparamRecovery=true", 0x407}}) {
        api("updates/local?id=a&path=" + Corvex::UriTools::UriEncode(archive));
        runTo("failed", "&dfuparamLang=1031"); // there is no device
        plugWhenPossible(device);
        listed(kPid);
        runTo("done", choice);
        EXPECT_EQ(language, writtenLanguage);
        device.unplug();
        EXPECT_TRUE(eventually([&] { return api("devices/list")["devices"].empty(); }));
    }
    ShutDownTesselRuntime();
}

TEST_F(LocalApiTest, TwoDevicesInTheirBootloadersAreToBeRecoveredOneByOne) {
    start();
    DectDevice one(onTheVirtualBus(0xCA01), DectDevice::Kind::Venlo),
        other(onTheVirtualBus(0xCA01), DectDevice::Kind::Venlo);
    other.setSerialNumber("OTHER");
    other.setLocation(0x01500000);
    for (DectDevice* const device : {&one, &other}) {
        device->restartAs(DectDevice::Mode::Loader);
        plugWhenPossible(*device);
    }
    const auto isAlone = [this](bool value) {
        return eventually([&] { return api("updates/list")["interrupted"][0]["alone"] == value; });
    };
    EXPECT_TRUE(isAlone(false));
    other.unplug();
    EXPECT_TRUE(isAlone(true));

    const auto name = [this] { return api("updates/list")["interrupted"][0]["name"].asString(); };
    EXPECT_EQ(name(), "") << "a device in its bootloader tells none";
    IUpdateHandler* coordinator = nullptr;
    getUpdateCoordinator(&coordinator);
    IUpdateHandler::FWUpdate offer{
        {.deployMode = IUpdateHandler::dmAdvertise, .url = "/none.zip", .displayName = L"Corvex Alto"},
        0xCA01,
        nullptr,
        true};
    coordinator->ReceiveFWUpdate("a", offer);
    EXPECT_EQ(name(), "Corvex Alto");
    ShutDownTesselRuntime();
}

TEST_F(LocalApiTest, EachOfTwoInterruptedDevicesIsRecoveredWithItsOwnArchive) {
    constexpr PID_T kPid = 0xCA01;
    start();
    DectDevice one(onTheVirtualBus(kPid), DectDevice::Kind::Venlo),
        other(onTheVirtualBus(kPid), DectDevice::Kind::Venlo);
    other.setLocation(0x01500000);
    std::map<uint32_t, DectDevice*> devices{{0x01600000, &one}, {0x01500000, &other}};
    DFUFileDescriptor first;
    first.pid = kPid;
    for (const auto& [port, device] : devices) {
        device->setSerialNumber("S" + std::to_string(port));
        plugWhenPossible(*device);
        listed(kPid);
        const std::string archive = UpdateArchive::of(kPid, {{"base", std::to_string(port)}}).write();
        RecoveryStore::save_DFU_params(archive.c_str(), first, "", 0, "");
        device->restartAs(DectDevice::Mode::Loader);
        EXPECT_TRUE(eventually(
            [&, port = port] { return !DFUHelper::DFUDevice::GetNonopDevPath(kPid, port).empty(); }));
    }
    std::map<uint32_t, std::string> written;
    auto factory = std::make_unique<DFUHandlerFactory>("", nullptr);
    const auto makeHandler = [&](const wchar_t* path, const wchar_t* file, const auto*) {
        return new ActingHandler([&, port = hidal_private_get_location_id(path), name = utf8(file)] {
            written[port] = Corvex::ArchiveUtils::getFileContents(name);
            devices[port]->restartAs(DectDevice::Mode::Firmware);
        });
    };
    factory->RegisterStaticHandler(kPid, DFU_FILE_BASE, makeHandler);
    UpdateRequesterImp::instance().SetFactory(std::move(factory));

    const auto repaired = [&] {
        return std::ranges::count_if(
            devices, [](const auto& each) { return each.second->mode() == DectDevice::Mode::Firmware; });
    };
    for (const unsigned number : {1, 2}) {
        Json::Value interrupted;
        EXPECT_TRUE(eventually([&] {
            interrupted = api("updates/list")["interrupted"];
            return interrupted.size() == devices.size() + 1 - number;
        }));
        api("updates/start?dfuparamRecovery=true&id=" + interrupted[0]["id"].asString());
        EXPECT_TRUE(eventually([&] {
            return repaired() == number && api("updates/status")["state"] == "done";
        })) << api("updates/status").toStyledString();
        api("updates/dismiss");
    }
    for (const auto& [port, device] : devices)
        EXPECT_EQ(written[port], std::to_string(port));
    ShutDownTesselRuntime();
}

TEST_F(LocalApiTest, ThemesAreDownloadedAndTheReconnectNoteIsCleared) {
    DownloadServer server;
    start();
    const std::string themes = R"({"themes": [{"name": "Rain", "fileName": "rain.wav", "url": ")" +
                               server.serve("/rain.wav", "drops") +
                               R"("}, {"name": "Wind", "fileName": "wind.wav", "url": ")" +
                               server.url("/missing.wav") + R"("}]})";
    std::filesystem::create_directories(Corvex::PathUtils::getThemesDirectory());
    InstalledConfiguration::write(Corvex::PathUtils::getThemesConfigFilePath(), themes);
    EXPECT_EQ(api("updates/downloadtheme?name=Rain")["status"], "ok");
    EXPECT_TRUE(eventually([&] { return api("updates/themes")["themes"][0]["downloaded"] == true; }));
    api("updates/downloadtheme?name=Wind");
    EXPECT_FALSE(api.takeChange("themeFailed").isNull());
    EXPECT_EQ(api("updates/themes")["themes"][1]["downloading"], false);
    InstalledConfiguration::write(Corvex::PathUtils::getThemesConfigFilePath(), std::string(1500, '['));
    EXPECT_EQ(api("updates/themes")["themes"], Json::Value(Json::arrayValue));

    InstalledConfiguration::write(Corvex::PathUtils::getReconnectRequiredFilePath(), "");
    EXPECT_EQ(api("updates/list")["reconnectRequired"], true);
    api("updates/clearreconnect");
    EXPECT_EQ(api("updates/list")["reconnectRequired"], false);
}

TEST_F(LocalApiTest, APreferenceAndAPluginAreStoredAndTold) {
    start(kManaged);
    EXPECT_EQ(api("configuration/setpreference?name=playGreetingFile&value=%2Fa%20%C3%BC.wav")["status"],
              "ok");
    EXPECT_FALSE(api.takeChange("preferences").isNull());
    const Json::Value preferences = api("configuration/getpreferences")["preferences"];
    EXPECT_EQ(preferences["playGreetingFile"]["value"], "/a ü.wav");
    EXPECT_EQ(preferences["smartHold"]["locked"], true);
    EXPECT_EQ(preferences["keepLinkUp"]["wireless"], true);
    EXPECT_THAT(InstalledConfiguration::read(installed.userFile), HasSubstr(".wav"));

    EXPECT_EQ(api("configuration/setplugin?id=3600&enabled=false")["status"], "ok");
    EXPECT_EQ(api("plugins/getsoftphonelist")["plugins"][1]["enabled"], false);

    ISessionManager* sessions = nullptr;
    ISession* session = nullptr;
    getSessionManager(&sessions);
    sessions->registerSession(L"Dialer", &session);
    EXPECT_EQ(api("plugins/getsoftphonelist")["programs"][0]["name"], "Dialer");
    ICallCommand* commands = nullptr;
    session->getCallCommand(&commands);
    Corvex::CallID call(1);
    plugHeadset();
    EXPECT_EQ(commands->incomingCall(&call, nullptr, RING_TONE_UNKNOWN, ToHeadset), CM_RESULT_SUCCESS);
    EXPECT_FALSE(api.takeChange("calls").isNull());
    EXPECT_EQ(api("configuration/setpreference?name=callControl&value=false")["error"],
              "Call control cannot be switched off during a call.");
    commands->terminateCall(&call);
    EXPECT_FALSE(api.takeChange("calls").isNull());
    commands->Release();
    sessions->unregisterSession(session);
    session->Release();
}

TEST(LocalApiAlone, APageThatFellBehindReadsEverythingAgain) {
    LocalApi::ChangeQueue changes;
    LocalApi::Fields since;
    since.add("since=0");
    changes.add("devices");
    EXPECT_EQ(changes.execute("poll", since)["missed"], false);
    for (size_t count = 0; count < LocalApi::ChangeQueue::kLimit; ++count)
        changes.add("settings");
    EXPECT_EQ(changes.execute("poll", since)["next"], 2) << "one burst is one change";
    for (size_t count = 0; count < LocalApi::ChangeQueue::kLimit; ++count)
        changes.add(count % 2 ? "settings" : "devices");
    EXPECT_EQ(changes.execute("poll", since)["missed"], true);
}

TEST_F(LocalApiTest, AWriteReachesTheDeviceAndARefusedOneFallsBack) {
    start();
    const std::string path = plugHeadset();
    EXPECT_EQ(setting(path, "ringToneVoip")["value"], "sound2");

    api("devices/setsetting?" + path + "&name=ringToneVoip&value=sound3");
    EXPECT_EQ(setting(path, "ringToneVoip")["value"], "sound3");
    EXPECT_TRUE(headset.waitForFeature({3, 0xE9}));

    headset.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    api("devices/setsetting?" + path + "&name=ringToneVoip&value=sound1");
    EXPECT_EQ(api.takeChange("settingRefused")["name"], "ringToneVoip");
    EXPECT_EQ(setting(path, "ringToneVoip")["value"], "sound3");

    headset.setFeature({3, 0xE5});
    api("devices/readsettings?" + path);
    EXPECT_TRUE(eventually([&] { return setting(path, "ringToneVoip")["value"] == "sound2"; }));

    api("devices/restoredefaults?" + path);
    EXPECT_FALSE(api.takeChange("restoreRefused").isNull());
}

TEST_F(LocalApiTest, DefaultsCanBeRestoredWhereTheDeviceHasTheCommand) {
    using VirtualWq::Model;
    start();
    const auto canRestore = [this](int productId) {
        return api("devices/getallsettings?" + readSettingsOf(productId))["canRestoreDefaults"].asBool();
    };
    headset.plug();
    EXPECT_FALSE(canRestore(kHeadset));
    headset.unplug();
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].empty(); }));

    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = DescriptorBuilder(0xFFA0, 3)
                                 .buttons(DescriptorBuilder::Input, 1, {0xB7, 0xB5})
                                 .buttons(DescriptorBuilder::Output, 2, {0x8D, 0xDF})
                                 .value(DescriptorBuilder::Feature, 3, 0xC8, 8)
                                 .build();
    VirtualDevice withButton(description);
    Model model = Model::bare({});
    VirtualWqDevice plain2(model);
    model.outputButtons.push_back(0x7F);
    VirtualWqDevice withButton2(model, 0x0C17), base(Model::base(), 0x0C18);
    withButton.plug();
    plain2.plug();
    withButton2.plug();
    base.plug();
    EXPECT_TRUE(canRestore(kHeadset));
    EXPECT_FALSE(canRestore(VirtualWqDevice::kProductId));
    EXPECT_TRUE(canRestore(0x0C17));
    EXPECT_TRUE(canRestore(0x0C18));
    EXPECT_TRUE(canRestore(0x0C19)) << "behind the base";
}

TEST_F(LocalApiTest, SettingsOutliveASilentSpellAndAreReadAfterIt) {
    constexpr auto kSpell = std::chrono::seconds(6); // longer than a request's time-out
    start();
    headset.beBusyFor(kSpell);
    const std::string path = plugHeadset();
    EXPECT_EQ(api("devices/getallsettings?" + path)["settings"].size(), 8u);

    headset.beBusyFor(kSpell);
    headset.setFeature({3, 0xE9});
    api("devices/readsettings?" + path);
    ASSERT_TRUE(eventually([&] {
        EXPECT_EQ(api("devices/getallsettings?" + path)["settings"].size(), 8u);
        return setting(path, "ringToneVoip")["value"] == "sound3";
    }));
}

TEST_F(LocalApiTest, TwoHeadsetsOfOneProductAreToldApart) {
    start();
    plugHeadset();
    VirtualDevice::Description description = VirtualDevice::standard();
    description.locationId += 0x100;
    VirtualDevice twin(description);
    twin.setFeature({3, 0xE5});
    twin.setFeature({4, 0xAA, 0x02});
    twin.plug();
    const std::string path = "path=" + utf8(twin.path());
    ASSERT_TRUE(eventually([&] { return api("devices/getallsettings?" + path)["state"] == "ready"; }));

    api("devices/setsetting?" + path + "&name=ringToneVoip&value=sound3");
    EXPECT_TRUE(twin.waitForFeature({3, 0xE9}));
    api("devices/setactive?" + path);
    EXPECT_TRUE(eventually([&] {
        const Json::Value devices = api("devices/list")["devices"];
        return std::all_of(devices.begin(), devices.end(), [&](const Json::Value& device) {
            return device["active"] == ("path=" + device["path"].asString() == path);
        });
    }));
}

TEST_F(LocalApiTest, ADeviceThatTakesNoPartInCallsIsNotOfferedForThem) {
    start();
    using B = DescriptorBuilder;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.productId = 0x0106;
    VirtualDevice bluetoothOnItsCable(description);
    bluetoothOnItsCable.plug();
    description.productId = 0x0C11;
    description.locationId += 0x100;
    description.descriptor = B(0xFFA0, 3).buttons(B::Input, 1, {0xB7, 0xB5}).build();
    VirtualDevice withoutSignOn(description);
    withoutSignOn.plug();
    VirtualWq::Model model = VirtualWq::Model::bare({});
    model.outputValues = {0x9E};
    VirtualWqDevice withoutSignOn2(model, 0x0C16);
    withoutSignOn2.plug();

    for (const int productId : {0x0106, 0x0C11, 0x0C16}) {
        SCOPED_TRACE(productId);
        EXPECT_TRUE(eventually([&] { return listed(productId)["callControl"] == false; }));
        EXPECT_EQ(listed(productId)["active"], false);
        const std::string path = Corvex::UriTools::UriEncode(listed(productId)["path"].asString());
        EXPECT_EQ(api("devices/setactive?path=" + path)["error"], "This device cannot be used for calls.");
    }
}

TEST_F(LocalApiTest, DevicesAreLetGoForAFirmwareUpdate) {
    start();
    plugHeadset();
    INotificationManagerInt* notifications = nullptr;
    getNotificationManager(&notifications);

    notifications->firmwareUpdateStarting();
    EXPECT_EQ(api("devices/list")["updating"], true);
    EXPECT_EQ(api("devices/list")["devices"].size(), 0u);
    headset.setFeature({3, 0xE9});
    notifications->firmwareUpdateEnded();
    EXPECT_EQ(setting(readSettingsOf(kHeadset), "ringToneVoip")["value"], "sound3");

    headset.unplug();
    EXPECT_TRUE(eventually([&] { return api("devices/list")["devices"].empty(); }));
}

TEST_F(LocalApiTest, ASilentDeviceDelaysNoAnswer) {
    start();
    VirtualWqDevice silent;
    silent.wq().addFault({.effect = VirtualWq::Fault::Hold});
    silent.plug();
    const std::string path = "path=" + listed(VirtualWqDevice::kProductId)["path"].asString();
    ASSERT_TRUE(eventually([&] { return !silent.requests().empty(); }));

    EXPECT_EQ(api("devices/getallsettings?" + path)["state"], "reading");
    EXPECT_EQ(api("configuration/setpreference?name=kmtp&value=false")["status"], "ok");
    silent.wq().clearFaults();
    silent.wq().release();
}

TEST_F(LocalApiTest, AHeadsetOnItsCableThatAnswersLateIsStillWirelessAndHasABattery) {
    constexpr int kOnItsCable = 0x0127;
    start();
    VirtualWq::Model model = VirtualWq::Model::corded();
    // A wireless headset also has a port for a phone.
    model.nodes[VirtualWq::kRoot] = VirtualWq::Model::base().nodes[VirtualWq::kHeadsetAddress];
    VirtualWqDevice late(model, kOnItsCable);
    late.wq().addFault({});
    late.plug();
    EXPECT_TRUE(eventually([&] { return listed(kOnItsCable)["kind"] == "headset"; }));
    late.wq().clearFaults();
    EXPECT_TRUE(eventually([&] { return listed(kOnItsCable)["kind"] == "wireless"; }));
    EXPECT_TRUE(eventually([&] { return listed(kOnItsCable).isMember("battery"); }));
}

TEST_F(LocalApiTest, AMuteShowsWhileTheSettingsAreStillBeingRead) {
    start();
    VirtualWqDevice slow;
    slow.answerLate(std::chrono::milliseconds(500), {.type = VirtualWq::GetSetting});
    slow.plug();
    const std::string path = "path=" + listed(VirtualWqDevice::kProductId)["path"].asString();
    ASSERT_TRUE(eventually([&] { return api("devices/getallsettings?" + path)["settings"].size() > 0; }));

    slow.type("mute");
    EXPECT_TRUE(eventually([&] { return listed(VirtualWqDevice::kProductId)["muted"] == true; }));
    EXPECT_EQ(api("devices/getallsettings?" + path)["state"], "reading");
}

TEST_F(LocalApiTest, ADeviceThatIsSlowToCloseDelaysNoArrival) {
    /// Keeps the thread of a base busy, as a question does that gets no answer.
    struct Obstacle : IConnectedDeviceProviderListener {
        void onConnectedDeviceArrived(const ConnectedDeviceArrivedArgs&) override {
            isReached = true;
            isLifted.wait(false);
        }
        std::atomic<bool> isReached = false, isLifted = false;
    } obstacle;
    start();
    LocalApi::DeviceRestService::Framework framework{};
    getDeviceManager(&framework.deviceManager);
    LocalApi::ChangeQueue changes;
    LocalApi::DeviceRestService service(framework, changes);
    service.registerConnectedDeviceProviderListener(&obstacle);
    const auto devices = [&] { return service.execute("list", {})["devices"]; };

    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    EXPECT_TRUE(eventually([&] { return obstacle.isReached.load(); }));
    base.unplug();
    EXPECT_TRUE(eventually([&] { return devices().empty(); }));
    headset.plug();
    EXPECT_TRUE(eventually([&] { return devices()[0]["pid"] == kHeadset; }));
    obstacle.isLifted = true;
    obstacle.isLifted.notify_all();
}

TEST_F(LocalApiTest, WithoutCallControlABatteryStaysAndTheChoiceOfADeviceIsRefused) {
    constexpr int kSpeakerphone = 0x0C16;
    start();
    VirtualWqDevice speakerphone(VirtualWq::Model::display(), kSpeakerphone);
    speakerphone.plug();
    const auto comesToShow = [&](int percent) {
        return eventually([&] { return listed(kSpeakerphone)["battery"]["shownValue"] == percent; });
    };
    speakerphone.type("battery 3");
    EXPECT_TRUE(comesToShow(75));
    api("configuration/setpreference?name=callControl&value=false");
    EXPECT_THAT(api("devices/setactive?path=" + listed(kSpeakerphone)["path"].asString())["error"].asString(),
                HasSubstr("Call control is off"));
    speakerphone.type("battery 2");
    EXPECT_TRUE(comesToShow(50));
}

TEST_F(LocalApiTest, WithoutCallControlAHeadsetIsLeftToOtherPrograms) {
    start();
    CallHeadset unit(kHeadset);
    unit.plug();
    const std::string path = readSettingsOf(kHeadset);
    EXPECT_TRUE(eventually([&] { return unit.has(CallHeadset::SignedOn); }));
    api("configuration/setpreference?name=callControl&value=false");
    EXPECT_TRUE(eventually([&] { return unit.isSignedOff(); }));
    const size_t before = unit.written().size();
    api("devices/readsettings?" + path);
    ASSERT_TRUE(unit.waitForCount(before + 1));
    EXPECT_TRUE(eventually([&] { return unit.isSignedOff(); }));
}

TEST_F(LocalApiTest, TheHeadsetsVersionIsThatOfTheOneThatIsThere) {
    using B = DescriptorBuilder;
    constexpr uint8_t kInRange = 2;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = B(0xFFA0, 3)
                                 .buttons(B::Input, 1, {0xB7, 0x82})
                                 .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2})
                                 .value(B::Input, 3, 0x84, 16)
                                 .value(B::Input, 3, 0x85, 16)
                                 .build();
    VirtualDevice base(description);
    const auto comesToShow = [&](const Json::Value& version) {
        return eventually([&] { return listed(kHeadset)["versions"]["headset"] == version; });
    };
    start();
    base.plug();
    readSettingsOf(kHeadset);
    for (const uint8_t version : {5, 6}) {
        base.send({1, kInRange});
        EXPECT_TRUE(comesToShow(Json::Value())) << "it has told nothing yet";
        base.send({3, 0, 1, 0, version});
        EXPECT_TRUE(comesToShow(std::to_string(version) + ".0"));
        base.send({1, 0});
    }
}

TEST_F(LocalApiTest, AVersionThatIsNotToldAgainStaysAndIsAskedForWithTheSettings) {
    constexpr int kAdapter = 0x0C14;
    using B = DescriptorBuilder;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.productId = kAdapter;
    description.descriptor =
        B(0xFFA0, 3).buttons(B::Input, 1, {0xB7, 0xB5}).value(B::Feature, 3, 0x10, 16).build();
    VirtualDevice adapter(description);
    adapter.setFeature({3, 0x34, 0x12});
    start();
    adapter.plug();
    const std::string path = readSettingsOf(kAdapter);
    const auto version = [&] { return listed(kAdapter)["versions"]["base"]; };
    EXPECT_TRUE(eventually([&] { return version() == "1234"; }));
    adapter.spoil(HidSocketDevice::GetFeature, 3, HidSocketDevice::Failed);
    adapter.setFeature({3, 0x35, 0x12});
    EXPECT_TRUE(eventually([&] {
        api("devices/readsettings?" + path);
        EXPECT_FALSE(version().isNull());
        return version() == "1235";
    }));
}

/// Each change of a setting makes such a device report its versions, and the next change would wait.
TEST_F(LocalApiTest, AReportedVersionIsShownWithoutAQuestionThatIsNeverAnswered) {
    using namespace VirtualWq;
    constexpr int kBase = 0x0C18;
    VirtualWqDevice base(Model::base(), kBase);
    base.wq().addFault({.id = Id::kTuning});
    start();
    base.plug();
    ASSERT_TRUE(eventually([&] { return listed(kBase)["versions"].isMember("usb"); }));
    base.forget();
    EXPECT_TRUE(eventually([&] {
        base.hid().send({SecondGenerationPort::Versions, 7, 0, 52, 0});
        return listed(kBase)["versions"]["base"] == "7";
    }));
    EXPECT_EQ(std::ranges::count(base.requests(), Id::kTuning, &Packet::id), 0);
}

TEST_F(LocalApiTest, TheHeadsetBehindABaseIsListedAndFollowed) {
    constexpr int kBase = 0x0C18;
    constexpr int kChild = 0x0C19;
    constexpr VirtualWq::Address kChildAddress = 0x20000000;
    start();
    VirtualWqDevice base(VirtualWq::Model::base(), kBase);
    base.plug();
    const std::string path = readSettingsOf(kChild);
    EXPECT_EQ(listed(kBase)["kind"], "base");
    EXPECT_TRUE(eventually([&] { return listed(kChild)["battery"]["batteryPercent"].asInt() > 0; }));

    EXPECT_EQ(setting(path, "autoAnswerOnDon")["parent"], "wearingStateSensorEnabled");
    api("devices/setsetting?" + path + "&name=autoAnswerOnDon&value=true");
    EXPECT_TRUE(eventually([&] { return base.wq().value(0x0206, kChildAddress) == VirtualWq::Bytes{1}; }));

    base.wq().setValue(0x0206, {0}, kChildAddress);
    base.wq().sendEvent(0x0204, {0}, kChildAddress);
    EXPECT_TRUE(eventually([&] { return setting(path, "autoAnswerOnDon")["value"] == false; }));

    for (const auto& [level, percent] : {std::pair("battery 1", 25), std::pair("battery 3", 75)}) {
        base.type(level);
        EXPECT_TRUE(eventually([&] { return listed(kChild)["battery"]["shownValue"] == percent; })) << level;
    }
    base.type("headset off");
    EXPECT_TRUE(eventually([&] { return listed(kBase)["children"].empty(); }));
    EXPECT_TRUE(eventually([&] { return !listed(kBase).isMember("battery"); }));
    base.type("headset on");
    EXPECT_EQ(setting(readSettingsOf(kChild), "autoAnswerOnDon")["value"], false);
}

TEST_F(LocalApiTest, NobodyWaitsForTheAnswerOfAHeadsetThatIsSwitchedOff) {
    constexpr int kBase = 0x0C18;
    constexpr VirtualWq::Address kChildAddress = 0x20000000;
    start();
    VirtualWqDevice base(VirtualWq::Model::base(), kBase);
    base.plug();
    const std::string path = readSettingsOf(0x0C19), basePath = readSettingsOf(kBase);
    fast.reset();
    const auto wasAsked = [&](auto field, auto value) {
        return std::ranges::count(base.requests(), value, field) > 0;
    };
    base.wq().addFault({.address = kChildAddress});
    base.forget();
    api("devices/readsettings?" + path);
    ASSERT_TRUE(eventually([&] { return wasAsked(&VirtualWq::Packet::address, kChildAddress); }));
    api("devices/setsetting?" + basePath + "&name=ringToneVoip&value=sound3"); // it waits for its turn
    const auto begin = std::chrono::steady_clock::now();
    base.type("headset off");
    EXPECT_TRUE(eventually([&] { return listed(kBase)["children"].empty(); }));
    EXPECT_TRUE(eventually([&] { return wasAsked(&VirtualWq::Packet::type, VirtualWq::PerformCommand); }));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4)) << "a time-out takes 5 s";
}

TEST_F(LocalApiTest, SettingsBehindASilentBaseStayAndAreReadAfterwards) {
    constexpr int kChild = 0x0C19;
    start();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    const std::string path = readSettingsOf(kChild);
    const auto count = [&] { return api("devices/getallsettings?" + path)["settings"].size(); };
    const auto before = count();

    base.wq().addFault({.effect = VirtualWq::Fault::Silent});
    base.forget();
    api("devices/readsettings?" + path);
    ASSERT_TRUE(eventually([&] { return base.requests().size() >= 4; }));
    EXPECT_EQ(count(), before);
    base.type("battery 1");
    EXPECT_TRUE(eventually([&] { return !listed(kChild).isMember("battery"); }));

    base.wq().setValue(0x0206, {1}, 0x20000000);
    base.wq().clearFaults();
    EXPECT_TRUE(eventually([&] { return setting(path, "autoAnswerOnDon")["value"] == true; }));
    EXPECT_TRUE(eventually([&] { return listed(kChild)["battery"]["shownValue"] == 25; }));
    EXPECT_EQ(count(), before);

    base.wq().addFault({.effect = VirtualWq::Fault::Silent});
    const std::string names[] = {"autoAnswerOnDon", "wearingStateSensorEnabled"};
    for (const std::string& name : names)
        api("devices/setsetting?" + path + "&name=" + name + "&value=false");
    base.unplug();
    for (const std::string& name : names)
        EXPECT_EQ(api.takeChange("settingRefused")["name"], name);
}

TEST_F(LocalApiTest, AChangeIsWrittenBeforeTheSettingsHaveBeenReadAgain) {
    constexpr int kChild = 0x0C19;
    start();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    const std::string path = readSettingsOf(kChild);
    base.answerLate(std::chrono::milliseconds(200), {.type = VirtualWq::GetSetting});
    const auto count = [&](VirtualWq::MessageType type) {
        const auto requests = base.requests();
        return std::ranges::count(requests, type, &VirtualWq::Packet::type);
    };

    base.forget();
    api("devices/setsetting?" + path + "&name=autoAnswerOnDon&value=true");
    ASSERT_TRUE(eventually([&] { return count(VirtualWq::GetSetting) >= 5; }));
    api("devices/setsetting?" + path + "&name=autoAnswerOnDon&value=false");
    ASSERT_TRUE(eventually([&] { return count(VirtualWq::PerformCommand) >= 2; }));
    EXPECT_LT(count(VirtualWq::GetSetting), 15);
}

TEST(KnownModuleSettings, BothHalvesOfTheMuteReminderAgree) {
    const std::string mode = "vMutePromptInternalParent", seconds = "vMutePromptInternalValue";
    // clang-format off
    const struct { const char* before; std::string name; const char *value, *mode, *seconds; } cases[] = {
        {"600", mode,    "off",   "off",   "0"},
        {"600", mode,    "timed", "timed", "600"},
        {"0",   mode,    "timed", "timed", "900"},
        {"0",   seconds, "150",   "timed", "120"},
        {"600", seconds, "30",    "timed", "60"},
        {"600", seconds, "0",     "off",   "0"},
    };
    // clang-format on
    for (const auto& each : cases) {
        LocalApi::KnownModuleSettings known{LocalApi::KnownModuleSettings::State::Ready, {}};
        known.values[mode] = each.before == std::string("0") ? "off" : "timed";
        known.values[seconds] = each.before;
        LocalApi::Fields fields;
        fields.add("name=" + each.name + "&value=" + each.value);
        EXPECT_THAT(known.requestedChange(fields), testing::ElementsAre(testing::Pair(mode, each.mode),
                                                                        testing::Pair(seconds, each.seconds)))
            << each.name << "=" << each.value;
    }
}

} // namespace
