#include "CallManager/Handlers/DisplayDeviceCallHandler.h"

#include "CallManager/Sessions/Session.h"

#include <algorithm>
#include <memory>

namespace {

/// The plug-in ids, by display id; 0 where there is none.
constexpr int32_t kPluginIds[] = {
    0,    2100, 1000, 1100, 1200, 1300, 2200, 0,    2000, 1400, 1500, 1700, 2800,
    1800, 3100, 2900, 3500, 3600, 3700, 3800, 3900, 4100, 4300, 4400, 4600,
};

} // namespace

DisplayDeviceCall* DisplayDeviceCallHandler::getDisplayCall(Corvex::ptCall call, Corvex::DeviceInfo* device) {
    const bool endedUnanswered = call->m_state == INTERNAL_CALL_STATE_IDLE && isUnanswered(call->m_prevState);
    const bool shown = call->m_device == device || isUnanswered(call->m_state) || endedUnanswered;
    return shown ? getDisplayCallFromCall(call) : nullptr;
}

DisplayDeviceCall* DisplayDeviceCallHandler::getDisplayCallFromCall(Corvex::ptCall call) {
    std::unique_ptr<DisplayDeviceCall, IDisposableDeleter> shown(new DisplayDeviceCall);
    DM_GUID sessionId;
    std::ranges::copy(call->m_session->getGuid(), sessionId.bytes);
    shown->setSessionId(sessionId);
    shown->setCallId(call->m_callId->getID());
    shown->setCallState(GetDDCallState(call->m_state));
    int32_t pluginId = 0;
    call->m_session->getPluginId(&pluginId);
    shown->setSoftphoneID(GetDDSoftphoneId(pluginId));
    if (Corvex::Contact* const contact = call->m_contact.get()) {
        const wchar_t* const name = contact->getName();
        shown->setCallerId(*name ? name : contact->getPhone());
        shown->setFriendlyName(contact->getFriendlyName());
    }
    return shown.release();
}

DDCallState DisplayDeviceCallHandler::GetDDCallState(eInternalCallState state) {
    switch (state) {
    case INTERNAL_CALL_STATE_IDLE:
        return DD_CALL_STATE_IDLE;
    case INTERNAL_CALL_STATE_WAIT_RINGING:
    case INTERNAL_CALL_STATE_RINGING:
        return DD_CALL_STATE_RINGING;
    case INTERNAL_CALL_STATE_CONNECTED:
        return DD_CALL_STATE_CONNECTED;
    case INTERNAL_CALL_STATE_HOLD:
        return DD_CALL_STATE_HELD;
    }
    return DD_CALL_STATE_UNKNOWN;
}

DDSoftphoneID DisplayDeviceCallHandler::GetDDSoftphoneId(int32_t pluginId) {
    const auto found = std::find(std::begin(kPluginIds), std::end(kPluginIds), pluginId);
    return found == std::end(kPluginIds) ? 0 : static_cast<DDSoftphoneID>(found - std::begin(kPluginIds));
}

int32_t DisplayDeviceCallHandler::GetSoftphoneId(DDSoftphoneID softphone) {
    const auto index = static_cast<size_t>(softphone);
    return index < std::size(kPluginIds) ? kPluginIds[index] : 0;
}
