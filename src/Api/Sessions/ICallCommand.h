#pragma once

#include "Api/Calls/CallTypes.h"

class ICall;
class IContact;

/// What a session's client reports of its calls, named by its own ids. See `ICallManager` for threads and
/// results. The client ends it with `Release`, before the session.
class ICallCommand {
public:
    virtual void Release() = 0;
    virtual CMResult incomingCall(ICall* call, IContact* contact, RingTone tone, eAudioRoute route) = 0;
    virtual CMResult outgoingCall(ICall* call, IContact* contact, eAudioRoute route) = 0;
    virtual CMResult terminateCall(ICall* call) = 0;
    virtual CMResult answeredCall(ICall* call) = 0;
    virtual CMResult holdCall(ICall* call) = 0;
    virtual CMResult resumeCall(ICall* call) = 0;
    virtual CMResult insertCall(ICall* call, IContact* contact) = 0;
    virtual CMResult muteCall(bool mute) = 0;
    virtual CMResult setAudioRoute(ICall* call, eAudioRoute route) = 0;
    virtual CMResult makeCall(IContact* contact) = 0;
    virtual CMResult setConferenceId(ICall* call) = 0;
    virtual ~ICallCommand() = default;
};
