// labels: threads
// The web service's module as the framework loads it, and the program that newcomers start.
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/TesselRuntime.h"
#include "Platform/ChildProcess.h"
#include "Portico/Clock.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/RestClient.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using ::testing::HasSubstr;

namespace {

TEST(RestModule, ClosesWhileFirmwareIsUpdated) {
    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const VirtualBus bus;
    const Platform::FasterClock fast(20);
    // Outside a bundle the program's resources lie beside it.
    const std::filesystem::path certificate =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "Resources/cvxlocalcert.pem";
    makeCertificate(certificate);
    SetAtriumRunningMode();
    ASSERT_EQ(InitTesselRuntime(), 0);
    InitTesselSupportModules();
    ISessionManagerInt* sessions = nullptr;
    INotificationManagerInt* updates = nullptr;
    ASSERT_EQ(getSessionManagerInt(&sessions), SM_RESULT_SUCCESS);
    ASSERT_EQ(getNotificationManager(&updates), 0);
    ASSERT_EQ(sessions->LoadLibfile(FOXGLOVE), SM_RESULT_SUCCESS);

    CallHeadset headset(0x0C10);
    headset.plug();
    const RestClient plain, secure(certificate);
    const RestClient::Parameters me = {{"name", "cli"}};
    std::atomic<bool> ending = false;
    std::atomic<int> answers = 0;
    std::vector<std::thread> clients;
    for (int i = 0; i < 4; ++i)
        clients.emplace_back([&, client = i % 2 ? plain : secure] {
            while (!ending) {
                answers += !client.ask("UserPreference/GetDefaultSoftPhone").empty();
                answers += !client.ask("CallServices/CallEvents", me).empty();
                answers += !client.ask("DeviceServices/Events", {{"sess", "cli"}}).empty();
            }
        });
    for (int round = 0; round < 10; ++round) {
        EXPECT_EQ(secure.result("SessionManager/Register", me), "true") << round;
        const int before = answers;
        ASSERT_TRUE(eventually([&] { return answers > before + 10; }));

        updates->firmwareUpdateStarting();
        EXPECT_EQ(plain.ask("CallServices/CallEvents", me) + secure.ask("CallServices/CallEvents", me), "");
        updates->firmwareUpdateEnded();
        EXPECT_THAT(plain.ask("CallServices/CallEvents", me), HasSubstr("Couldn't find plugin"));
    }
    ending = true;
    for (std::thread& client : clients)
        client.join();
    ShutDownTesselRuntime();
    EXPECT_EQ(dlopen(FOXGLOVE, RTLD_NOW | RTLD_NOLOAD), nullptr) << "it cannot be unloaded";
}

TEST(RestModule, RunsOnTheFasterClockOfItsHost) {
    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const VirtualBus bus;
    SetAtriumRunningMode();
    ASSERT_EQ(InitTesselRuntime(), 0);
    InitTesselSupportModules();
    ISessionManagerInt* sessions = nullptr;
    ASSERT_EQ(getSessionManagerInt(&sessions), SM_RESULT_SUCCESS);
    ASSERT_EQ(sessions->LoadLibfile(FOXGLOVE), SM_RESULT_SUCCESS);
    CallHeadset headset(0x0C10);
    headset.plug();
    const RestClient client;
    std::string id;
    ASSERT_TRUE(
        eventually([&] { return (id = client.result("DeviceServices/Attach?uid=any")).starts_with('"'); }));
    const auto hasExpired = [&, command = "EventManager/GetRegistry?sess=" + id.substr(1, id.size() - 2)] {
        return client.ask(command).find("Invalid session id") != std::string::npos;
    };
    EXPECT_FALSE(hasExpired());

    // The module drops a session that was idle for a minute, which is longer than `eventually` really waits.
    const Platform::FasterClock fast(100);
    EXPECT_TRUE(eventually([&] {
        Platform::sleepFor(90s);
        return hasExpired();
    }));
    ShutDownTesselRuntime();
}

TEST(HeadlessHost, ServesUntilItIsToldToStop) {
    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const VirtualBus bus;
    const auto host = Platform::ChildProcess::start(HEADLESS_HOST, {});
    ASSERT_TRUE(host);
    const RestClient client;
    ASSERT_TRUE(eventually([&] { return !client.ask("SessionManager/PluginList").empty(); }));
    // The bundle brings no key, so the user gets one of their own.
    const auto certificate =
        home.path() / "Library/Application Support/Corvex/Corvex Atrium/cvxlocalcert.pem";
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(certificate); }));
    EXPECT_EQ(std::filesystem::status(certificate).permissions(), std::filesystem::perms(0600));
    EXPECT_TRUE(
        eventually([&] { return !RestClient(certificate).ask("SessionManager/PluginList").empty(); }));
    CallHeadset headset(0x0C10);
    headset.plug();
    EXPECT_TRUE(eventually([&] {
        return client.ask("DeviceServices/Info").find("\"ProductName\":\"Virtual headset\"") !=
               std::string::npos;
    }));

    const auto refused = Platform::ChildProcess::start(HEADLESS_HOST, {});
    EXPECT_TRUE(refused->wait(60s));
    EXPECT_EQ(refused->exitCode(), 1) << "a user has one copy";

    setenv("HOME", (home.path() / "other").c_str(), true); // as for another user
    const std::string errors = home.path() / "errors";
    const auto second =
        Platform::ChildProcess::start("sh", {"-c", "exec \"$0\" 2>\"$1\"", HEADLESS_HOST, errors});
    ASSERT_TRUE(second);
    EXPECT_TRUE(eventually([&] {
        std::string line;
        return std::getline(std::ifstream(errors), line) && line.starts_with("But its web service is not");
    })) << "its ports are taken";
    kill(host->pid(), SIGTERM);
    EXPECT_TRUE(host->wait(60s));
    EXPECT_EQ(host->exitCode(), 0);

    EXPECT_TRUE(eventually([&] { return !client.ask("SessionManager/PluginList").empty(); }))
        << "the other user's copy takes over";
    kill(second->pid(), SIGHUP);
    EXPECT_TRUE(second->wait(60s));
    EXPECT_EQ(second->exitCode(), 0);
}

TEST(HeadlessHost, EndsWhenItCannotStart) {
    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const std::string hugeStack = "--stack=" + std::to_string(size_t(1) << 50) + ":"; // no thread can start
    const auto host = Platform::ChildProcess::start("prlimit", {hugeStack, HEADLESS_HOST});
    ASSERT_TRUE(host);
    EXPECT_TRUE(host->wait(60s));
    EXPECT_NE(host->exitCode(), 0);
}

} // namespace
