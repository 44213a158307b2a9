// labels: threads
// Changes of the configuration, with a real session manager and plug-ins.
#include "Api/Calls/CallID.h"
#include "Api/Calls/IUserPreference.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ISession.h"
#include "CallManager/Sessions/SessionManager.h"
#include "Config/ConfigurationManager.h"
#include "Utility/Files/FileReplacement.h"
#include "tests/CallManager/Sessions/PluginModules.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Threads.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::string_literals;

constexpr int32_t kRest = 2700; ///< a service

class Listener : public IConfigurationChangedListener {
public:
    void OnGeneralPreferencesChanged(const GeneralPreferences&) override { ++general; }
    void OnUserPreferencesChanged(const UserPreferenceConfig& preferences) override {
        ++user;
        defaultSoftphone = preferences.defaultSoftPhone.value;
    }
    void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override { ++plugins; }

    std::atomic<int> general = 0, user = 0, plugins = 0, defaultSoftphone = 0;
};

class ConfigurationUpdatesTest : public ::testing::Test {
protected:
    ~ConfigurationUpdatesTest() override { configuration.reset(); }

    /// A program that has started with these files and these plug-ins.
    void start(const std::string& defaults, const std::vector<int32_t>& pluginIds = {},
               const std::string& user = "") {
        files.write(files.defaultFile, defaults);
        if (!user.empty()) files.write(files.userFile, user);
        const auto folder = files.userFile.parent_path() / "plugins";
        std::filesystem::create_directories(folder);
        PluginModules::instance().modules.clear();
        module = &PluginModules::instance().add(TEST_PLUGINS, folder / "module.so");
        for (const int32_t id : pluginIds) {
            PluginModules::Entry& entry = module->entries.emplace_back(id);
            entry.initOnLoad = false;
            if (id == kRest) entry.type = L"Service";
        }

        configuration = std::make_unique<ConfigurationManager>();
        configuration->LoadConfiguration();
        configuration->Activate(&sessions, &sessions);
        configuration->Init();
        configuration->RegisterListener(&listener);
        sessions.SetPluginPaths({folder.wstring()});
        sessions.setOption(SM_OPTION_PLUGINS, 1);
    }
    IUserPreference& preference() {
        IUserPreference* found = nullptr;
        sessions.getUserPreference(&found);
        return *found;
    }
    UserPreferenceConfig stored() const {
        ConfigurationManager reader;
        reader.LoadConfiguration();
        return reader.GetUserPreferences();
    }

    const InstalledConfiguration files;
    SessionManager sessions{nullptr, nullptr};
    Listener listener;
    PluginModules::Module* module = nullptr;
    std::unique_ptr<ConfigurationManager> configuration;
};

TEST_F(ConfigurationUpdatesTest, FilesThenCloud) {
    start(R"({"clientMode": "XQ", "tenantToken": "s3cr3t"})", {},
          R"({"clientMode": "DFU", "accessTokenExpiration": 4102444800,
              "preferences": [{"smartLock": false}, {"kmtp": false, "locked": true}]})");
    const UserPreferenceConfig loaded = configuration->GetUserPreferences();
    EXPECT_EQ(configuration->GetClientMode(), CLIENT_MODE_XQ);
    EXPECT_TRUE(loaded.smartLock.value);
    EXPECT_TRUE(!loaded.kmtp.value && loaded.kmtp.locked);
    EXPECT_EQ(configuration->GetAuthInfo().accessTokenExpiration, 4102444800'000'000);

    EXPECT_TRUE(configuration->SetUserPreferences({{USER_PREF_SMART_LOCK, false, USER_PREF_LOCK}}));
    for (const UserPreferenceConfig& preferences : {configuration->GetUserPreferences(), stored()})
        EXPECT_TRUE(!preferences.smartLock.value && preferences.smartLock.locked);
    EXPECT_FALSE(preference().getSmartLock());
    EXPECT_EQ(listener.user, 1);
}

