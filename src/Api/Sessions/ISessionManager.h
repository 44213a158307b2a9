#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/DeviceStateEventArgs.h"
#include "Api/Sessions/SMResult.h"
#include "Portico/Export.h"

#include <cstdint>

class ICallManagerState;
class IDevice;
class ISession;
class IUserPreference;

enum eSessionMgrOption : int32_t {
    SM_OPTION_SUPPRESS_DIAL_TONE = 1,
    SM_OPTION_PLUGINS = 2,               ///< 1: load the plug-ins
    SM_OPTION_SOUNDSCAPE_PLAY_STATE = 3, ///< a SoundScaping::PlayState, fired to the soundscape listeners
    SM_OPTION_SOUNDSCAPE_MENU_STATE = 4, ///< a SoundScaping::MenuState, likewise
};

/// What plug-ins report of themselves (1 to 5) and what their loader adds (6 to 9).
enum ePluginState : int32_t {
    PLUGIN_STATE_UNKNOWN = 0,
    PLUGIN_STATE_ATTACHED = 1, ///< the softphone runs
    PLUGIN_STATE_ACTIVE = 2,   ///< the link to it is up
    PLUGIN_STATE_ONLINE = 3,
    PLUGIN_STATE_OFFLINE = 4,
    PLUGIN_STATE_INACTIVE = 5, ///< the softphone is gone
    PLUGIN_STATE_PROCESSED = 6,
    PLUGIN_STATE_INITIALIZED = 7,
    PLUGIN_STATE_UNLOADED = 9,
};
using PluginState = ePluginState;

/// Told of every change of calls and devices, on the thread that made it and often with the call manager's
/// lock held: queue and return. Results are ignored.
class ISessionManagerEvents {
public:
    virtual bool OnCallStateChanged(const CallStateEventArgs& args) = 0;
    virtual bool OnDeviceStateChanged(const DeviceStateEventArgs& args) = 0;

protected:
    virtual ~ISessionManagerEvents() = default;
};

/// Where clients of the framework meet call control. Owned by the runtime: never deleted by its users. May be
/// used from any thread. Null out-pointers answer 2, an exception or a missing call manager 1.
class TESSEL_API ISessionManager {
public:
    /// Registers a program that has no plug-in id of its own; it gets 9300, 9400 … The session is the
    /// caller's.
    virtual SMResult registerSession(const wchar_t* name, ISession** session) = 0;
    /// Ends the session's calls; the object stays the caller's. 4 when it is not registered.
    virtual SMResult unregisterSession(ISession* session) = 0;
    virtual SMResult setPluginStatus(int32_t pluginId, PluginState state) = 0;
    virtual SMResult getActive(int32_t pluginId, bool& active) = 0;
    virtual SMResult setOption(eSessionMgrOption option, int32_t value) = 0;
    virtual SMResult getOption(eSessionMgrOption option, int32_t* value, int16_t size, int16_t* count) = 0;
    /// 0 when the list of listeners changed, else 1. Listeners are not owned; unregistering waits for a
    /// running call.
    virtual SMResult registerCallback(ISessionManagerEvents* events) = 0;
    virtual SMResult unregisterCallback(ISessionManagerEvents* events) = 0;
    virtual SMResult getUserPreference(IUserPreference** preference) = 0; ///< not the caller's
    virtual SMResult getCallManagerState(ICallManagerState** state) = 0;  ///< a new snapshot, the caller's
    /// A new object that always stands for the device that is active then; the caller's.
    virtual SMResult getActiveDevice(IDevice** device) = 0;
    /// The same for the device with this path; handed out also when there is none yet, with result 1.
    virtual SMResult getDeviceForPath(const wchar_t* path, IDevice** device) = 0;

protected:
    virtual ~ISessionManager() = default;
};
