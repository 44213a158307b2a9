#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Base/SerialQueue.h"
#include "Plugins/Services/Meadowsong/AudioPlayer.h"
#include "Portico/Clock.h"

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace Meadowsong {

/// Plays the user's soundscape theme while the headset is worn and no call is open. The callbacks may come on
/// any thread, also under the call manager's lock. They only take note and queue; the event thread does all
/// the playing, and reports the menu state and the play time.
class CSoundScapePlugin : public IPlugin,
                          public ISessionManagerEvents,
                          public IConfigurationChangedListener,
                          public ISessionManagerIntSoundscapeEvents {
public:
    CSoundScapePlugin() = default;
    ~CSoundScapePlugin() override = default;
    CSoundScapePlugin(const CSoundScapePlugin&) = delete;
    CSoundScapePlugin& operator=(const CSoundScapePlugin&) = delete;

    int32_t init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) override;
    /// Stops the sound without waiting for a fade.
    int32_t exit() override;
    /// Writes nothing.
    int32_t getPluginName(wchar_t*, int32_t) override { return 0; }

    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override;
    void onSoundscapeChangePlayingState(const SoundScaping::PlayState& state) override;
    void onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) override;
    void OnUserPreferencesChanged(const UserPreferenceConfig&) override { followChoice(); }
    void OnGeneralPreferencesChanged(const GeneralPreferences&) override {}
    void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override {}
    /// The plug-in itself causes these two events, so it ignores them.
    void onSoundscapeChangeMenuState(const SoundScaping::MenuState&) override {}
    void onSoundscapeThemePaused(const double&) override {}

private:
    enum class Event {
        Reset,
        ResetForDevice, ///< and tells the menu that it may offer to play
        ResetAndResumePlay,
        Play,
        PlayForDon, ///< in a call it waits for the call's end
        Pause,
        PauseForDoff, ///< nothing plays in a call
        PauseForCall,
        ResumeOnlyIfPaused,
        StopProcessing,
        StartProcessing,
    };
    enum MenuState : int32_t { Busy = -1, Silent = 0, Playing = 1 };

    static const char* textOf(Event event);

    void queue(Event event);
    void queueLocked(Event event);
    /// Goes on with the chosen theme. Until that has been downloaded, the one before stays.
    void followChoice();
    /// Does so too, but falls silent when the chosen theme is not listed any more. It also looks for the
    /// active device if no event has told of it.
    void checkThemeAndDevice();
    /// Goes on with this theme, if it is a new one.
    void changeTheme(const std::string& theme);
    /// Whether the user wants the headset's wearing sensor to start and stop the sound.
    bool followsHeadset() const;
    /// Returns whether the event opens a mobile call.
    bool noteMobileCall(const CallStateEventArgs& args);
    void wearingChanged(const char* name, bool isWorn);
    void deviceBecameActive(const std::wstring& path);
    void deviceLeft(const std::wstring& path);
    void setMenuState(MenuState state);

    // On the event thread.
    void process(Event event);
    void act(Event event);
    void resetActiveDevicePath();
    void resetAndResumePlay();
    // These return whether it is heard.
    bool play();
    bool startPlayer();
    void pause();
    void reportPlayTime();
    bool isInCall();
    // The wearing sensor is not heard during calls. The first of these notes what it says as a call begins,
    // and the second does after the last call what a change has asked for.
    void noteWearing();
    void catchUpWithWearing();
    bool isNews(bool isWorn);

    ISessionManager* m_sessionManager = nullptr;
    ISessionManagerInt* m_sessionManagerInt = nullptr;
    IConfigurationManager* m_configuration = nullptr; ///< may be missing
    ISession* m_session = nullptr;
    std::mutex m_startMutex; ///< held during `init` and `exit`
    std::atomic<bool> m_isRunning = false;
    std::atomic<bool> m_deviceReady = false; ///< the player has the theme, and there is an active device

    std::mutex m_mutex;              ///< guards the state below, and keeps the thread alive during a post
    std::wstring m_activeDevicePath; ///< cut to the length that a device event carries
    bool m_isDeviceGone = false;     ///< what `m_ignoring` will be when the thread has caught up
    std::string m_themePath;         ///< what the player gets
    std::set<std::wstring> m_devicesInMobileCall;
    std::optional<bool> m_isWorn; ///< the active headset, as last heard or read

    // Only on the event thread.
    std::optional<AudioPlayer> m_player;
    bool m_playing = false; ///< wanted, also during a call and while the theme is missing
    bool m_ignoring = false;
    std::optional<Platform::TimePoint> m_playStart;

    std::optional<Platform::SerialQueue> m_eventThread;
};

} // namespace Meadowsong
