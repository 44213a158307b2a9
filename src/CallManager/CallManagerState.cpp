#include "CallManager/CallManagerState.h"

#include "Base/Trace.h"
#include "CallManager/Call.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/Session.h"

#include <cstring>

namespace Corvex {

CallInfo::CallInfo(const Call& call, bool active)
    : m_callId(call.m_callId->getID()), m_sessionGuid(call.m_session->getGuidString()),
      m_source(pluginNameOf(call.m_session.get()).value_or(L"")), m_active(active),
      m_ringingDuration(call.m_ringingDuration),
      m_callDuration(wholeSeconds(Platform::now() - call.m_startTime)),
      m_answeredInSoftphone(call.m_answeredInSoftphone), m_incoming(call.m_incoming) {}

bool CallInfo::getSessionId(char* buffer, int32_t length) {
    if (!buffer) {
        LOG_ERROR("CallInfo: getSessionId: NULL argument passed");
        return false;
    }
    if (static_cast<int64_t>(m_sessionGuid.size()) >= length) return false;
    std::memcpy(buffer, m_sessionGuid.c_str(), m_sessionGuid.size() + 1);
    return true;
}

bool CallInfo::getSource(wchar_t* buffer, int32_t length) {
    if (!buffer) {
        LOG_ERROR("CallInfo: getSource: NULL argument passed");
        return false;
    }
    if (length < 1) return false;
    buffer[m_source.copy(buffer, static_cast<size_t>(length) - 1)] = L'\0';
    return true;
}

bool CallInfo::getRingingDuration(double* seconds) {
    if (!seconds) {
        LOG_ERROR("CallInfo::getRingingDuration: nullptr argument passed.");
        return false;
    }
    *seconds = m_ringingDuration;
    return true;
}

bool CallInfo::getCallDuration(double* seconds) {
    if (!seconds) {
        LOG_ERROR("CallInfo::getCallDuration: nullptr argument passed.");
        return false;
    }
    *seconds = m_callDuration;
    return true;
}

bool CallManagerState::getCalls(ICallInfoGroup** group) {
    if (!group) return false;
    *group = &m_calls;
    return true;
}

bool CallManagerState::getCallById(int32_t id, ICallInfo** info) {
    if (!info) return false;
    for (uint32_t index = 0; index < m_calls.numCalls(); ++index) {
        ICallInfo* const call = m_calls.getCall(index);
        if (call->getCallId() != id) continue;
        *info = call;
        return true;
    }
    return false;
}

} // namespace Corvex
