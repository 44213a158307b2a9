// The configuration's files: what is read from which, how they are merged, and that no write can break one.
#include "Base/JsonSerializer.h"
#include "Config/ConfigurationFormat.h"
#include "Config/ConfigurationManager.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <memory>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <vector>

namespace {

namespace fs = std::filesystem;

unsigned rights(const fs::path& path) {
    return static_cast<unsigned>(fs::status(path).permissions());
}

class ConfigurationFilesTest : public ::testing::Test {
protected:
    /// A manager as after a start with these files.
    std::unique_ptr<ConfigurationManager> load(const std::string& defaults, const std::string& user) {
        if (!defaults.empty()) files.write(files.defaultFile, defaults);
        if (!user.empty()) files.write(files.userFile, user);
        return load();
    }
    static std::unique_ptr<ConfigurationManager> load() {
        auto manager = std::make_unique<ConfigurationManager>();
        manager->LoadConfiguration();
        return manager;
    }

    const InstalledConfiguration files;
};

TEST_F(ConfigurationFilesTest, RunsWithoutAnyFile) {
    const LogCapture log(LogLevelInfo);
    const auto manager = load();
    EXPECT_EQ(manager->GetClientMode(), CLIENT_MODE_XQPRO);
    EXPECT_TRUE(manager->GetCallControl());
    EXPECT_EQ(manager->GetUserPreferences().logLevel.value, "verbose");
    EXPECT_TRUE(manager->GetUserPreferences().keepLinkUp.wireless);
    for (const char* line :
         {"Could not load default configuration", "No user configuration found. Using defaults.",
          "No auth token found in configuration files"})
        EXPECT_EQ(log.count(line), 1) << line;
    EXPECT_FALSE(fs::exists(files.userFile) || fs::exists(files.defaultFile));
}

TEST_F(ConfigurationFilesTest, AdministratorDecidesWhatIsHis) {
    const auto manager = load(R"({
        "clientMode": "dfu", // as an administrator writes it
        "tenantType": "Enterprise", "tenantId": "ours", "networkShare": "smb://server/updates",
        "reauthRetryPeriod": 60, "systemId": "machine", "enableCitrix": true,
        "ldapRecord": {"server": "ldap", "port": 636, "ssl": true, "attributes": ["mail", "sn"]},
        "preferences": [{"autoPresence": true, "locked": true}],
        "plugins": [{"pluginId": 1000, "name": "default"}, {"pluginId": 3600, "name": "default"}]})",
                              R"({
        "clientMode": "XQ", "networkShare": "smb://mine", "ldapRecord": {"server": "mine"},
        "reauthRetryPeriod": 1, "tenantId": "theirs", "systemId": "copied", "primaryDevice": "0xab12",
        "plugins": [{"pluginId": 3600, "name": "user", "enabled": true}]})");
    EXPECT_EQ(manager->GetClientMode(), CLIENT_MODE_DFU);
    const ServerInfo server = manager->GetServerInfo();
    EXPECT_EQ(server.tenantType, TENANT_TYPE_ENTERPRISE);
    EXPECT_EQ(server.defaultTenantId, "ours");
    EXPECT_EQ(server.currentTenantId, "theirs");
    EXPECT_EQ(server.networkShare, "smb://server/updates");
    const LDAPInfo ldap = manager->GetLDAPInfo();
    EXPECT_EQ(ldap.server, "ldap");
    EXPECT_EQ(ldap.port, 636);
    EXPECT_EQ(ldap.attributes, (std::vector<std::string>{"mail", "sn"}));
    EXPECT_EQ(manager->GetSystemID(), "machine");

    const GeneralPreferences general = manager->GetGeneralPreferences();
    EXPECT_EQ(general.reauthRetryPeriod, 60);
    EXPECT_EQ(general.primaryDevice, 0xAB12u);
    EXPECT_FALSE(general.enableCitrix) << "a user's file without a key means the built-in default";
    EXPECT_FALSE(manager->GetUserPreferences().autoPresence.value);

    const auto plugins = manager->GetPluginConfig();
    ASSERT_EQ(plugins.size(), 2u);
    EXPECT_EQ(plugins.at(1000).name, "default");
    EXPECT_EQ(plugins.at(3600).name, "user");
}