TEST_F(ConfigurationUpdatesTest, LockRules) {
    start(
        R"({"preferences": [{"smartHold": false, "locked": true}, {"callEnded": "Play", "locked": false}]})");
    UserPreferenceConfig changed = configuration->GetUserPreferences();
    changed.callEnded.value = "Pause"; // by the user
    changed.etvSoftphone.value = 3600;
    configuration->SetUserPreferences(changed, false);

    const LogCapture log(LogLevelWarn);
    EXPECT_TRUE(configuration->SetUserPreferences({
        {USER_PREF_AUTO_PRESENCE, true, USER_PREF_LOCK},
        {USER_PREF_SMART_HOLD, true, USER_PREF_UNLOCK},
        {USER_PREF_CALL_ENDED, "None"s, USER_PREF_UNLOCK},
        {USER_PREF_KMTP, false, USER_PREF_RETAIN},
        {USER_PREF_POLL_DELAY, int64_t(1) << 40, USER_PREF_LOCK},
        {USER_PREF_CALL_CONTROL, false, USER_PREF_LOCK},
        {USER_PREF_ETV_SOFTPHONE, "no id"s, USER_PREF_LOCK},
        {USER_PREF_DEFAULT_SOFTPHONE, 2100, USER_PREF_LOCK},
        {99, true, USER_PREF_LOCK},
    }));
    const UserPreferenceConfig result = configuration->GetUserPreferences();
    const auto expect = [](const auto& preference, const auto& value, bool locked) {
        EXPECT_EQ(preference.value, value);
        EXPECT_EQ(preference.locked, locked);
    };
    expect(result.autoPresence, true, true);
    expect(result.smartHold, true, false);
    expect(result.callEnded, "Pause", false);
    expect(result.kmtp, true, false);
    expect(result.pollDelay, int64_t(1) << 40, true);
    expect(result.callControl, true, false);
    expect(result.etvSoftphone, 3600, true);
    expect(result.defaultSoftPhone, 0, false);
    EXPECT_EQ(log.messages(), (std::vector<std::string>{
                                  "Default SP id is incorrect. User preferences will not be applied",
                                  "Malformed user pref request, id: 7",
                              }));
}

TEST_F(ConfigurationUpdatesTest, NothingChangesDuringACallUnlessForced) {
    start("{}");
    ISession* session = nullptr;
    ICallCommand* command = nullptr;
    ASSERT_EQ(sessions.registerSession(L"Softphone", &session), SM_RESULT_SUCCESS);
    session->getCallCommand(&command);
    Corvex::CallID call(1);
    command->outgoingCall(&call, nullptr, ToHeadset);

    UserPreferenceConfig preferences;
    preferences.smartHold.value = false;
    EXPECT_FALSE(configuration->SetUserPreferences(preferences, false));
    EXPECT_FALSE(configuration->SetUserPreferences({{USER_PREF_SMART_HOLD, false, USER_PREF_LOCK}}));
    EXPECT_FALSE(configuration->SetPluginConfig({}));
    EXPECT_TRUE(configuration->GetUserPreferences().smartHold.value);
    EXPECT_EQ(listener.user + listener.plugins, 0);
    EXPECT_TRUE(configuration->SetUserPreferences(preferences, true));
    EXPECT_FALSE(preference().getSmartHold());
    preferences.callControl.value = false;
    EXPECT_FALSE(configuration->SetUserPreferences(preferences, true));
    EXPECT_TRUE(configuration->GetCallControl()) << "it is still on";

    command->terminateCall(&call);
    command->Release();
    sessions.unregisterSession(session);
    session->Release();
}

