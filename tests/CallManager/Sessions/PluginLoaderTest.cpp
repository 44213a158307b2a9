// labels: threads
// The session manager loads, pauses and unloads real modules.
#include "CallManager/Sessions/LyncInterface.h"
#include "CallManager/Sessions/SessionManager.h"

#include "Api/Calls/CallID.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ISession.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "Platform/ChildProcess.h"
#include "Portico/Clock.h"
#include "tests/CallManager/Sessions/PluginModules.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Event = std::pair<int32_t, int32_t>; ///< plug-in id, state
using Events = std::vector<Event>;

class PluginEvents : public ISessionManagerEventsExt {
public:
    void onPluginStateChanged(const PluginEventArgs& args) override {
        const std::lock_guard lock(m_mutex);
        m_events.emplace_back(args.pluginId, args.pluginState);
    }
    void onCallControlChanged(const bool& enabled) override { callControl = enabled; }
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {}

    /// What came since the last time.
    Events take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_events, {});
    }

    std::optional<bool> callControl;

private:
    std::mutex m_mutex;
    Events m_events;
};

class PluginLoaderTest : public ::testing::Test {
protected:
    PluginLoaderTest() {
        std::filesystem::create_directory(folder);
        manager->regCbPluginEvents(&events);
        manager->SetPluginPaths({wide(folder), L"/does/not/exist"});
    }

    /// A module with plug-ins of these ids.
    PluginModules::Module& add(const std::string& name, const std::vector<int32_t>& ids) {
        PluginModules::Module& module = PluginModules::instance().add(TEST_PLUGINS, folder / (name + ".so"));
        for (const int32_t id : ids)
            module.entries.emplace_back(id);
        return module;
    }
    SMResult load() { return manager->setOption(SM_OPTION_PLUGINS, 1); }
    int32_t state(int32_t pluginId) {
        PluginMetadata metadata;
        return manager->GetPluginProperties(pluginId, metadata) == SM_RESULT_SUCCESS ? metadata.state : -1;
    }

    const TemporaryHome home;
    const std::filesystem::path folder = home.path() / "Erweiterungen für Töne";
    const Platform::FasterClock fast{50};
    NotificationManager updates;
    PluginEvents events;
    std::set<int32_t> forbidden;
    std::unique_ptr<SessionManager> manager = std::make_unique<SessionManager>(
        nullptr, &updates, [this](int32_t pluginId) { return !forbidden.contains(pluginId); });
};

TEST_F(PluginLoaderTest, LoadsWhatTheFolderHolds) {
    auto& both = add("both", {9001, 9002});
    both.entries[1].initOnLoad = false;
    add("empty", {});
    std::filesystem::create_directory(folder / "folder.so");
    std::ofstream(folder / "notes.dylib") << "no library";
    std::ofstream(folder / "broken.dll") << "no library";
    {
        const LogCapture log;
        EXPECT_EQ(load(), SM_RESULT_FAIL) << "two of them are no plug-in libraries";
        const std::string place = "\"" + (folder / "").string();
        EXPECT_EQ(
            log.count("SessionManager::LoadModules: Unable to load dynamic library " + place + "broken.so\""),
            1);
        EXPECT_EQ(log.count("SessionManager::LoadModules error: Unloading Library " + place +
                            "empty.so\", plugin count: 0"),
                  1);
        EXPECT_EQ(log.count("Plugin directory /does/not/exist not found "), 1);
    }
    EXPECT_EQ(events.take(), (Events{{9001, 7}, {9001, 6}, {9002, 6}}));
    EXPECT_EQ(load(), SM_RESULT_FAIL) << "they are loaded already";
    EXPECT_EQ(both.entries[0].inits, 1);

    PluginMetadata metadata;
    EXPECT_EQ(manager->GetPluginProperties(9001, metadata), SM_RESULT_SUCCESS);
    EXPECT_STREQ(metadata.fileVersion, "3.25.1.2");
    EXPECT_EQ(metadata.libraryPath, wide(folder / "both.so"));
    EXPECT_STREQ(metadata.type, "softphone");
    EXPECT_TRUE(metadata.loaded && metadata.canBeDefault && !metadata.canEscalateToVoice);
    EXPECT_FALSE(metadata.active || metadata.inCall);
    EXPECT_EQ(manager->GetPluginProperties(9003, metadata), SM_RESULT_NOT_FOUND);
}

