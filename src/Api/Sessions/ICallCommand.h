#pragma once

#include "Api/Calls/CallTypes.h"

class ICall;
class IContact;

/// Through this interface a session's client reports its calls, using its own call ids. See `ICallManager`
/// for threads and results. The client must `Release` it before it releases the session.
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
