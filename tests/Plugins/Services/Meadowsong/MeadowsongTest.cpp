// labels: threads
// The module as the product loads it, between a virtual headset and a sound server.
#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/TesselRuntime.h"
#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/LocalApiClient.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/SoundRecorder.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/StandIn.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Transcript.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

class Soundscape : public ::testing::Test,
                   private ISessionManagerEvents,
                   private ISessionManagerIntSoundscapeEvents {
protected:
    Soundscape() {
        const fs::path resources = home.path() / "Atrium/Contents/Frameworks/Tesselkit.framework/Resources";
        for (const fs::path& folder : {resources, themes, home.path() / "plugins"})
            fs::create_directories(folder);
        for (const char* name : {"CorvexDevices.xml", "Tessel.config"})
            fs::copy(fs::path(__FILE__).parent_path() / "../../../../Resources" / name, resources);
        fs::create_symlink(MEADOWSONG, home.path() / "plugins/Meadowsong.so");
        dlopen(TESSELKIT, RTLD_NOW); // the module would not find it from there
        for (const char* name : {"BabblingBrook.wav", "Rain.wav", "../x.wav"})
            writeTone(themes / name, 0.1);
        list(R"({"themes": [7, {"fileName": []}, {"fileName": "../x.wav"}, {"fileName": "Rain.wav"},
                            {"fileName": "BabblingBrook.wav"}, {"fileName": "Missing.wav", "url": ")" +
             offered.string() + "\"}]}");

        SetAtriumRunningMode();
        InitTesselRuntime();
        InitTesselSupportModules();
        getSessionManager(&sessions);
        getSessionManagerInt(&sessionsInt);
        getConfigManager(&configuration);
        configuration->Init();
        sessionsInt->SetPluginPaths({(home.path() / "plugins").wstring()});
        sessions->setOption(SM_OPTION_PLUGINS, 1);
        configuration->Apply();
        sessionsInt->regSoundscapeEvents(this);
    }
    void TearDown() override {
        sessions->unregisterCallback(this);
        configuration->Exit();
        ShutDownTesselRuntime();
    }

    void list(const std::string& json) const { std::ofstream(themes / "soundscaping.config") << json; }
    /// As the page does it.
    static void prefer(const std::string& name, const std::string& value) {
        const Json::Value answer =
            LocalApiClient()("configuration/setpreference?name=" + name + "&value=" + value);
        EXPECT_TRUE(answer.isObject() && !answer.isMember("error")) << answer.toStyledString();
    }
    /// Plugs a headset in, and only then switches the soundscape on.
    void switchOn(const char* kind = "headset") {
        sessions->registerCallback(this);
        headset.emplace(VIRTUAL_HEADSET, std::vector<std::string>{"--kind", kind});
        ASSERT_TRUE(eventually([this] { return hasActiveDevice.load(); }));
        prefer("activateSoundscaping", "true");
        prefer("enableSoundscaping", "true");
        ASSERT_TRUE(runs());
    }
    void startPlaying(const char* kind = "headset") {
        ASSERT_NO_FATAL_FAILURE(switchOn(kind));
        headset->type("don");
        ASSERT_TRUE(menu.goesOn("-1, 1"));
        ASSERT_TRUE(soundComesTo(true));
    }
    bool runs() const {
        bool isActive = false;
        sessions->getActive(4200, isActive);
        return isActive;
    }
    bool logHolds(const std::string& text) const {
        std::ostringstream log;
        for (const auto& entry : fs::recursive_directory_iterator(home.path() / "Library"))
            if (entry.path().extension() == ".log" && entry.file_size() > 0)
                log << std::ifstream(entry.path()).rdbuf();
        return log.str().find(text) != std::string::npos;
    }
    bool soundComesTo(bool isSounding) const {
        return eventually([&] { return recorder.isSounding() == isSounding; });
    }

    const TemporaryHome home;
    const Corvex::InstalledProgram program{home.path() / "Atrium"};
    const fs::path themes = Corvex::PathUtils::getThemesDirectory();
    const fs::path offered = home.path() / "offered.wav"; ///< "Missing.wav" is downloaded from there
    const VirtualBus bus;
    const SoundServer server{{"module-null-sink sink_name=out norewinds=1"}};
    const SoundRecorder recorder{{"out"}};
    std::optional<StandIn> headset;
    ISessionManager* sessions = nullptr;
    ISessionManagerInt* sessionsInt = nullptr;
    IConfigurationManager* configuration = nullptr;
    Transcript menu, downloads;
    std::atomic<double> playTime = 0;
    std::atomic<bool> hasActiveDevice = false;

private:
    bool OnCallStateChanged(const CallStateEventArgs&) override { return true; }
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override {
        if (args.state == DEVICE_STATE_ACTIVE) hasActiveDevice = true;
        return true;
    }
    void onSoundscapeChangePlayingState(const SoundScaping::PlayState&) override {}
    void onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) override {
        downloads.add(std::to_string(state.value));
    }
    void onSoundscapeThemePaused(const double& milliseconds) override { playTime = milliseconds; }
    void onSoundscapeChangeMenuState(const SoundScaping::MenuState& state) override {
        menu.add(std::to_string(state.value));
    }
};