TEST_F(PluginLoaderTest, UnloadsALibraryWithItsLastPlugin) {
    auto& module = add("module", {9001, 9002});
    EXPECT_EQ(load(), SM_RESULT_SUCCESS);
    EXPECT_EQ(manager->UnloadPlugin(9001), SM_RESULT_SUCCESS);
    EXPECT_EQ(state(9001), PLUGIN_STATE_UNLOADED);
    EXPECT_EQ(module.open, 1);
    EXPECT_EQ(manager->UnloadPlugin(9002), SM_RESULT_SUCCESS);
    EXPECT_EQ(module.open, 0);
    EXPECT_EQ(module.releases, 1);
    EXPECT_EQ(manager->UnloadPlugin(9002), SM_RESULT_SUCCESS) << "nothing is left to do";
    EXPECT_EQ(manager->UnloadPlugin(9003), SM_RESULT_NOT_FOUND);

    EXPECT_EQ(manager->LoadPlugin(9002), SM_RESULT_SUCCESS);
    EXPECT_EQ(manager->LoadPlugin(9002), SM_RESULT_SUCCESS);
    EXPECT_EQ(module.open, 1);
    EXPECT_FALSE(module.entries[0].runs());
    EXPECT_TRUE(module.entries[1].runs());
    manager.reset();
    EXPECT_EQ(module.open, 0);
    EXPECT_EQ(module.entries[0].exits, 1) << "it had ended before";
    EXPECT_EQ(module.entries[1].exits, 2);
}

TEST_F(PluginLoaderTest, ResultFollowsThePluginThatWasAskedFor) {
    auto& module = add("module", {9001, 9002});
    module.entries[0].init = [](auto...) { return 1; };
    EXPECT_EQ(load(), SM_RESULT_SUCCESS);
    EXPECT_EQ(events.take(), (Events{{9001, 6}, {9002, 7}, {9002, 6}}));
    EXPECT_EQ(manager->LoadPlugin(9001), SM_RESULT_FAIL) << "although another one follows";
    EXPECT_EQ(module.open, 1);
    EXPECT_TRUE(module.entries[1].runs());

    module.entries[0].init = nullptr;
    EXPECT_EQ(manager->LoadPlugin(9001), SM_RESULT_SUCCESS);
    module.entries[0].id = 9009; // the file was replaced by one without this plug-in
    manager->UnloadPlugin(9001);
    EXPECT_EQ(manager->LoadPlugin(9001), SM_RESULT_FAIL);
}

TEST_F(PluginLoaderTest, KeepsCodeThatMayStillRun) {
    auto& stubborn = add("stubborn", {9001});
    auto& lastFails = add("lastFails", {9002, 9003});
    stubborn.entries[0].exit = [] { return 1; };
    lastFails.entries[1].init = [](auto...) -> int32_t { throw std::runtime_error("no softphone"); };
    EXPECT_EQ(load(), SM_RESULT_FAIL);
    EXPECT_EQ(lastFails.open, 1) << "9002 runs";
    EXPECT_EQ(lastFails.entries[1].exits, 1) << "it may have begun to work";

    EXPECT_EQ(manager->UnloadPlugin(9001), SM_RESULT_SUCCESS);
    EXPECT_EQ(stubborn.open, 1);
    manager.reset();
    EXPECT_EQ(stubborn.open, 1);
    EXPECT_EQ(stubborn.entries[0].exits, 1);
    EXPECT_EQ(lastFails.open, 0);
}