TEST_F(ConfigurationUpdatesTest, ChangesAtTheSameTimeAllStay) {
    start("{}");
    std::optional<Corvex::FileReplacement> busyFolder(files.userFile.parent_path() / "other");
    const auto change = [&](auto member) {
        std::atomic<pid_t> thread = 0;
        auto isChanged = std::async(std::launch::async, [&, member] {
            UserPreferenceConfig preferences = configuration->GetUserPreferences();
            (preferences.*member).value = false;
            thread = gettid();
            return configuration->SetUserPreferences(preferences, true);
        });
        EXPECT_TRUE(eventually([&] { return isAsleep(thread); }));
        return isChanged;
    };
    std::future<bool> user = change(&UserPreferenceConfig::smartHold);
    std::future<bool> cloud = change(&UserPreferenceConfig::kmtp);
    busyFolder.reset();
    EXPECT_TRUE(user.get() && cloud.get());
    for (const UserPreferenceConfig& preferences : {configuration->GetUserPreferences(), stored()})
        EXPECT_TRUE(!preferences.smartHold.value && !preferences.kmtp.value);
}

/// As in an installation for firmware updates alone.
TEST_F(ConfigurationUpdatesTest, StoresChangesWithoutASessionManager) {
    start("{}");
    configuration->Exit();
    configuration->Activate(nullptr, nullptr);
    UserPreferenceConfig preferences = configuration->GetUserPreferences();
    preferences.kmtp.value = false;
    EXPECT_TRUE(configuration->SetUserPreferences(preferences, true));
    EXPECT_TRUE(configuration->SetPluginConfig({}));
    EXPECT_FALSE(stored().kmtp.value);
}

TEST_F(ConfigurationUpdatesTest, AppliesPluginSettings) {
    start(R"({"plugins": [{"pluginId": 9001, "enabled": true}, {"pluginId": 9002, "enabled": true},
                          {"pluginId": 9003, "name": "missing", "enabled": true, "locked": true}]})",
          {9001, 9002});
    {
        const LogCapture log(LogLevelWarn);
        configuration->Apply();
        EXPECT_EQ(log.count("Could not retrieve metadata for plugin: 9003"), 1);
    }
    EXPECT_TRUE(module->entries[0].runs() && module->entries[1].runs());
    const PluginInfo info = configuration->GetPluginConfig().at(9001);
    EXPECT_TRUE(info.hasMetadata && info.canBeDefault);
    EXPECT_EQ(info.pluginName, "Plug-in 9001");
    EXPECT_EQ(info.version, "3.25.1.2");
    EXPECT_FALSE(configuration->GetPluginConfig().contains(9003));

    EXPECT_TRUE(
        configuration->SetPluginConfig({{9002, false, true}, {9003, false, false}, {77, true, true}}));
    EXPECT_FALSE(module->entries[1].runs());
    EXPECT_EQ(listener.plugins, 1);

    // The file keeps the user's choice for a library that is missing today.
    ConfigurationManager restarted;
    restarted.LoadConfiguration();
    const auto plugins = restarted.GetPluginConfig();
    ASSERT_EQ(plugins.size(), 3u);
    EXPECT_TRUE(!plugins.at(9002).enabled && plugins.at(9002).locked);
    EXPECT_TRUE(plugins.at(9003).enabled && plugins.at(9003).locked);
}

TEST_F(ConfigurationUpdatesTest, LeavesPluginsAloneWithoutCallControl) {
    start(R"({"preferences": [{"callControl": false, "locked": true}],
              "plugins": [{"pluginId": 9001, "enabled": true}]})",
          {9001});
    configuration->Apply();
    EXPECT_TRUE(configuration->PluginUpdated({.pluginId = 9001}));
    EXPECT_FALSE(module->entries[0].runs());
}

