#pragma once

#include "Api/Calls/ICallManagerCallback.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Base/Observable.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class ICallInfo;
class IDeviceManager;
class PluginLoader;
class Session;

namespace Corvex {
class CallManager;
}

/// Where softphones, media players and services meet call control. It owns the call manager and the plug-ins,
/// knows the registered sessions, and tells its listeners what happens to calls, devices and plug-ins. The
/// runtime makes one; tests make their own. All operations may be called from any thread.
///
/// Its locks are leaves: they are held while a value is read or replaced, and never while a plug-in, a
/// listener or the call manager is called. So every operation may be called from inside an event.
class SessionManager final : public ISessionManager,
                             public ISessionManagerInt,
                             public ICallManagerCallback,
                             public INotificationManagerIntEvents,
                             public ISessionManagerIntDevEvents {
public:
    /// Whether the configuration lets this plug-in run. It is asked each time before PluginId::Citrix or
    /// PluginId::SoundScape is initialised.
    using PluginFilter = std::function<bool(int32_t pluginId)>;

    /// Starts call control; plug-ins are loaded by `setOption(SM_OPTION_PLUGINS, 1)`. The managers are not
    /// owned and may be null. Without a filter every plug-in may run. Throws when call control cannot start.
    SessionManager(IDeviceManager* deviceManager, INotificationManagerInt* notificationManager,
                   PluginFilter mayRun = {});
    /// Ends what `Exit` has not ended yet.
    ~SessionManager();

    /// Ends the plug-ins and then call control, for good. Returns when their threads have ended, so never
    /// call it from one of them or from inside an event.
    void Exit();

    /// Whether the id is of the maker's own plug-ins; other programs' sessions are reported to the listeners.
    static bool isCorvexPlugin(int32_t pluginId);

    // ISessionManager
    SMResult registerSession(const wchar_t* name, ISession** session) override;
    SMResult unregisterSession(ISession* session) override;
    SMResult setPluginStatus(int32_t pluginId, PluginState state) override;
    SMResult getActive(int32_t pluginId, bool& active) override;
    SMResult setOption(eSessionMgrOption option, int32_t value) override;
    SMResult getOption(eSessionMgrOption option, int32_t* value, int16_t size, int16_t* count) override;
    SMResult registerCallback(ISessionManagerEvents* events) override;
    SMResult unregisterCallback(ISessionManagerEvents* events) override;
    SMResult getUserPreference(IUserPreference** preference) override;
    SMResult getCallManagerState(ICallManagerState** state) override;
    SMResult getActiveDevice(IDevice** device) override;
    SMResult getDeviceForPath(const wchar_t* path, IDevice** device) override;

    // ISessionManagerInt
    SMResult registerSession(const wchar_t* name, int32_t pluginId, ISession** session) override;
    SMResult regCbPluginEvents(ISessionManagerEventsExt* events) override;
    SMResult unregCbPluginEvents(ISessionManagerEventsExt* events) override;
    SMResult GetPluginProperties(int32_t pluginId, PluginMetadata& metadata) override;
    SMResult LoadPlugin(int32_t pluginId) override;
    SMResult LoadLibfile(const std::string& path) override;
    void SetPluginPaths(const std::vector<std::wstring>& directories) override;
    const std::vector<std::wstring>& GetPluginPaths() override;
    SMResult UnloadPlugin(int32_t pluginId) override;
    SMResult MakeCall(int32_t pluginId, IContact* contact) override;
    SMResult getDevices(IDeviceGroup** devices) override;
    SMResult getDevice(const wchar_t* path, IDevice** device) override;
    SMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** devices) override;
    SMResult SetLogLevel(TesselLogLevel level) override;
    SMResult SetCallControl(bool enable) override;
    SMResult SetActiveDevice(int32_t productId) override;
    SMResult SetActiveDevice(const std::wstring& path) override;
    SMResult GetPluginId(int32_t& pluginId, const std::wstring& name) override;
    SMResult GetPluginNameExternal(int32_t pluginId, wchar_t* buffer, int32_t length) override;
    SMResult GetPluginName(int32_t pluginId, std::wstring& name) override;
    std::vector<ThirdPartyAppPluginEventArgs> GetThirdPartyApps() override;
    SMResult regCbDevEvents(ISessionManagerIntDevEvents* events) override;
    SMResult unregCbDevEvents(ISessionManagerIntDevEvents* events) override;
    LogFunction GetLoggerProxy() override;
    SMResult regVDIEvents(ISessionManagerIntVDIEvents* events) override;
    SMResult unregVDIEvents(ISessionManagerIntVDIEvents* events) override;
    SMResult regSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events) override;
    SMResult unregSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events) override;
    void setSoundscapeThemeDownloadStatus(SoundScaping::DownloadState state) override;
    void setSoundscapeThemePlayTime(double milliseconds) override;
    SMResult SetVDIInfo(const VDIInfo& info) override;
    SMResult GetVDIInfo(VDIInfo& info) override;
    bool isAnyCallActive() override;
    int32_t numOfCallsActive() override;
    int32_t AddProcWatch(const wchar_t* processName, ProcWatch_Callback callback) override;
    int32_t RemoveProcWatch(const wchar_t* processName, ProcWatch_Callback callback) override;

    // What the call manager and the notification manager tell
    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override;
    void onDeviceAdded(const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;

private:
    // SessionManager.cpp
    void startCallManager();
    void exitCallManager();
    /// Returns null once the call manager is ending. Keep the pointer for one call only, because `Exit` waits
    /// until nobody holds it.
    std::shared_ptr<Corvex::CallManager> callManager() const;
    /// Without `pluginId` the session gets a new id, and may not have the name of a session of the maker's
    /// plug-ins.
    SMResult addSession(const wchar_t* name, std::optional<int32_t> pluginId, ISession** session);
    /// Adds the session, sets `added` and returns null. If a session of this name exists, it takes that one
    /// out instead and returns a copy of it. If that session may not be replaced, it changes nothing and
    /// returns null.
    std::unique_ptr<Session> addOrTakeOut(const wchar_t* name, std::optional<int32_t> pluginId,
                                          Session*& added);
    /// Ends the calls of a session that has left the list, and reports the end of another program's session
    /// to the listeners.
    void tellRemoved(Session& session);
    void tellThirdPartyApp(const std::wstring& name, int32_t pluginId, ThirdPartyAppPluginState state);
    /// Call it with `m_sessionsMutex` held. Returns null when no session has the name.
    Session* sessionNamed(const std::wstring& name) const;
    /// Returns a copy of the plug-in's first session, or null when it has none.
    std::unique_ptr<Session> sessionOf(int32_t pluginId) const;

    void visitCalls(const std::function<void(ICallInfo&)>& visit);
    /// Whether a call belongs to the plug-in of this display name; with an empty name any call counts.
    bool isPluginInCall(const std::wstring& name);

    // SessionManagerPlugins.cpp
    void tellPluginState(int32_t pluginId, int32_t state);
    bool unloadForCallControl();
    static void noteSoftphoneVersion(ProcWatch_Args args); ///< on the process watcher's thread
    static std::wstring softphoneVersion(int32_t pluginId);

    IDeviceManager* const m_deviceManager;
    INotificationManagerInt* const m_notificationManager;

    mutable std::mutex m_sessionsMutex;
    std::vector<Session*> m_sessions; ///< in order of registration; each is owned by whoever registered it

    Observable<ISessionManagerEvents> m_events;
    Observable<ISessionManagerEventsExt> m_pluginEvents;
    Observable<ISessionManagerIntDevEvents> m_deviceEvents;
    Observable<ISessionManagerIntVDIEvents> m_vdiEvents;
    Observable<ISessionManagerIntSoundscapeEvents> m_soundscapeEvents;

    mutable std::mutex m_callManagerMutex; ///< guards the pointer
    std::shared_ptr<Corvex::CallManager> m_callManager;
    std::future<void> m_callManagerUnused; ///< ready when the last share is gone

    std::mutex m_vdiMutex;
    VDIInfo m_vdiInfo{};

    const std::unique_ptr<PluginLoader> m_plugins;
};
