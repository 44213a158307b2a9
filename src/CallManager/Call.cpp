#include "CallManager/Call.h"

#include "Api/Calls/CallStateEventArgs.h"
#include "Base/Trace.h"
#include "CallManager/Sessions/Session.h"

namespace Corvex {

Call::Call(ISession* session, ICall* call, IContact* contact, bool incoming)
    : m_incoming(incoming), m_actionSource(ACTION_SOURCE_SOFTPHONE) {
    FUNCLOG;
    if (contact) m_contact = std::make_unique<Contact>(contact);
    if (session) m_session = std::make_shared<Session>(dynamic_cast<Session&>(*session));
    if (!call) return;
    m_callId = std::make_shared<CallIDExt>(call->getID());
    m_callId->setConferenceID(call->getConferenceID());
    m_callId->setInConference(call->getInConference());
}

Call::~Call() = default;

void Call::AddConferenceCall(ptCall other) {
    const std::lock_guard lock(m_conferenceMutex);
    m_conferenceCalls.insert(std::move(other));
}

void Call::RemoveConferenceCall(ptCall other) {
    const std::lock_guard lock(m_conferenceMutex);
    m_conferenceCalls.erase(other);
}

std::set<ptCall> Call::GetConferenceCalls() const {
    const std::lock_guard lock(m_conferenceMutex);
    return m_conferenceCalls;
}

bool Call::sharesConferenceWith(const Call& other) const {
    return m_callId->getInConference() && other.m_callId->getInConference() &&
           m_callId->getConferenceID() == other.m_callId->getConferenceID();
}

void Call::UpdateRingingDuration() {
    if (isUnanswered(m_prevState)) m_ringingDuration = wholeSeconds(Platform::now() - m_startTime);
}

} // namespace Corvex