TEST_F(ConfigurationFilesTest, BrokenFilesCountAsNoneAndAreKept) {
    const LogCapture log;
    const std::string broken = R"({"preferences": [{"autoPresence": false, "locked")";
    const auto manager = load(R"({"preferences": [{"autoPresence": true, "locked": true}]})", broken);
    EXPECT_TRUE(manager->GetUserPreferences().autoPresence.value);
    EXPECT_EQ(log.count("No user configuration found. Using defaults."), 1);
    for (int repetition = 0; repetition < 2; ++repetition)
        manager->SetAuthInfo({.authToken = "token"});
    EXPECT_EQ(files.read(files.userFile.string() + ".broken"), broken);
    EXPECT_EQ(rights(files.userFile.string() + ".broken"), 0600u);

    // What cannot even be copied, as another user's file, is moved.
    std::filesystem::remove(files.userFile.string() + ".broken");
    std::filesystem::remove(files.userFile);
    std::filesystem::create_directories(files.userFile / "folder");
    manager->SetAuthInfo({.authToken = "token"});
    EXPECT_TRUE(std::filesystem::is_regular_file(files.userFile));
    EXPECT_TRUE(std::filesystem::exists(files.userFile.string() + ".broken/folder"));
}

TEST_F(ConfigurationFilesTest, TakesOnlyPreferencesOfTheRightKind) {
    UserPreferenceConfig expected;
    expected.smartHold = {false, true};
    expected.kmtp = {false, false};
    expected.defaultSoftPhone = {0, true};
    expected.etvSoftphone = {3600, false};
    const UserPreferenceConfig read = load("", R"({"preferences": [
        {"autoPresence": "yes", "locked": false},
        {"smartLock": false},
        {"smartHold": false, "locked": true},
        {"kmtp": true, "locked": true}, {"kmtp": false, "locked": false},
        {"defaultSoftPhone": 2100, "locked": true},
        {"etvSoftphone": 3600, "playGreeting": true, "locked": false},
        {"pollDelay": 2147483648, "locked": false},
        {"pollDelay": 1.5, "locked": false},
        7, null]})")
                                          ->GetUserPreferences();
    const auto text = [](const UserPreferenceConfig& preferences) {
        Configuration configuration;
        configuration.userPreferences = preferences;
        JsonSerializer document;
        CreateRawCommonConfig(configuration, document);
        return document.serialize();
    };
    EXPECT_EQ(text(read), text(expected));
}

TEST_F(ConfigurationFilesTest, StoresTheUsersConfigurationForHimAlone) {
    files.write(files.userFile, "{}");
    fs::permissions(files.userFile, fs::perms(0644));
    fs::permissions(files.userFile.parent_path(), fs::perms(0755));
    const auto manager = load(R"({"tenantId": "first"})", "");
    EXPECT_EQ(rights(files.userFile), 0600u);
    EXPECT_EQ(rights(files.userFile.parent_path()), 0700u);

    fs::remove_all(files.userFile.parent_path()); // while the program runs
    AuthInfo auth{.authToken = "token", .accessTokenExpiration = 4102444800'999'999, .apiEndpoint = "Zürich"};
    manager->SetAuthInfo(auth);
    manager->SetGeneralPreferences({.primaryDevice = 0xF0000001, .refreshPeriod = 7});
    EXPECT_EQ(rights(files.userFile), 0600u);
    const std::string text = files.read(files.userFile);
    for (const char* line : {"\n\t\"accessTokenExpiration\" : 4102444800,\n",
                             "\n\t\"apiEndpoint\" : \"Zürich\",\n", "\n\t\"primaryDevice\" : \"F0000001\",\n",
                             "\n\t\t\t\"autoPresence\" : false,\n\t\t\t\"locked\" : "})
        EXPECT_NE(text.find(line), std::string::npos) << line << text;

    // The tokens stay those of the tenant that gave them.
    const auto moved = load(R"({"tenantId": "second"})", "");
    moved->SetUserPreferences(moved->GetUserPreferences(), true);
    const auto restarted = load();
    EXPECT_EQ(restarted->GetServerInfo().defaultTenantId, "second");
    EXPECT_EQ(restarted->GetServerInfo().currentTenantId, "first");
    EXPECT_EQ(restarted->GetAuthInfo().accessTokenExpiration, 4102444800'000'000);
    EXPECT_EQ(restarted->GetGeneralPreferences().primaryDevice, 0xF0000001u);
}