TEST_F(Soundscape, FollowsTheHeadsetAndIsSilentInCalls) {
    EXPECT_FALSE(runs());
    ASSERT_NO_FATAL_FAILURE(startPlaying());
    const Platform::FasterClock faster(5);
    SessionClient phone(*static_cast<SessionManager*>(sessions), L"Phone");
    Corvex::CallID first(1), second(2);
    Corvex::Contact contact;
    phone.commands->incomingCall(&first, &contact, {}, {});
    ASSERT_TRUE(menu.goesOn("-1, 0"));
    EXPECT_TRUE(soundComesTo(false));
    EXPECT_GE(playTime, 2000); // the fade out alone is longer

    phone.commands->answeredCall(&first);
    phone.commands->incomingCall(&second, &contact, {}, {});
    ASSERT_TRUE(menu.goesOn("-1, 0, -1, 0"));
    phone.commands->terminateCall(&first);
    prefer("defaultSoundscapeTheme", "Rain.wav");
    sessionsInt->setSoundscapeThemeDownloadStatus({1});
    ASSERT_TRUE(menu.goesOn("-1, 0")); // neither the end nor the new theme has started it
    phone.commands->terminateCall(&second);
    ASSERT_TRUE(menu.goesOn("-1, 1"));
    EXPECT_TRUE(soundComesTo(true));

    headset->type("doff");
    EXPECT_TRUE(soundComesTo(false));
}

/// The headset's wearing sensor is heard only between calls.
class SoundscapeAfterACall : public Soundscape, public ::testing::WithParamInterface<const char*> {};

TEST_P(SoundscapeAfterACall, GoesByWhetherTheHeadsetIsWorn) {
    ASSERT_NO_FATAL_FAILURE(startPlaying(GetParam()));
    const Platform::FasterClock faster(5);
    SessionClient phone(*static_cast<SessionManager*>(sessions), L"Phone");
    Corvex::CallID call(1);
    Corvex::Contact contact;
    int calls = 0;
    const auto callDuring = [&](const std::string& command) {
        phone.commands->incomingCall(&call, &contact, {}, {});
        EXPECT_TRUE(menu.goesOn("-1, 0"));
        headset->type(command + "\nhelp");
        EXPECT_TRUE(headset->says("list the commands", ++calls));
        phone.commands->terminateCall(&call);
    };
    callDuring("doff");
    callDuring("don"); // without a sound between the two
    EXPECT_TRUE(menu.goesOn("-1, 1"));
    EXPECT_TRUE(soundComesTo(true));

    sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, 1);
    EXPECT_TRUE(menu.goesOn("-1, 0"));
    callDuring("don");
    callDuring("doff"); // the user's pause lasts beyond the call
}
INSTANTIATE_TEST_SUITE_P(OfBothGenerations, SoundscapeAfterACall, ::testing::Values("headset", "corded2"));

TEST_F(Soundscape, IsSilentInAMobileCall) {
    ASSERT_NO_FATAL_FAILURE(startPlaying("base2"));
    headset->type("phone ring 5551234");
    ASSERT_TRUE(menu.goesOn("-1, 0"));
    EXPECT_TRUE(soundComesTo(false));
    headset->type("phone end");
    EXPECT_TRUE(soundComesTo(true)) << menu.text();
}

