#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Updates/IUpdateNotifier.h"
#include "Base/SerialQueue.h"
#include "Portico/Clock.h"
#include "Programs/TesselClientHost/Tray/TrayDevice.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace ClientHost {

/// Follows the framework and keeps the tray up to date: the attached devices, the primary one among them, its
/// battery and mute state, the soundscape, and waiting updates.
///
/// All its state belongs to one worker thread, which also makes every call into the framework. Callbacks and
/// menu actions only queue work there, so it has no lock that a framework thread could wait for. The public
/// operations may be called from any thread.
class SysTrayMenu final : ISessionManagerEvents,
                          ISessionManagerEventsExt,
                          ISessionManagerIntSoundscapeEvents,
                          IUpdateNotifierListener,
                          IBatteryWatcherListener,
                          INotificationManagerIntEvents,
                          IDeviceManagerCallback,
                          IConfigurationChangedListener,
                          TrayDevice::Events {
public:
    /// The services outlive this object. Any of them may be null.
    struct Services {
        IDeviceManager* devices = nullptr;
        ISessionManager* sessions = nullptr;
        ISessionManagerInt* sessionsInt = nullptr;
        IConfigurationManager* configuration = nullptr;
        IUpdateNotifier* updates = nullptr;
        IBatteryWatcher* batteries = nullptr;
    };

    /// `menus` and `notifications`, which may be null, outlive this object.
    SysTrayMenu(std::shared_ptr<ISystemTray> tray, MenuHandler& menus,
                INotificationManagerInt* notifications);
    /// Releases all devices. `Init` must have returned, and no menu action may run from now on.
    ~SysTrayMenu() override;

    void ShowTray() { m_tray->ShowTray(); }
    /// Waits for the page's texts, then starts to follow the framework. Only the first call counts.
    void Init(const Services& services);
    void EnableQuitMenuItem(bool enable);

private:
    using Task = std::function<void()>;

    /// Hands each task to the worker a fixed time after it came. `stop` drops those that still wait.
    class Delay {
    public:
        Delay(Platform::SerialQueue& worker, Platform::Duration duration)
            : m_worker(worker), m_duration(duration) {}
        void post(Task task);
        void stop();

    private:
        Platform::SerialQueue& m_worker;
        const Platform::Duration m_duration;
        std::mutex m_mutex; ///< guards m_isStopped
        std::condition_variable m_changed;
        bool m_isStopped = false;
        Platform::SerialQueue m_waiter{"TrayDelay"};
    };

    // Callbacks, on the framework's threads.
    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override;
    void onSystemResuming() override;
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override;
    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    void onCallControlChanged(const bool& enabled) override;
    void onPluginStateChanged(const PluginEventArgs& args) override;
    void onSoundscapeChangeMenuState(const SoundScaping::MenuState& state) override;
    void onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) override;
    void OnUserPreferencesChanged(const UserPreferenceConfig& preferences) override;
    void ReceiveNotification(const wchar_t* const& name) override;
    void UpdatesListed(const std::vector<IUpdateCoordinator::Info>& updates) override;
    void OnBatteryEvent() override;
    void onMute(const std::wstring& path, bool isMuted) override;
    void onHeadsetState(const std::wstring& path, const HeadsetStateEventArgs& args) override;
    void onChildLink(const std::wstring& path, TrayDevice::Address address, bool isConnected) override;
    void onChildState(const std::wstring& path, HeadsetState state) override;
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {}
    void onSoundscapeChangePlayingState(const SoundScaping::PlayState&) override {}
    void onSoundscapeThemePaused(const double&) override {}
    void OnGeneralPreferencesChanged(const GeneralPreferences&) override {}
    void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override {}

    /// `post` queues a task that is dropped unless the menu is running when its turn comes. `postFor` also
    /// drops it unless the device at `path` is followed then.
    void post(Task task);
    void postFor(const std::wstring& path, std::function<void(TrayDevice&)> task);

    // All that follows runs on the worker.
    void Start();
    void Exit();
    void attachDevices(bool (*wanted)(int productId) = nullptr);
    TrayDevice* attach(std::shared_ptr<IDevice> device);
    void internalDeviceRemoved(const std::wstring& path);
    void EraseDeviceConnectedDirectly(int productId);
    void DetachAllDevices();
    void followDevices();

    TrayDevice* find(const std::wstring& path) const;
    void followCall(eCallState state, int32_t callId, const std::wstring& path);
    void choosePrimaryDevice();
    void ResetPrimaryDeviceProperties();
    void UpdatePrimaryDeviceName();
    void setName(TrayDevice& device, const std::wstring& name);
    void ScanForConnectedDevices();

    void reactTo(TrayDevice& device, const HeadsetStateEventArgs& args);
    void muteChanged(bool isMuted);
    void ProcessMute(bool mute);
    void ProcessSoundscape();
    void toggleVoiceNotes();
    void endVoiceNotes();
    void showMuteReminder(const std::wstring& title);

    void refresh();
    void refreshLater();
    TrayState::Primary primaryState() const;
    void QueryBatteryInfo(TrayState& state);
    bool isSoundscapeAvailable() const;

    const std::shared_ptr<ISystemTray> m_tray;
    MenuHandler& m_menus;
    INotificationManagerInt* const m_notifications;
    TrayView m_view;
    Services m_services;

    bool m_isInitialized = false;
    bool m_isUpdating = false; ///< a firmware update runs
    bool m_isRunning = false;  ///< between `Start` and `Exit`
    bool m_isSuspended = false;
    bool m_hasCallControl = true;
    bool m_isRefreshDue = false;

    std::map<std::wstring, std::unique_ptr<TrayDevice>> m_devices; ///< by path
    struct Talk {
        int32_t callId;
        std::wstring path; ///< of its headset
    };
    std::optional<Talk> m_talk;      ///< the call in progress
    TrayDevice* m_primary = nullptr; ///< one of `m_devices`
    std::wstring m_primaryName;
    bool m_isMuted = false;
    std::optional<bool> m_requestedMute; ///< the menu has asked for this change, which needs no balloon
    enum class Scan { Due, Pending, Done } m_scan = Scan::Due;

    TrayState::Soundscape m_soundscape;
    TrayState::AgentAudio m_agent;
    std::wstring m_agentPath;

    Platform::SerialQueue m_worker{"TrayMenu"};
    Delay m_afterASecond{m_worker, std::chrono::seconds(1)};
    Delay m_afterTenSeconds{m_worker, std::chrono::seconds(10)};
};

} // namespace ClientHost
