// The engine commands, with a user who has made up their mind.
#include "Programs/TesselClientHost/Engine/CEngineHandler.h"
#include "Programs/TesselClientHost/Engine/FullTesselProfile.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/ClientRestAPI/LocalApiFixture.h"
#include "tests/Programs/TesselClientHost/RecordingWindow.h"
#include "tests/Support/CallHeadset.h"

#include <gmock/gmock.h>

#include <json/json.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <string>

using namespace ClientHost;
using Corvex::ArchiveUtils;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace {

constexpr char kCanceled[] = R"({ "status":"canceled"})";

class Engine : public LocalApiFixture, public IDesktopServices {
protected:
    Engine() { fs::create_directories(folder); }

    std::string chooseFile(const FileQuestion&) override {
        EXPECT_FALSE(canQuit);
        return choice;
    }
    void setClipboardText(const std::string& text) override { clipboard = text; }

    std::string run(const std::string& command, const std::string& body = "") {
        const auto answer = engine.ProcessRequest({"http://localhost/engineapi/" + command, {body}});
        EXPECT_TRUE(canQuit);
        return answer.value_or("not handled");
    }

    Json::Value browseArchiveWith(const std::string& rules, const std::string& name = "rules.json") {
        std::ofstream(folder / name) << rules;
        choice = folder / "new firmware.zip";
        fs::remove(choice);
        ArchiveUtils::zipFiles({folder / name}, choice);
        Json::Value answer;
        EXPECT_TRUE(Json::Reader().parse(run("browseLocal"), answer));
        return answer;
    }

    const fs::path folder = fs::path(getenv("HOME")) / "Büro";
    std::string choice, clipboard;
    bool canQuit = true, isUpdating = false;
    RecordingWindow window;
    MenuHandler menus{window, [this] { return isUpdating; }};
    CEngineHandler engine{menus, *this, "fr-\"FR", [this](bool enable) { canQuit = enable; }};
};

TEST_F(Engine, AnswersTheShortCommands) {
    // clang-format off
    const std::array<std::string, 3> cases[] = {
        {"language",                "",                         R"({ "language" : "fr-\"FR" })"},
        {"Language",                "",                         "not handled"},
        {"",                        "",                         "not handled"},
        {"localizedstrings",        R"({"menuMute": "Stümm"})", R"({ "status" : "OK" })"},
        {"localizedstrings",        "nonsense",                 R"({ "status" : "OK" })"},
        {"copyToClipboard",         R"({"data": "Grüße"})",     R"({ "status" : "OK" })"},
        {"copyToClipboard",         R"({"data": 5})",           R"({ "status" : "failed" })"},
        {"browseLocal",             "",                         kCanceled},
        {"browseLocalPlayGreeting", "",                         kCanceled},
        {"collectlog",              "",                         kCanceled},
        {"bringtofront",            "",                         kCanceled},
        {"uiIsReady",               "",                         kCanceled},
        {"shutdown",                "",                         kCanceled},
    };
    // clang-format on
    for (const auto& [command, body, answer] : cases)
        EXPECT_EQ(run(command, body), answer) << command;
    isUpdating = true;
    run("shutdown");
    EXPECT_THAT(window.done, ElementsAre("ready", "close"));
    EXPECT_EQ(clipboard, "Grüße");
    EXPECT_EQ(menus.GetString("menuMute"), L"Stümm");

    choice = "/a \"b\" 100%20.wav";
    EXPECT_EQ(run("browseLocalPlayGreeting"), R"({"status" :"success","path" :"/a \"b\" 100%20.wav"})");
}

TEST_F(Engine, SumsUpALocalArchive) {
    const auto firmware = [](const std::string& components) {
        return R"({"type": "firmware", "version": "2.0", "releaseNotes": "Say \"hi\",\nthen go", "components": [)" +
               components + "]}";
    };
    const Json::Value answer = browseArchiveWith(firmware(R"({"pid": "ac01"})"));
    EXPECT_EQ(answer["status"], "success");
    EXPECT_EQ(answer["id"], -10001);
    EXPECT_EQ(answer["pid"], "ac01");
    EXPECT_EQ(answer["maxDuration"], 40);
    EXPECT_EQ(answer["releaseNotesURL"], "Say \"hi\",\nthen go");
    EXPECT_THAT(answer["path"].asString(), testing::EndsWith("/B%C3%BCro/new%20firmware.zip"));

    EXPECT_GT(
        browseArchiveWith(firmware(R"({"pid": "0xAC02", "type": "usb", "maxDuration": 300})"))["maxDuration"],
        299);
    EXPECT_EQ(browseArchiveWith(R"({"type": "software"})")["pid"], "0");
    for (const std::string& rules : {firmware(""), firmware(R"({"pid": "12xy"})"), std::string("<rules/>")}) {
        const Json::Value refused = browseArchiveWith(rules);
        EXPECT_EQ(refused["status"], "fail") << rules;
        EXPECT_EQ(refused["updateVersion"], "-");
    }
    const Json::Value foreign = browseArchiveWith("", "readme.txt");
    EXPECT_EQ(foreign["status"], "fail");
    EXPECT_EQ(foreign["id"], -10007);
}