TEST_F(Soundscape, GoesOnAfterTheHeadsetWasReplugged) {
    ASSERT_NO_FATAL_FAILURE(startPlaying());
    headset->type("unplug");
    ASSERT_TRUE(menu.goesOn("-1, -1"));
    EXPECT_TRUE(soundComesTo(false));
    headset->type("plug");
    ASSERT_TRUE(menu.goesOn("0, 0"));
    sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, 0);
    EXPECT_TRUE(soundComesTo(true));
}

TEST_F(Soundscape, ChangesToAChosenThemeAsSoonAsItIsThere) {
    ASSERT_NO_FATAL_FAILURE(startPlaying());
    const Platform::FasterClock faster(5);
    prefer("defaultSoundscapeTheme", "Rain.wav");
    EXPECT_TRUE(menu.goesOn("-1, 1"));
    EXPECT_GT(playTime, 0);

    prefer("defaultSoundscapeTheme", "Missing.wav");
    SessionClient phone(*static_cast<SessionManager*>(sessions), L"Phone");
    Corvex::CallID call(1);
    Corvex::Contact contact;
    phone.commands->incomingCall(&call, &contact, {}, {});
    ASSERT_TRUE(menu.goesOn("-1, 0"));
    phone.commands->terminateCall(&call);
    EXPECT_TRUE(menu.goesOn("-1, 1")) << "the theme before goes on";

    LocalApiClient()("updates/downloadtheme?name=Missing.wav");
    EXPECT_TRUE(downloads.goesOn("0, 2"));
    fs::copy(themes / "Rain.wav", offered);
    LocalApiClient()("updates/downloadtheme?name=Missing.wav");
    EXPECT_TRUE(downloads.goesOn("0, 1"));
    EXPECT_TRUE(menu.goesOn("-1, 1"));
    EXPECT_TRUE(soundComesTo(true));
}

TEST_F(Soundscape, StartsInAWornHeadsetOnceItsThemeIsThere) {
    prefer("defaultSoundscapeTheme", "Missing.wav");
    ASSERT_NO_FATAL_FAILURE(switchOn());
    headset->type("don");
    ASSERT_TRUE(menu.goesOn("-1, 0"));
    fs::copy(themes / "Rain.wav", offered);
    LocalApiClient()("updates/downloadtheme?name=Missing.wav");
    EXPECT_TRUE(menu.goesOn("-1, 1"));
    EXPECT_TRUE(soundComesTo(true));
}

TEST_F(Soundscape, PlaysOnlyListedFilesOfItsFolder) {
    ASSERT_NO_FATAL_FAILURE(switchOn());
    for (const std::string theme : {"../x.wav", "Unlisted.wav", "Missing.wav"}) {
        UserPreferenceConfig preferences = configuration->GetUserPreferences();
        preferences.defaultSoundscapeTheme.value = theme;
        configuration->SetUserPreferences(preferences, true);
        sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, 0);
        ASSERT_TRUE(menu.goesOn("-1, 0")) << theme;
    }
    EXPECT_TRUE(eventually([this] { return logHolds("Cannot find file for theme: ../x.wav"); }));
    list(R"([{"themes": 3}])");
    sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, 0);
    EXPECT_TRUE(menu.goesOn("-1, 0"));
    EXPECT_EQ(recorder.heard(), "");
}

TEST_F(Soundscape, EndsInAFadeAndStartsAgain) {
    ASSERT_NO_FATAL_FAILURE(switchOn());
    for (int request = 0; request < 100; ++request) // fades for some minutes
        sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, request % 2);
    ASSERT_TRUE(soundComesTo(true));
    prefer("enableSoundscaping", "false");
    EXPECT_FALSE(runs());
    EXPECT_LT(std::ranges::count(menu.text(), ','), 20);
    EXPECT_TRUE(soundComesTo(false));

    prefer("enableSoundscaping", "true");
    headset->type("don");
    EXPECT_TRUE(soundComesTo(true));
}

} // namespace
