#pragma once

#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/PluginProperties.h"
#include "Portico/Export.h"
#include "Portico/LogWriter.h"
#include "Utility/Processes/ProcessWatcher.h"

#include <cstdint>
#include <string>
#include <vector>

class IContact;
class IDevice;
class IDeviceGroup;
class ISession;
enum TesselLogLevel : int32_t; // defined in Utility/Log/Logger.h

struct PluginEventArgs {
    int32_t pluginId = 0;
    int32_t pluginState = 0; ///< ePluginState
};

enum ThirdPartyAppPluginState : int32_t {
    THIRD_PARTY_APP_REGISTERED = 1,
    THIRD_PARTY_APP_UNREGISTERED = 2,
};

/// A session of a program that is none of the maker's plug-ins.
struct ThirdPartyAppPluginEventArgs {
    wchar_t name[512] = {}; ///< terminated; a longer name is cut, and `pluginId` is 0 then
    int32_t pluginId = 0;
    ThirdPartyAppPluginState state{};
};

/// The virtual-desktop session, as the virtual desktop describes it. All texts are terminated.
struct VDIInfo {
    char clientType[256];
    char user[256];
    char domain[256];
    char sessionServer[256];
    char interfaceVersion[256];
    char vdiClientId[256];
    char clientPath[256];
    char clientVersion[256];
    char clientInstanceId[256];
    int32_t serverPort;
};

namespace SoundScaping {
struct PlayState {
    int32_t value = 0; ///< 0 means play, any other value pause
};
struct MenuState {
    int32_t value = 0; ///< -1 busy, 0 not playing, 1 playing
};
struct DownloadState {
    enum : int32_t { Started = 0, Finished = 1, Failed = 2 };
    int32_t value = Started;
};
} // namespace SoundScaping

// The listeners below are called on the thread that made the change, while the session manager holds none of
// its locks.

class ISessionManagerEventsExt {
public:
    virtual void onPluginStateChanged(const PluginEventArgs& args) = 0;
    virtual void onCallControlChanged(const bool& enabled) = 0;
    virtual void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs& args) = 0;

protected:
    virtual ~ISessionManagerEventsExt() = default;
};

/// Receives the arrival and removal of devices. The session manager implements it too, as its last base
/// class. That is how it learns of an arrival before the call manager does, and of a removal after it.
class ISessionManagerIntDevEvents {
public:
    virtual void onDeviceAdded(const wchar_t* path) = 0;
    virtual void onDeviceRemoved(const wchar_t* path) = 0;

protected:
    virtual ~ISessionManagerIntDevEvents() = default;
};

class ISessionManagerIntVDIEvents {
public:
    virtual void onVDIInfoChanged(const VDIInfo& info) = 0;

protected:
    virtual ~ISessionManagerIntVDIEvents() = default;
};

class ISessionManagerIntSoundscapeEvents {
public:
    virtual void onSoundscapeChangePlayingState(const SoundScaping::PlayState& state) = 0;
    virtual void onSoundscapeChangeMenuState(const SoundScaping::MenuState& state) = 0;
    virtual void onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) = 0;
    virtual void onSoundscapeThemePaused(const double& milliseconds) = 0;

protected:
    virtual ~ISessionManagerIntSoundscapeEvents() = default;
};

/// Adds to `ISessionManager` what the framework itself and its plug-ins need. The same object implements
/// both, under the same rules. Subscribing and unsubscribing return SM_RESULT_SUCCESS when the list of
/// listeners changed, and SM_RESULT_FAIL otherwise.
class TESSEL_API ISessionManagerInt {
public:
    /// Registers a session under this plug-in id. An existing session of the same name is unregistered first.
    virtual SMResult registerSession(const wchar_t* name, int32_t pluginId, ISession** session) = 0;
    virtual SMResult regCbPluginEvents(ISessionManagerEventsExt* events) = 0;
    virtual SMResult unregCbPluginEvents(ISessionManagerEventsExt* events) = 0;
    virtual SMResult GetPluginProperties(int32_t pluginId, PluginMetadata& metadata) = 0;
    virtual SMResult LoadPlugin(int32_t pluginId) = 0;
    virtual SMResult LoadLibfile(const std::string& path) = 0;
    /// Only the host program calls this, before it lets the plug-ins load.
    virtual void SetPluginPaths(const std::vector<std::wstring>& directories) = 0;
    virtual const std::vector<std::wstring>& GetPluginPaths() = 0;
    virtual SMResult UnloadPlugin(int32_t pluginId) = 0;
    /// Asks the plug-in's session to dial. Returns SM_RESULT_NOT_FOUND when the plug-in has no session.
    virtual SMResult MakeCall(int32_t pluginId, IContact* contact) = 0;
    virtual SMResult getDevices(IDeviceGroup** devices) = 0;
    virtual SMResult getDevice(const wchar_t* path, IDevice** device) = 0;
    virtual SMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** devices) = 0;
    virtual SMResult SetLogLevel(TesselLogLevel level) = 0;
    virtual SMResult SetCallControl(bool enable) = 0;
    virtual SMResult SetActiveDevice(int32_t productId) = 0;
    virtual SMResult SetActiveDevice(const std::wstring& path) = 0;
    virtual SMResult GetPluginId(int32_t& pluginId, const std::wstring& name) = 0;
    virtual SMResult GetPluginNameExternal(int32_t pluginId, wchar_t* buffer, int32_t length) = 0;
    virtual SMResult GetPluginName(int32_t pluginId, std::wstring& name) = 0;
    virtual std::vector<ThirdPartyAppPluginEventArgs> GetThirdPartyApps() = 0;
    virtual SMResult regCbDevEvents(ISessionManagerIntDevEvents* events) = 0;
    virtual SMResult unregCbDevEvents(ISessionManagerIntDevEvents* events) = 0;
    virtual LogFunction GetLoggerProxy() = 0; ///< for a plug-in's `LogWriterStub_Init`
    virtual SMResult regVDIEvents(ISessionManagerIntVDIEvents* events) = 0;
    virtual SMResult unregVDIEvents(ISessionManagerIntVDIEvents* events) = 0;
    virtual SMResult regSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events) = 0;
    virtual SMResult unregSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events) = 0;
    virtual void setSoundscapeThemeDownloadStatus(SoundScaping::DownloadState state) = 0;
    virtual void setSoundscapeThemePlayTime(double milliseconds) = 0;
    virtual SMResult SetVDIInfo(const VDIInfo& info) = 0;
    virtual SMResult GetVDIInfo(VDIInfo& info) = 0; ///< all zero before the first `SetVDIInfo`
    virtual bool isAnyCallActive() = 0;
    virtual int32_t numOfCallsActive() = 0;
    virtual int32_t AddProcWatch(const wchar_t* processName, ProcWatch_Callback callback) = 0;
    virtual int32_t RemoveProcWatch(const wchar_t* processName, ProcWatch_Callback callback) = 0;

protected:
    virtual ~ISessionManagerInt() = default;
};
