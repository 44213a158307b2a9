#pragma once

#include "Api/Calls/CallTypes.h"

#include <cstdint>

class ICall;
class ICallManagerCallback;
class ICallManagerState;
class IContact;
class IDevice;
class ISession;
class ISessionManager;
class IUserPreference;
enum eSessionMgrOption : int32_t;

/// Call control as sessions and the session manager use it.
///
/// With the commands from `incomingCall` to `eventActionFailed` a softphone reports its own calls, using its
/// own call ids. They may be called from any thread, finish before they return, and notify the softphone and
/// the listeners on that thread. They return CM_RESULT_INVALID_ARGUMENT for a null session or call,
/// CM_RESULT_FAIL after an exception, and CM_RESULT_SUCCESS for an unknown call. The caller keeps ownership
/// of calls and contacts.
class ICallManager {
public:
    virtual CMResult incomingCall(ISession* session, ICall* call, IContact* contact, RingTone tone,
                                  eAudioRoute route) = 0;
    virtual CMResult outgoingCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route) = 0;
    virtual CMResult terminateCall(ISession* session, ICall* call) = 0;
    virtual CMResult answeredCall(ISession* session, ICall* call) = 0;
    virtual CMResult holdCall(ISession* session, ICall* call) = 0;
    virtual CMResult resumeCall(ISession* session, ICall* call) = 0;
    /// Reports a call that was already in progress when the softphone began to report.
    virtual CMResult insertCall(ISession* session, ICall* call, IContact* contact) = 0;
    virtual CMResult muteCall(ISession* session, bool mute) = 0;
    virtual CMResult setAudioRoute(ISession* session, ICall* call, eAudioRoute route) = 0;
    /// Opens or closes the headset's audio outside a call.
    virtual CMResult enableAudio(ISession* session, bool enable) = 0;
    /// Asks the user's default softphone to dial.
    virtual CMResult makeCall(ISession* session, IContact* contact) = 0;
    virtual CMResult setConferenceId(ISession* session, ICall* call) = 0;
    /// Reports that the softphone could not do what the headset asked for, and undoes the last hold or
    /// resume.
    virtual CMResult eventActionFailed(ISession* session, ICall* call) = 0;

    /// Never call `setCallControl` or `setActiveDevice` from inside an event of a device or of the call
    /// manager: they wait for that event to end.
    virtual CMResult setCallControl(bool enable) = 0;
    virtual CMResult setActiveDevice(const wchar_t* path) = 0;

    /// Listeners are not owned; one that is registered twice is called twice. Returns false for null.
    virtual bool registerCallback(ICallManagerCallback* callback) = 0;
    virtual bool unregisterCallback(ICallManagerCallback* callback) = 0;

    /// Stores the active device, or the one with this path. The caller does not own it, and an unplug may
    /// destroy it at any moment. To use a device safely, get a shared pointer to it from `IDeviceSource`.
    virtual bool getDevice(IDevice** out) = 0;
    virtual bool getDevice(const wchar_t* path, IDevice** out) = 0;

    virtual IUserPreference* getUserPreference() = 0; ///< null before `Init`; not owned by the caller
    /// Ends the threads and destroys the call manager; never call it from one of its events.
    virtual void Exit() = 0;
    /// Ends every call of the session without telling the session.
    virtual void sessionRemoved(ISession* session) = 0;
    /// Takes a snapshot of the calls, which the caller owns.
    virtual ICallManagerState* getState() = 0;
    virtual void setOption(eSessionMgrOption option, int32_t value) = 0;
    virtual void Init(ISessionManager* sessionManager) = 0;
    virtual ~ICallManager() = default;
};