TEST_F(Engine, MovesOrDeletesOnlyAValidationReport) {
    const auto save = [&](const fs::path& file) {
        std::ofstream(file) << "rows";
        EXPECT_EQ(run("saveCloudValidationResults", "TempCSVFilePath=" + file.string()), kCanceled);
        return !fs::exists(file);
    };
    std::string temporary;
    ASSERT_TRUE(Corvex::PathUtils::getUniqueTemporaryFolder(temporary));
    const fs::path link = fs::path(temporary).parent_path() / "link";
    fs::create_directory_symlink(folder, link);
    EXPECT_FALSE(save(folder / "ExportedResults.csv"));
    EXPECT_FALSE(save(link / "ExportedResults.csv"));
    EXPECT_FALSE(save(temporary + "/../ExportedResults.csv"));
    EXPECT_FALSE(save(temporary + "/Other.csv"));
    EXPECT_TRUE(save(temporary + "/ExportedResults.csv")) << "cancelled";

    fs::remove(temporary + "/Other.csv");
    choice = "/dev/shm/report " + std::to_string(getpid()) + ".csv"; // another volume
    EXPECT_TRUE(save(temporary + "/ExportedResults.csv"));
    EXPECT_EQ(ArchiveUtils::getFileContents(choice), "rows");
    EXPECT_FALSE(fs::exists(temporary));
    fs::remove(choice);

    ASSERT_TRUE(Corvex::PathUtils::getUniqueTemporaryFolder(temporary));
    choice = folder / "missing/report.csv";
    std::ofstream(temporary + "/ExportedResults.csv") << "rows";
    EXPECT_EQ(run("saveCloudValidationResults", "TempCSVFilePath=" + temporary + "/ExportedResults.csv"),
              R"({ "status":"fail"})");
}

TEST_F(Engine, TheSupportArchiveDescribesTheDevicesAndHoldsNoSecret) {
    start(R"({"clientMode": "XQ", // smb://me:secret-0@former/share
        "networkShare": "smb:\/\/me:secret-0\u0040server\/share", "formerTenantToken": "secret-0",
        "tenantToken":
            "secret-1",
        "tenantId": "neighbour"})");
    IConfigurationManager* configuration = nullptr;
    ASSERT_EQ(getConfigManager(&configuration), 0);
    configuration->SetAuthInfo({.authToken = "secret-2", .refreshToken = "secret-3", .apiVersion = "6"});
    ASSERT_THAT(ArchiveUtils::getFileContents(installed.userFile), HasSubstr("secret-3"));
    CallHeadset adapter(0x02EE);
    adapter.plug();
    listed(0x02EE);

    choice = folder / "logs 100%.zip";
    ASSERT_EQ(run("collectlog", "full=true"), R"({ "status":"success"})");
    std::string file;
    EXPECT_TRUE(ArchiveUtils::getUnzippedFile("UsbTopology.txt", choice, folder, file, ""));
    ASSERT_TRUE(ArchiveUtils::getUnzippedFile("FullSystemInfo.txt", choice, folder, file, ""));
    const std::string profile = ArchiveUtils::getFileContents(file);
    for (const char* part :
         {"\nPID: 0x2ee\n", "neighbour", "\"smb://***@server/share\"", "\"apiVersion\"", "\nSettings\n{",
          "\"hostName\":", "\"appName\":\"Corvex Atrium\"", "Plugin State: \n{"})
        EXPECT_THAT(profile, HasSubstr(part));
    EXPECT_THAT(profile, Not(HasSubstr("secret-")));
    EXPECT_THAT(profile, Not(HasSubstr("lastReboot"))) << "that is for enterprise tenants";

    isUpdating = true;
    installed.write(installed.userFile, R"({"apiVersion": "seven", "server": "me:secret-"4@directory"})");
    ASSERT_EQ(run("collectlog", "full=TRUE"), R"({ "status":"success"})");
    EXPECT_FALSE(ArchiveUtils::getUnzippedFile("UsbTopology.txt", choice, folder, file, ""));
    ASSERT_TRUE(ArchiveUtils::getUnzippedFile("FullSystemInfo.txt", choice, folder, file, ""));
    EXPECT_THAT(ArchiveUtils::getFileContents(file), HasSubstr("device info: \n====="))
        << "no device is asked during an update";
    EXPECT_THAT(ArchiveUtils::getFileContents(file), HasSubstr("\"seven\"")) << "up to the error";
    EXPECT_THAT(ArchiveUtils::getFileContents(file), HasSubstr("* Line 1, Column 47\n"));
    installed.write(installed.userFile, R"("apiVersion": "seven"})");
    EXPECT_THAT(FullTesselProfile(nullptr, nullptr, nullptr).GetProfile(), HasSubstr("* Line 1, Column 1\n"));
    EXPECT_THAT(ArchiveUtils::getFileContents(file), Not(HasSubstr("secret-")));

    for (const fs::path& unwritable : {folder / "missing/logs.zip", folder}) {
        choice = unwritable;
        window.done.clear();
        EXPECT_EQ(run("collectlog"), R"({ "status":"fail"})");
        EXPECT_THAT(window.done, ElementsAre(HasSubstr("logMakerStarted"), HasSubstr("logMakerEnded")));
    }
}

} // namespace