TEST_F(ConfigurationUpdatesTest, CallControlSwitchedOnAgainWhileItStillGoesOffIsOn) {
    start(R"({"plugins": [{"pluginId": 9001, "enabled": true}]})", {9001});
    configuration->Apply();
    struct CallControlEvents : ISessionManagerEventsExt {
        void onPluginStateChanged(const PluginEventArgs&) override {}
        void onCallControlChanged(const bool& on) override { isOn = on; }
        void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {}
        std::atomic<bool> isOn = false;
    } events;
    sessions.regCbPluginEvents(&events);

    const UserPreferenceConfig on = configuration->GetUserPreferences();
    UserPreferenceConfig off = on;
    off.callControl.value = false;
    std::thread secondClick;
    module->entries[0].exit = [&] {
        if (secondClick.joinable()) return 0;
        secondClick = std::thread([&] { configuration->SetUserPreferences(on, true); });
        EXPECT_TRUE(eventually([&] { return events.isOn.load(); }));
        return 0;
    };
    configuration->SetUserPreferences(off, true);
    secondClick.join();
    module->entries[0].exit = nullptr;
    EXPECT_TRUE(configuration->GetCallControl());
    EXPECT_TRUE(events.isOn);
    EXPECT_TRUE(module->entries[0].runs());
    sessions.unregCbPluginEvents(&events);
}

TEST_F(ConfigurationUpdatesTest, TakesInAnUpdatedPlugin) {
    start(R"({"plugins": [{"pluginId": 9002, "name": "known", "enabled": false}]})", {9001, 9002});
    EXPECT_TRUE(configuration->PluginUpdated({.pluginId = 9001, .version = "1.0", .name = "new"}));
    EXPECT_TRUE(configuration->PluginUpdated({.pluginId = 9002, .name = "other"}));
    EXPECT_TRUE(configuration->PluginUpdated({.pluginId = 9003}));
    EXPECT_TRUE(module->entries[0].runs());
    EXPECT_FALSE(module->entries[1].runs());
    const auto plugins = configuration->GetPluginConfig();
    ASSERT_EQ(plugins.size(), 2u);
    EXPECT_EQ(plugins.at(9001).name, "new");
    EXPECT_EQ(plugins.at(9001).version, "3.25.1.2");
    EXPECT_EQ(plugins.at(9002).name, "known");
}

TEST_F(ConfigurationUpdatesTest, PluginUpdatedDuringAFirmwareUpdateRunsAtItsEnd) {
    start(R"({"plugins": [{"pluginId": 9002, "enabled": false}]})", {9001, 9002});
    sessions.onFirmwareUpdateStarting();
    EXPECT_TRUE(configuration->PluginUpdated({.pluginId = 9001}));
    EXPECT_FALSE(module->entries[0].runs());
    EXPECT_TRUE(configuration->GetPluginConfig().contains(9002));
    sessions.onFirmwareUpdateEnded();
    EXPECT_TRUE(module->entries[0].runs());
    ASSERT_EQ(configuration->GetPluginConfig().size(), 2u);
    EXPECT_EQ(configuration->GetPluginConfig().at(9001).version, "3.25.1.2");
}

TEST_F(ConfigurationUpdatesTest, FirstActiveSoftphoneBecomesTheDefault) {
    start(R"({"plugins": [{"pluginId": 2700, "enabled": true}, {"pluginId": 4300, "enabled": true},
                          {"pluginId": 3600, "enabled": true}]})",
          {kRest, 4300, 3600});
    module->entries[0].init = [](ISessionManager* manager, auto) {
        return manager->setPluginStatus(kRest, PLUGIN_STATE_ACTIVE);
    };
    configuration->Apply();
    EXPECT_TRUE(configuration->GetPluginConfig().at(kRest).active);
    EXPECT_EQ(configuration->GetUserPreferences().defaultSoftPhone.value, 0);

    for (const int32_t id : {4300, 3600})
        sessions.setPluginStatus(id, PLUGIN_STATE_ACTIVE);
    EXPECT_EQ(listener.defaultSoftphone, 4300);
    EXPECT_EQ(preference().getDefaultSoftphone(), 4300);

    // It is none that a user could choose, and yet he can go on changing his preferences.
    UserPreferenceConfig preferences = configuration->GetUserPreferences();
    preferences.smartHold.value = false;
    EXPECT_TRUE(configuration->SetUserPreferences(preferences, false));
    preferences.defaultSoftPhone.value = 2100;
    EXPECT_FALSE(configuration->SetUserPreferences(preferences, false));
    EXPECT_FALSE(configuration->GetUserPreferences().smartHold.value);
}

