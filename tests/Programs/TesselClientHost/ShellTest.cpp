// labels: threads
// The start-up, the menu handler and the request handlers, without a display.
#include "Api/Updates/ISilentUpdater.h"
#include "Base/TypeConverter.h"
#include "Platform/ChildProcess.h"
#include "Platform/Processes.h"
#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"
#include "Programs/TesselClientHost/Bridge/Navigation.h"
#include "Programs/TesselClientHost/Bridge/RestLogger.h"
#include "Programs/TesselClientHost/Startup/InstallerList.h"
#include "Programs/TesselClientHost/Startup/Roles.h"
#include "Programs/TesselClientHost/Startup/UpdateShield.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Programs/TesselClientHost/RecordingWindow.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <json/json.h>
#include <optional>
#include <sstream>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace ClientHost;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
}

std::string read(const fs::path& file) {
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

Json::Value json(const std::string& text) {
    Json::Value value;
    EXPECT_TRUE(Json::Reader().parse(text, value)) << text;
    return value;
}

CommandLine commandLine(std::vector<const char*> arguments) {
    arguments.insert(arguments.begin(), "program");
    return {int(arguments.size()), arguments.data()};
}

class Shell : public testing::Test, public RecordingWindow {
protected:
    void install(const std::string& choices) {
        write(list, "<?xml version=\"1.0\"?>\n<!DOCTYPE plist PUBLIC \"-\" \"plist.dtd\">\n<plist><dict>" +
                        choices + "</dict></plist>");
        applyInstallerList("/opt/100% $ure/Corvex Atrium");
        EXPECT_FALSE(fs::exists(list));
    }

    const TemporaryHome home;
    const Corvex::InstalledProgram installed{home.path() / "Corvex Atrium"};
    const fs::path resources =
        home.path() / "Corvex Atrium/Contents/Frameworks/Tesselkit.framework/Resources";
    const fs::path maker = home.path() / "Library/Application Support/Corvex";
    const fs::path list = maker / "cvxatrium_install.plist";
    bool isUpdating = false;
    MenuHandler menu{*this, [this] { return isUpdating; }};
};

TEST_F(Shell, TheInstallersNoReachesBothFilesAndChangesNothingElse) {
    const fs::path userFile = maker / "Corvex Atrium/Corvex/TesselUser.config";
    write(resources / "Tessel.config", R"({"metricsFilter": true, "tenantId": "é"})");
    write(userFile,
          "{\"authToken\": \"t\", \"preferences\": [{\n\"kmtp\" : true,\n\"locked\" : true}, {\"a\": 1}]}");
    install(
        "<!-- <key>ALLOW_METRICS</key><true/> --><key>ALLOW_METRICS</key>\n<false/><key>Other</key><true/>");
    EXPECT_EQ(
        json(read(resources / "Tessel.config")),
        json(
            R"({"metricsFilter": false, "tenantId": "é", "preferences": [{"kmtp": false, "locked": false}]})"));
    EXPECT_EQ(json(read(userFile)),
              json(R"({"authToken": "t", "preferences": [{"kmtp": false, "locked": true}, {"a": 1}]})"));

    write(userFile, "{broken");
    install("<key>ALLOW_METRICS</key><true/>");
    EXPECT_EQ(read(userFile), "{broken");
    fs::remove(userFile);
    fs::create_directory(userFile);
    install("<key>ALLOW_METRICS</key><true/>");
    EXPECT_TRUE(fs::is_directory(userFile));
    install("<key>ALLOW_METRICS</key><false/><<");
    EXPECT_EQ(json(read(resources / "Tessel.config"))["metricsFilter"], true);
}

TEST_F(Shell, TheInstallersNoReachesTheUserWhoCannotWriteTheDefaultFile) {
    const std::string original =
        R"({"tenantToken": "t", "preferences": [{"kmtp": true, "locked": false}, {"logLevel": "low", "locked": true}]})";
    write(resources / "Tessel.config", original);
    fs::create_directory(resources / "Tessel.config.new"); // stands in the way of the new file
    install("<key>ALLOW_METRICS</key><false/>");
    EXPECT_EQ(read(resources / "Tessel.config"), original);
    EXPECT_EQ(
        json(read(maker / "Corvex Atrium/Corvex/TesselUser.config")),
        json(R"({"preferences": [{"kmtp": false, "locked": false}, {"logLevel": "low", "locked": true}]})"));
}

TEST_F(Shell, TheLoginItemFollowsTheInstaller) {
    const fs::path entry = home.path() / ".config/autostart/corvex-atrium.desktop";
    install("<key>ENABLE_LOGIN_ITEM</key><true/>");
    install("<key>ALLOW_METRICS</key><false/>");
    EXPECT_THAT(read(entry), HasSubstr(R"(Exec="/opt/100%% \\$ure/Corvex Atrium" -min)"));
    install("<key>ENABLE_LOGIN_ITEM</key><false/>");
    EXPECT_FALSE(fs::exists(entry));
}

TEST_F(Shell, TheSwitchesChooseTheArchiveAndItsLog) {
    struct Updater final : ISilentUpdater {
        void Init(const char* log) override { calls += std::string("log=") + log; }
        void Execute(const char* folder) override { calls += std::string(" from=") + folder; }
        void Exit() override { calls += " exit"; }
        std::string calls;
    };
    const std::string file = home.path() / "a.zip", archive = "-archive=" + file;
    write(file, "in place of its folder");
    // clang-format off
    const std::pair<std::vector<const char*>, std::string> cases[] = {
        {{"-archive=/a=b"},                      "log= from=/a=b exit"},
        {{"--archive=/a", "-logdfu"},            "log=/a from=/a exit"},
        {{"-logdfu=/l", "stray", "-archive=/a"}, "log=/l from=/a exit"},
        {{archive.c_str(), "-logdfu"},           "log=" + home.path().string() + " from=" + file + " exit"},
    };
    // clang-format on
    for (const auto& [arguments, calls] : cases) {
        Updater updater;
        updateFromArchive(updater, commandLine(arguments));
        EXPECT_EQ(updater.calls, calls);
    }
    EXPECT_EQ(commandLine({"-language=fr-FR"}).language(), "fr-FR");
    EXPECT_EQ(commandLine({"-language"}).language(), "");
}

TEST_F(Shell, ACopyThatDoesNotQuitIsKilledOnlyAfterItsUpdate) {
    // The test's own program plays the running copy, which ignores SIGTERM and updates until a file appears.
    if (const char* const folder = getenv("PLAY_UPDATING_COPY")) {
        Platform::blockEndSignals();
        UpdateShield shield(nullptr);
        shield.onFirmwareUpdateStarting();
        write(fs::path(folder) / "updating", "");
        ASSERT_TRUE(patiently([&] { return fs::exists(fs::path(folder) / "finish"); }));
        shield.onFirmwareUpdateEnded();
        fs::remove_all(home.path());
        std::this_thread::sleep_for(1min);
        return;
    }
    const fs::path copy = home.path() / home.path().filename();
    const fs::path self = fs::read_symlink("/proc/self/exe");
    fs::copy(self, copy);
    const std::string libraries = self.parent_path() / "../Corvex Atrium/Contents/Frameworks";
    const std::string user =
        getuid() == 0 ? "nobody" : std::to_string(getuid()); // root ends all users' copies
    fs::permissions(home.path(), fs::perms::all);
    const auto running = Platform::ChildProcess::start(
        "setpriv",
        {"--reuid", user, "--pdeathsig", "KILL", "env", "PLAY_UPDATING_COPY=" + home.path().string(),
         "LD_LIBRARY_PATH=" + libraries, copy, "--gtest_filter=*.ACopyThatDoesNotQuit*"});
    ASSERT_TRUE(patiently([&] { return fs::exists(home.path() / "updating"); }));

    const Platform::FasterClock clock(50);
    auto closing = std::async(std::launch::async, CloseOrKillRunningAtrium, copy.filename().string());
    Platform::sleepFor(1min);
    EXPECT_TRUE(running->isRunning());
    write(home.path() / "finish", "");
    closing.get();
    ASSERT_TRUE(eventually([&] { return !running->isRunning(); }));
    EXPECT_EQ(running->exitCode(), SIGKILL);
}

TEST_F(Shell, AFirmwareUpdateLeavesOnlyTheUpdatePage) {
    write(resources / "Tessel.prop", "supportHost=help.example\n");
    const auto useMenu = [&] {
        done.clear();
        menu.ShowAboutAtriumPage();
        menu.ShowAboutPageWithPid(0x02EE);
        menu.OnSupport();
        menu.ShowUpdatePage();
        menu.OnQuit();
        return done;
    };
    const std::string updatePage = R"(EngineAPI.fireCommand("showUpdatepage");)";
    EXPECT_THAT(useMenu(),
                ElementsAre("front", R"(EngineAPI.fireCommand("showAboutAtrium");)", "front",
                            R"(EngineAPI.fireCommand("showDeviceAboutWithPid", 750);)",
                            R"(EngineAPI.fireCommand("navigate", "exthttp://help.example/us/support/");)",
                            "front", updatePage, "close"));
    isUpdating = true;
    EXPECT_THAT(useMenu(), ElementsAre("front", updatePage));
}

TEST_F(Shell, TextsWaitForThePageOrForTheEnd) {
    auto waiting = std::async(std::launch::async, [&] { return menu.GetString("battery-Charging"); });
    EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout);
    menu.releaseWaiters();
    EXPECT_EQ(waiting.get(), L"Charging");

    menu.setMenuStrings(json(R"({"menuQuit": "Schließen", "menuAbout": {}, "other": "x"})"));
    EXPECT_EQ(menu.GetString("menuQuit"), L"Schließen");
    for (const char* key : {"menuAbout", "menuQuitApp", "other"})
        EXPECT_EQ(menu.GetString(key), L"") << key;
}