/// Installed twice, as a copy or through a link, a plug-in runs once, and no library stays open for nothing.
TEST_F(PluginLoaderTest, LibrariesMayHaveAPluginInCommon) {
    auto& module = add("module", {9001, 9002});
    module.entries[1].init = [](auto...) { return 1; };
    std::filesystem::create_symlink("module.so", folder / "link.so");
    auto& copy = add("copy", {9001});
    for (const char* file : {"module.so", "link.so", "copy.so"})
        manager->LoadLibfile(folder / file);
    EXPECT_TRUE(module.entries[0].runs());
    EXPECT_EQ(module.releases, 0);
    EXPECT_EQ(copy.entries[0].inits, 0);
    EXPECT_EQ(copy.open, 0);

    auto& idle = add("idle", {9003});
    idle.entries[0].initOnLoad = false;
    auto& eager = add("eager", {9003});
    EXPECT_EQ(manager->LoadLibfile(folder / "idle.so"), SM_RESULT_SUCCESS);
    EXPECT_EQ(idle.open, 1);
    EXPECT_EQ(manager->LoadLibfile(folder / "eager.so"), SM_RESULT_SUCCESS);
    EXPECT_TRUE(eager.entries[0].runs());
    EXPECT_EQ(idle.open, 0);
}

TEST_F(PluginLoaderTest, StatesReportedInsideInitStay) {
    auto& module = add("module", {9001, 9002});
    module.entries[0].init = [](ISessionManager* sessions, auto) {
        return sessions->setPluginStatus(9001, PLUGIN_STATE_ACTIVE);
    };
    module.entries[1].active = true;
    EXPECT_EQ(load(), SM_RESULT_SUCCESS);
    EXPECT_EQ(events.take(),
              (Events{{9001, 1}, {9001, 2}, {9001, 7}, {9001, 6}, {9002, 7}, {9002, 2}, {9002, 6}}));
    for (const int32_t id : {9001, 9002}) {
        bool active = false;
        EXPECT_EQ(manager->getActive(id, active), SM_RESULT_SUCCESS);
        EXPECT_TRUE(active);
        EXPECT_EQ(state(id), PLUGIN_STATE_ACTIVE);
    }

    EXPECT_EQ(manager->setPluginStatus(9001, PLUGIN_STATE_ACTIVE), SM_RESULT_SUCCESS);
    EXPECT_EQ(events.take(), Events()) << "a repeated report";
    EXPECT_EQ(manager->setPluginStatus(9001, PLUGIN_STATE_INACTIVE), SM_RESULT_SUCCESS);
    EXPECT_EQ(events.take(), (Events{{9001, 5}}));
    EXPECT_EQ(manager->setPluginStatus(0, PLUGIN_STATE_ACTIVE), SM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(manager->setPluginStatus(9003, PLUGIN_STATE_ACTIVE), SM_RESULT_NOT_FOUND);
}

TEST_F(PluginLoaderTest, VariantsOfOneSoftphoneExcludeEachOther) {
    auto& module = add("module", {3500, 4100});
    EXPECT_EQ(load(), SM_RESULT_SUCCESS);
    manager->setPluginStatus(4100, PLUGIN_STATE_ACTIVE);
    EXPECT_FALSE(module.entries[0].runs());
    manager->UnloadPlugin(3500);
    module.entries[0].inits = module.entries[0].exits = 0;
    EXPECT_EQ(manager->LoadPlugin(3500), SM_RESULT_SUCCESS);
    EXPECT_EQ(module.entries[0].inits, 0);
}

TEST_F(PluginLoaderTest, OneThreadAtATimeEndsAPlugin) {
    auto& module = add("module", {3500, 4100});
    std::atomic<int> inside = 0, most = 0;
    module.entries[0].exit = [&] {
        most = std::max<int>(++inside, most);
        std::this_thread::sleep_for(50ms);
        --inside;
        return 0;
    };
    load();
    std::thread variant([&] { manager->setPluginStatus(4100, PLUGIN_STATE_ACTIVE); });
    EXPECT_TRUE(eventually([&] { return most != 0; }));
    EXPECT_EQ(manager->UnloadPlugin(3500), SM_RESULT_SUCCESS);
    variant.join();
    EXPECT_EQ(most, 1);
}

TEST_F(PluginLoaderTest, ConfigurationMayForbidAPlugin) {
    auto& module = add("soundscaping", {4200});
    forbidden = {4200};
    {
        const LogCapture log;
        EXPECT_EQ(load(), SM_RESULT_FAIL);
        EXPECT_EQ(
            log.count("Skipped init for pluginPlug-in 4200; reason: Soundscaping plugin on System tenant or "
                      "Soundscaping disabled."),
            1);
    }
    EXPECT_EQ(module.open, 0);
    forbidden.clear();
    EXPECT_EQ(manager->LoadPlugin(4200), SM_RESULT_SUCCESS);
    EXPECT_TRUE(module.entries[0].runs());
}

TEST_F(PluginLoaderTest, FirmwareUpdateChangesNothingOfWhatRuns) {
    auto& module = add("module", {9002, 9003, 9004});
    std::atomic<int> reportInsideExit = -1;
    ISessionManager* const sessions = manager.get();
    module.entries[0].exit = [&, sessions] {
        reportInsideExit = sessions->setPluginStatus(9002, PLUGIN_STATE_INACTIVE);
        return 0;
    };
    load();
    manager->setPluginStatus(9002, PLUGIN_STATE_ACTIVE);
    manager->UnloadPlugin(9003);
    events.take();

    updates.firmwareUpdateStarting();
    updates.firmwareUpdateStarting(); // for a second device
    for (const auto& entry : module.entries)
        EXPECT_FALSE(entry.runs()) << entry.id;
    EXPECT_EQ(reportInsideExit, SM_RESULT_FAIL);
    EXPECT_EQ(events.take(), (Events{{9002, 5}}));
    EXPECT_EQ(module.open, 0);
    EXPECT_EQ(manager->UnloadPlugin(9004), SM_RESULT_SUCCESS) << "the user switches it off meanwhile";

    updates.firmwareUpdateEnded();
    EXPECT_TRUE(module.entries[0].runs());
    EXPECT_FALSE(module.entries[1].runs());
    EXPECT_FALSE(module.entries[2].runs());
    EXPECT_EQ(events.take(), (Events{{9002, 7}, {9002, 6}, {9003, 6}, {9004, 6}}));
    EXPECT_EQ(manager->LoadPlugin(9003), SM_RESULT_SUCCESS);
    updates.firmwareUpdateEnded();
    EXPECT_EQ(module.entries[0].inits, 2);
    manager.reset();
}

TEST_F(PluginLoaderTest, FirmwareUpdateBringsBackTheOthersWhenOneFails) {
    bool failing = false;
    manager = std::make_unique<SessionManager>(nullptr, &updates, [&](int32_t) {
        return failing ? throw std::runtime_error("no configuration") : true;
    });
    add("soundscaping", {4200});
    auto& other = add("other", {9001});
    for (const char* file : {"soundscaping.so", "other.so"})
        EXPECT_EQ(manager->LoadLibfile(folder / file), SM_RESULT_SUCCESS);
    updates.firmwareUpdateStarting();
    failing = true;
    updates.firmwareUpdateEnded();
    EXPECT_TRUE(other.entries[0].runs());
}

TEST_F(PluginLoaderTest, LibraryNamedDuringAnUpdateIsLoadedAtItsEnd) {
    for (const int32_t id : {9001, 9002}) { // while none runs, and beside another
        auto& module = add(std::to_string(id), {id});
        updates.firmwareUpdateStarting();
        EXPECT_EQ(manager->LoadLibfile(folder / (std::to_string(id) + ".so")), SM_RESULT_SUCCESS);
        EXPECT_EQ(manager->LoadLibfile(folder / "missing.so"), SM_RESULT_FAIL);
        EXPECT_EQ(module.open, 0);
        updates.firmwareUpdateEnded();
        EXPECT_TRUE(module.entries[0].runs());
    }
}

TEST_F(PluginLoaderTest, CallControlOffUnloadsAllButServicesAndNotDuringACall) {
    auto& module = add("module", {9001, 2700});
    load();
    ISession* session = nullptr;
    ICallCommand* command = nullptr;
    ASSERT_EQ(manager->registerSession(L"Plug-in 9001", 9001, &session), SM_RESULT_SUCCESS);
    session->getCallCommand(&command);
    Corvex::CallID call(1);
    command->outgoingCall(&call, nullptr, ToHeadset);
    EXPECT_TRUE(manager->isAnyCallActive());
    EXPECT_EQ(manager->numOfCallsActive(), 1);
    EXPECT_EQ(manager->UnloadPlugin(9001), SM_RESULT_FAIL);
    EXPECT_EQ(manager->SetCallControl(false), SM_RESULT_FAIL);
    EXPECT_TRUE(module.entries[0].runs());
    EXPECT_FALSE(events.callControl);

    command->terminateCall(&call);
    EXPECT_EQ(manager->SetCallControl(false), SM_RESULT_SUCCESS);
    EXPECT_FALSE(module.entries[0].runs());
    EXPECT_TRUE(module.entries[1].runs());
    EXPECT_EQ(events.callControl, false);
    EXPECT_EQ(manager->SetCallControl(true), SM_RESULT_SUCCESS) << "no device is no failure";
    EXPECT_EQ(events.callControl, true);
    command->Release();
    manager->unregisterSession(session);
    session->Release();
}

/// A service's thread may be about to load, unload or switch plug-ins when the service is ended and joins it.
TEST_F(PluginLoaderTest, EndsAServiceThatIsJustSwitchingPlugins) {
    auto& module = add("module", {2700, 9001});
    std::thread service;
    std::atomic<bool> ending = false;
    module.entries[0].init = [&](auto, ISessionManagerInt* sessions) {
        service = std::thread([&, sessions] {
            EXPECT_TRUE(eventually([&] { return ending.load(); }));
            for (int round = 0; round < 3; ++round) {
                sessions->SetCallControl(false);
                sessions->LoadPlugin(9001);
            }
        });
        return 0;
    };
    module.entries[0].exit = [&] {
        ending = true;
        service.join();
        return 0;
    };
    load();
    updates.firmwareUpdateStarting();
    ending = false; // the service's next thread waits for the end of the program
    updates.firmwareUpdateEnded();
    EXPECT_TRUE(module.entries[1].runs());
    manager.reset();
    EXPECT_FALSE(module.entries[0].runs() || module.entries[1].runs());
}

TEST_F(PluginLoaderTest, KnowsTheVersionOfASoftphoneThatRan) {
    add("module", {2500});
    load();
    const std::filesystem::path program = home.path() / "iTunes", version = home.path() / "version";
    std::ofstream(version) << "12.8" << '\0';
    const auto marker = Platform::ChildProcess::start(
        "objcopy", {"--add-section", ".corvex_version=" + version.string(), "/bin/sleep", program});
    marker->wait();
    ASSERT_EQ(marker->exitCode(), 0);

    const ProcWatch_Callback watch = [](ProcWatch_Args) {};
    EXPECT_EQ(manager->AddProcWatch(L"iTunes", watch), 0);
    const auto softphone = Platform::ChildProcess::start(program, {"60"});
    PluginMetadata metadata;
    EXPECT_TRUE(eventually([&] {
        manager->GetPluginProperties(2500, metadata);
        return !metadata.softphoneVersion.empty();
    }));
    EXPECT_EQ(metadata.softphoneVersion, L"12.8");
    kill(softphone->pid(), SIGKILL);
    softphone->wait();
    EXPECT_EQ(manager->RemoveProcWatch(L"iTunes", watch), 0);
}

TEST_F(PluginLoaderTest, LyncInterfaceIsFoundByItsWindowsName) {
    auto& module = add("interface", {1});
    LyncInterface lync;
    lync.load(folder, manager.get(), manager.get());
    EXPECT_EQ(module.open, 0);
    std::ofstream(folder / "interface.dll");
    for (const bool keepLibrary : {false, true}) {
        lync.load(folder, manager.get(), manager.get());
        lync.load(folder, manager.get(), manager.get());
        EXPECT_TRUE(module.entries[0].runs());
        lync.exit(keepLibrary);
        EXPECT_FALSE(module.entries[0].runs());
        EXPECT_EQ(module.open, keepLibrary);
    }
}

} // namespace