TEST_F(ConfigurationFilesTest, TokensAndTheSettingsIdCountOnlyForTheServerThatGaveThem) {
    const std::string one = R"({"tenantId": "ours", "authUrl": "https://one"})";
    const std::string two = R"({"tenantId": "ours", "authUrl": "https://two"})";
    EXPECT_TRUE(
        load(one, R"({"tenantId": "ours", "authToken": "old"})")->GetServerInfo().isOfConfiguredTenant())
        << "an earlier version has not named the server";
    const auto first = load(one, "");
    first->SetAuthInfo({.authToken = "first"});
    first->SetSoftwareSettingsId("A");
    EXPECT_FALSE(load(two, "")->GetServerInfo().isOfConfiguredTenant());
    EXPECT_TRUE(load(one, "")->GetServerInfo().isOfConfiguredTenant());

    load(two, "")->SetSoftwareSettingsId("B");
    const ServerInfo server = load()->GetServerInfo();
    EXPECT_TRUE(server.isOfConfiguredTenant());
    EXPECT_EQ(server.softwareSettingsId + server.authInfo.authToken, "B");
    load(one, "")->SetSoftwareSettingsId("C");
    EXPECT_TRUE(load()->GetServerInfo().isOfConfiguredTenant()) << "the file has no tokens by now";
}

TEST_F(ConfigurationFilesTest, StoresTheAdministratorsPartInTheDefaultFile) {
    const auto manager = load(R"({"clientMode": "XQ", "systemId": "old"})", R"({"systemId": "user"})");
    fs::permissions(files.defaultFile, fs::perms(0640));
    EXPECT_TRUE(manager->SetSystemID(L"new"));
    EXPECT_TRUE(manager->SetLDAPInfo({.server = "ldap", .attributes = {"mail"}}));
    manager->SetNetworkShare("smb://server/share");
    manager->ChangeSoundscapeDefaultTheme("Rain.wav");
    EXPECT_EQ(rights(files.defaultFile), 0640u);

    const auto restarted = load();
    EXPECT_EQ(restarted->GetClientMode(), CLIENT_MODE_XQ);
    EXPECT_EQ(restarted->GetSystemID(), "new");
    EXPECT_EQ(restarted->GetLDAPInfo().attributes, std::vector<std::string>{"mail"});
    EXPECT_EQ(restarted->GetServerInfo().networkShare, "smb://server/share");
    EXPECT_EQ(files.read(files.userFile), R"({"systemId": "user"})");

    const auto written = fs::last_write_time(files.defaultFile);
    manager->ChangeSoundscapeDefaultTheme("Rain.wav");
    EXPECT_EQ(fs::last_write_time(files.defaultFile), written);

    fs::remove_all(files.defaultFile.parent_path());
    const LogCapture log(LogLevelError);
    EXPECT_FALSE(manager->SetSystemID(L"newer"));
    EXPECT_FALSE(manager->SetLDAPInfo({}));
    EXPECT_EQ(log.lines().size(), 2u);
    EXPECT_EQ(manager->GetSystemID(), "newer") << "the change holds until the end of the program";
}