TEST_F(Shell, RestAnswersKeepTheirLettersUpToTheLimit) {
    struct Api final : ITesselRestAPI {
        RTResult Execute(const wchar_t* target, ITesselPostData* body, wchar_t* out, int size) override {
            char start[4] = {};
            size_t length = 3;
            if (body) body->GetElement(0, length, start);
            asked = target + std::wstring(body ? L" " : L"") + std::wstring(start, start + strlen(start));
            if (answer.size() >= size_t(size)) return RT_RESULT_ANSWER_TOO_LONG;
            out[answer.copy(out, answer.size())] = 0;
            return RT_RESULT_SUCCESS;
        }
        void setPageOpener(std::function<void()>) override {}
        std::wstring asked;
        std::wstring answer = L"é" + std::wstring(16382, 'x');
    } api;
    CRestHandler handler([&] { return &api; });
    EXPECT_EQ(handler.ProcessRequest({"http://any:1/tesselapi/a/b?x=%20/?#end", {"abcdef"}}),
              utf8(api.answer));
    EXPECT_EQ(api.asked, L"/tesselapi/a/b?x=%20/? abc");
    api.answer += 'x';
    EXPECT_EQ(handler.ProcessRequest({"file:///tesselapi/a/b?"}), "");
    EXPECT_EQ(api.asked, L"/tesselapi/a/b");
    EXPECT_EQ(CRestHandler([] { return nullptr; }).ProcessRequest({"file:///tesselapi/a/b"}), std::nullopt);
}