TEST_F(ConfigurationUpdatesTest, FollowsPluginStates) {
    start(R"({"plugins": [{"pluginId": 2800}]})");
    const auto report = [&](int32_t id, int32_t state) {
        configuration->onPluginStateChanged({id, state});
        return configuration->GetPluginConfig().at(2800);
    };
    PluginInfo info = report(2800, PLUGIN_STATE_ACTIVE);
    EXPECT_TRUE(info.loaded && info.active);
    EXPECT_EQ(stored().defaultSoftPhone.value, 0) << "2100 is not for the file";
    EXPECT_EQ(configuration->GetUserPreferences().defaultSoftPhone.value, 2100);
    EXPECT_EQ(info.status, "offline");
    EXPECT_EQ(report(2800, PLUGIN_STATE_ONLINE).status, "Online");
    EXPECT_EQ(report(2800, PLUGIN_STATE_OFFLINE).status, "Offline");
    info = report(2800, PLUGIN_STATE_INACTIVE);
    EXPECT_FALSE(info.loaded || info.active);
    EXPECT_EQ(listener.plugins, 4);
    report(2800, PLUGIN_STATE_PROCESSED);
    report(2800, PLUGIN_STATE_UNLOADED);
    const LogCapture log(LogLevelWarn);
    report(77, PLUGIN_STATE_ACTIVE);
    EXPECT_EQ(log.count("Plugin State changed: unknown plugin, id = 77"), 1);
    EXPECT_EQ(listener.plugins, 4);
}

TEST_F(ConfigurationUpdatesTest, PolicyNamesStayInMemory) {
    start("{}");
    configuration->SetPolicyName(UPDATE_POLICY_TYPE_0, "software", -1);
    configuration->SetPolicyName(UPDATE_POLICY_TYPE_2, "firmware", 0xAB12);
    configuration->SetPolicyName(UPDATE_POLICY_TYPE_2, "nowhere", -1);
    const ActivePoliciesNames names = configuration->GetPolicyNames();
    EXPECT_EQ(names.type0, "software");
    EXPECT_EQ(names.type2, (std::map<int32_t, std::string>{{0xAB12, "firmware"}}));
    EXPECT_FALSE(std::filesystem::exists(files.userFile));
}

/// Settings, plug-in reports and listeners that ask back, all at once.
TEST_F(ConfigurationUpdatesTest, ManyThreads) {
    start(R"({"plugins": [{"pluginId": 9001, "enabled": true}, {"pluginId": 9002, "enabled": true}]})",
          {9001, 9002});
    struct AskingListener : Listener {
        explicit AskingListener(ConfigurationManager& manager) : configuration(manager) {}
        void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override {
            asked += configuration.GetPluginConfig().size();
        }
        ConfigurationManager& configuration;
        std::atomic<size_t> asked = 0;
    } asking(*configuration);
    configuration->RegisterListener(&asking);

    constexpr int kRounds = 30;
    const auto repeat = [](auto work) {
        return std::thread([work] {
            for (int round = 0; round < kRounds; ++round)
                work(round);
        });
    };
    std::thread threads[] = {
        repeat([&](int round) {
            configuration->SetPluginConfig({{9001, round % 2 == 0, false}});
        }),
        repeat([&](int round) {
            sessions.setPluginStatus(9002, round % 2 ? PLUGIN_STATE_ONLINE : PLUGIN_STATE_ACTIVE);
        }),
        repeat([&](int) { configuration->Apply(); }),
        repeat([&](int round) { configuration->SetAuthInfo({.authToken = std::to_string(round)}); }),
    };
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_GT(asking.asked, 0u);
    configuration->UnregisterListener(&asking);

    ConfigurationManager restarted;
    restarted.LoadConfiguration();
    EXPECT_EQ(restarted.GetAuthInfo().authToken, std::to_string(kRounds - 1));
    EXPECT_FALSE(restarted.GetPluginConfig().at(9001).enabled);
}

} // namespace