TEST_F(ConfigurationFilesTest, SavingKeepsWhatOthersHaveWrittenMeanwhile) {
    const auto desktop = load(R"({"tenantId": "old", "authUrl": "https://old"})",
                              R"({"authToken": "first", "apiEndpoint": "one"})");
    const auto unattended = load();
    const auto turnOn = [](IConfigurationManager& manager, UserPrefId id) {
        manager.SetUserPreferences({{id, true, USER_PREF_LOCK}});
    };
    unattended->SetAuthInfo({.authToken = "second", .apiEndpoint = "two"});
    turnOn(*unattended, USER_PREF_AUTO_PRESENCE);
    files.write(files.defaultFile, R"({"tenantId": "new", "note": "by hand"})");

    turnOn(*desktop, USER_PREF_PLAY_GREETING);
    desktop->SetNetworkShare("/updates");
    const auto next = load();
    EXPECT_EQ(next->GetAuthInfo().authToken, "second");
    EXPECT_TRUE(next->GetUserPreferences().autoPresence.value);
    EXPECT_TRUE(next->GetUserPreferences().playGreeting.value);
    EXPECT_EQ(next->GetServerInfo().networkShare, "/updates");
    EXPECT_EQ(next->GetServerInfo().defaultTenantId, "new");
    EXPECT_EQ(next->GetServerInfo().authUrl, "");
    EXPECT_THAT(files.read(files.defaultFile), testing::HasSubstr("by hand"));

    desktop->SetAuthInfo({.authToken = "third", .apiEndpoint = "one"});
    EXPECT_EQ(load()->GetAuthInfo().apiEndpoint, "one") << "a token stays with its endpoint";
}

TEST_F(ConfigurationFilesTest, LogsNoSecrets) {
    const LogCapture log;
    const auto manager = load(
        R"({"clientMode": "DFU", "tenantToken": "s3cr3t", "networkShare": "smb://me:s3cr3t@server/share",
            "authUrl": "https://me:s3cr3t@cloud/auth"})",
        "");
    manager->SetAuthInfo({.authToken = "s3cr3t",
                          .refreshToken = "s3cr3t",
                          .endUserEndpoint = "https://me:s3cr3t@user",
                          .loggingEndpoint = "https://me:s3cr3t@log"});
    manager->SetLDAPInfo({.server = "me:s3cr3t@directory"});
    std::string configuration;
    for (const std::string& message : log.messages()) {
        EXPECT_EQ(message.find("s3cr3t"), std::string::npos) << message;
        if (message.starts_with("Configuration is:\nclientMode = pro\n")) configuration = message;
    }
    for (const char* line : {"\ttenantToken = <set>\n", "\tnetworkShare = smb://server/share\n",
                             "\tauthUrl = https://cloud/auth\n", "\tagentAuduioControls = false\n"})
        EXPECT_NE(configuration.find(line), std::string::npos) << line << configuration;
}

TEST_F(ConfigurationFilesTest, KillWhileSavingLeavesAWholeFile) {
    const auto token = [](int number) { return std::string(50'000 + number % 7 * 1000, 'x'); };
    const auto manager = load();
    for (int round = 0; round < 200; ++round) {
        int saves[2];
        ASSERT_EQ(pipe(saves), 0);
        const pid_t child = fork();
        if (child == 0)
            for (int count = 0;; ++count) {
                manager->SetAuthInfo({.authToken = token(count)});
                if (write(saves[1], "", 1) != 1) _exit(1);
            }
        char saved;
        ASSERT_EQ(read(saves[0], &saved, 1), 1);
        std::this_thread::sleep_for(std::chrono::microseconds(round * 37 % 2000));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        close(saves[0]);
        close(saves[1]);
        const JsonDeSerializer file(files.read(files.userFile));
        std::string stored;
        file.getValue("authToken", stored);
        ASSERT_TRUE(file.isSound() && stored.size() >= token(0).size()) << "round " << round;
    }
}

TEST_F(ConfigurationFilesTest, ShippedDefaultFile) {
    const fs::path resources = fs::path(__FILE__).parent_path() / "../../Resources";
    const auto manager = load(files.read(resources / "Tessel.config"), "");
    EXPECT_EQ(manager->GetClientMode(), CLIENT_MODE_XQ);
    EXPECT_TRUE(manager->GetPluginConfig().at(3600).enabled);
    EXPECT_EQ(manager->GetUserPreferences().logLevel.value, "medium");
    EXPECT_FALSE(manager->GetUserPreferences().logLevel.locked);
}

TEST(ConfigurationTexts, NamesOfValues) {
    EXPECT_STREQ(GetClientModeStr(CLIENT_MODE_XQPRO), "XQPRO");
    EXPECT_STREQ(GetTenantTypeStr(static_cast<TenantType>(7)), "consumer");
    EXPECT_EQ(GetTesselLogLevel("verbose"), TesselLogLevelVerbose);
    EXPECT_EQ(GetTesselLogLevel("Verbose"), TesselLogLevelUnknown);
}

} // namespace