TEST_F(Shell, ExternalAddresses) {
    // clang-format off
    const std::pair<const char*, std::optional<std::string>> cases[] = {
        {"exthttp://a.example/exthttp?to=exthttps", "http://a.example/exthttp?to=exthttps"},
        {"exthttps://a.example/b%20%C3%A9",         "https://a.example/b %C3%A9"},
        {"exthttp://a.example/?sig=a%2Bb%26c%25",   "http://a.example/?sig=a%2Bb%26c%25"},
        {"mailto://ann@a.example",                  "mailto:ann@a.example"},
        {"tel://123",                               "tel:123"},
        {"tel:%2B123",                              "tel:+123"},
        {"https://a.example/exthttp:",              std::nullopt},
    };
    // clang-format on
    for (const auto& [url, opened] : cases)
        EXPECT_EQ(externalAddress(url), opened);
}

TEST_F(Shell, APageErrorNamesItsFrames) {
    const PageError error{
        "Oh", "file:///a.js", 3, 7,
        "Error: Oh\n    at f (file:///a.js:3:7)\n    at Array.map (<anonymous>)\n    at file:///b.js:1:2"};
    EXPECT_EQ(error.text(), " JS EXCEPTION: Oh at file:///a.js line 3 pos 7\n JS STACK TRACE \n"
                            " SCRIPT: file:///a.js FN: f LINE: 3 COLUMN: 7\n"
                            " SCRIPT: file:///b.js FN:  LINE: 1 COLUMN: 2\n");
}

} // namespace
