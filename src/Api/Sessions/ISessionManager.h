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
    SM_OPTION_PLUGINS = 2,               ///< the value 1 loads the plug-ins
    SM_OPTION_SOUNDSCAPE_PLAY_STATE = 3, ///< sends a SoundScaping::PlayState to the soundscape listeners
    SM_OPTION_SOUNDSCAPE_MENU_STATE = 4, ///< sends a SoundScaping::MenuState to the soundscape listeners
};

/// Plug-ins report the states from PLUGIN_STATE_ATTACHED to PLUGIN_STATE_INACTIVE themselves. Their loader
/// sets those from PLUGIN_STATE_PROCESSED on.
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

/// Receives every change of calls and devices. The callbacks run on the thread that made the change, often
/// with the call manager's lock held: queue the event and return. Their results are ignored.
class ISessionManagerEvents {
public:
    virtual bool OnCallStateChanged(const CallStateEventArgs& args) = 0;
    virtual bool OnDeviceStateChanged(const DeviceStateEventArgs& args) = 0;

protected:
    virtual ~ISessionManagerEvents() = default;
};

/// Gives clients of the framework access to call control. The runtime owns it, so never delete it. It may be
/// used from any thread. Operations return SM_RESULT_INVALID_ARGUMENT for a null out-pointer, and
/// SM_RESULT_FAIL after an exception or when there is no call manager.
class TESSEL_API ISessionManager {
public:
    /// Registers a program that has no plug-in id of its own, and assigns it one (9300, 9400 and so on). The
    /// caller owns the session.
    virtual SMResult registerSession(const wchar_t* name, ISession** session) = 0;
    /// Ends the session's calls; the caller still owns the object. Returns SM_RESULT_NOT_FOUND when the
    /// session is not registered.
    virtual SMResult unregisterSession(ISession* session) = 0;
    virtual SMResult setPluginStatus(int32_t pluginId, PluginState state) = 0;
    virtual SMResult getActive(int32_t pluginId, bool& active) = 0;
    virtual SMResult setOption(eSessionMgrOption option, int32_t value) = 0;
    virtual SMResult getOption(eSessionMgrOption option, int32_t* value, int16_t size, int16_t* count) = 0;
    /// These return SM_RESULT_SUCCESS when the list of listeners changed, and SM_RESULT_FAIL otherwise.
    /// Listeners are not owned. Unregistering waits for a running callback.
    virtual SMResult registerCallback(ISessionManagerEvents* events) = 0;
    virtual SMResult unregisterCallback(ISessionManagerEvents* events) = 0;
    /// The caller does not own the preferences.
    virtual SMResult getUserPreference(IUserPreference** preference) = 0;
    /// Takes a snapshot of the calls, which the caller owns.
    virtual SMResult getCallManagerState(ICallManagerState** state) = 0;
    /// Creates an object that always forwards to whichever device is active. The caller owns it.
    virtual SMResult getActiveDevice(IDevice** device) = 0;
    /// Creates an object that forwards to the device with this path. When that device is not attached yet, it
    /// still hands out the object but returns SM_RESULT_FAIL.
    virtual SMResult getDeviceForPath(const wchar_t* path, IDevice** device) = 0;

protected:
    virtual ~ISessionManager() = default;
};
