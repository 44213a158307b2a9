#include "CallManager/Sessions/CallCommand.h"

#include "Api/Calls/ICallManager.h"

void CallCommand::Release() {
    delete this;
}

CMResult CallCommand::incomingCall(ICall* call, IContact* contact, RingTone tone, eAudioRoute route) {
    return m_callManager->incomingCall(m_session, call, contact, tone, route);
}

CMResult CallCommand::outgoingCall(ICall* call, IContact* contact, eAudioRoute route) {
    return m_callManager->outgoingCall(m_session, call, contact, route);
}

CMResult CallCommand::terminateCall(ICall* call) {
    return m_callManager->terminateCall(m_session, call);
}

CMResult CallCommand::answeredCall(ICall* call) {
    return m_callManager->answeredCall(m_session, call);
}

CMResult CallCommand::holdCall(ICall* call) {
    return m_callManager->holdCall(m_session, call);
}

CMResult CallCommand::resumeCall(ICall* call) {
    return m_callManager->resumeCall(m_session, call);
}

CMResult CallCommand::insertCall(ICall* call, IContact* contact) {
    return m_callManager->insertCall(m_session, call, contact);
}

CMResult CallCommand::muteCall(bool mute) {
    return m_callManager->muteCall(m_session, mute);
}

CMResult CallCommand::setAudioRoute(ICall* call, eAudioRoute route) {
    return m_callManager->setAudioRoute(m_session, call, route);
}

CMResult CallCommand::makeCall(IContact* contact) {
    return m_callManager->makeCall(m_session, contact);
}

CMResult CallCommand::setConferenceId(ICall* call) {
    return m_callManager->setConferenceId(m_session, call);
}
