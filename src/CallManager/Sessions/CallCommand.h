#pragma once

#include "Api/Sessions/ICallCommand.h"

class ICallManager;
class ISession;

/// Passes every command on to the call manager, with the session as first argument.
class CallCommand : public ICallCommand {
public:
    /// Neither argument is owned.
    CallCommand(ICallManager* callManager, ISession* session)
        : m_callManager(callManager), m_session(session) {}

    void Release() override;
    CMResult incomingCall(ICall* call, IContact* contact, RingTone tone, eAudioRoute route) override;
    CMResult outgoingCall(ICall* call, IContact* contact, eAudioRoute route) override;
    CMResult terminateCall(ICall* call) override;
    CMResult answeredCall(ICall* call) override;
    CMResult holdCall(ICall* call) override;
    CMResult resumeCall(ICall* call) override;
    CMResult insertCall(ICall* call, IContact* contact) override;
    CMResult muteCall(bool mute) override;
    CMResult setAudioRoute(ICall* call, eAudioRoute route) override;
    CMResult makeCall(IContact* contact) override;
    CMResult setConferenceId(ICall* call) override;

private:
    ICallManager* const m_callManager;
    ISession* const m_session;
};
