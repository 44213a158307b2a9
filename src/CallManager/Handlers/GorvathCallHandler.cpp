#include "CallManager/Handlers/GorvathCallHandler.h"

#include "Api/Devices/IDeviceListener.h"
#include "Base/Trace.h"

namespace Corvex {

GorvathCallHandler::GorvathCallHandler(ICallOperations* manager, DeviceInfo* deviceInfo)
    : DefaultCallHandler(manager, deviceInfo) {
    LOG_INFO("Creating Gorvath call handler");
    readMixer();
}

// --- What the base reports ---------------------------------------------------------------------------------

void GorvathCallHandler::readMixer() {
    const Platform::TimePoint asked = Platform::now();
    const IDeviceListener* const listener = getDeviceListener();
    if (listener && listener->getAudioMixerState(m_mixer) == DM_RESULT_SUCCESS) m_mixerRead = asked;
}

void GorvathCallHandler::ATDStateChanged(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (args.atdStateChange == ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON) m_pstnRinging = true;
    if (args.atdStateChange == ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF) m_pstnRinging = false;
}

void GorvathCallHandler::BaseStateChanged(const DeviceListenerEventArgs& args, Platform::TimePoint time) {
    FUNCLOG;
    const auto tell = [this](eCallState state) {
        m_manager->FirePSTNSMCallStateChangedEvent(state, getDevicePath());
    };
    switch (args.baseStateChange) {
    case BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED:
        m_pstnLinked = true;
        tell(CALL_IN_PROGRESS);
        return;
    case BASE_STATE_CHANGE_PSTN_LINK_DOWN:
        m_pstnLinked = false;
        tell(CALL_ENDED);
        if (m_manager->IsIdle()) tell(CALL_IDLE);
        return;
    case BASE_STATE_CHANGE_AUDIO_MIXER:
        // One answer serves all changes that were reported before the question.
        if (time >= m_mixerRead) readMixer();
        return;
    default:
        return;
    }
}

void GorvathCallHandler::HeadSetStateChanged(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (args.headsetStateChange == HS_STATE_CHANGE_DOCKED) {
        m_manager->ProcessDocked(m_deviceInfo);
        m_manager->FireSMCallStateChangedEvent(DOCKED, getDevicePath());
    } else if (args.headsetStateChange == HS_STATE_CHANGE_UNDOCKED) {
        if (!m_deviceInfo->m_undocking.answers || GorvathAnswers()) return;
        answerRingingCall();
        m_manager->FireSMCallStateChangedEvent(UNDOCKED, getDevicePath());
    }
}

// --- Whose turn it is --------------------------------------------------------------------------------------

bool GorvathCallHandler::IsGorvathInConference() const {
    return (m_mixer & 0x3F) == 0;
}

bool GorvathCallHandler::IsPSTNVOIPMuted() const {
    return pstnField() == 1 && IsVOIPMuted();
}

bool GorvathCallHandler::GorvathAnswers() const {
    FUNCLOG;
    const IDeviceListener* const listener = getDeviceListener();
    if (!listener) return false;
    const auto prefersPstn = [listener] {
        ::LineType line = LINE_TYPE_VOIP;
        return listener->getDefaultLine(line) == DM_RESULT_SUCCESS && line == LINE_TYPE_PSTN;
    };
    const bool incoming = m_manager->GetRingingCall() != nullptr;

    if (m_pstnRinging) {
        const bool inCall = m_manager->TestAndGetActiveCall() != nullptr;
        if (incoming ? !inCall && prefersPstn() : inCall ? voipField() != 0 : (voipField() & 2) != 0)
            return true;
    }
    if (!m_pstnLinked) return false;
    if (pstnField() == 0) return true;
    if (pstnField() != 3 || voipField() == 0 || IsVOIPMuted() || incoming) return false;
    return voipField() != 3 || prefersPstn();
}

// --- Keys --------------------------------------------------------------------------------------------------

void GorvathCallHandler::BaseButtonPressed(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (!isOwnEvent(args)) return;
    switch (args.baseButton) {
    case BASE_BUTTON_PSTN_TALK: {
        if (IsGorvathInConference() || IsPSTNVOIPMuted()) return;
        const ptCall active = m_manager->TestAndGetActiveCall();
        if (active && active->m_device == m_deviceInfo) m_manager->holdCall(active);
        return;
    }
    case BASE_BUTTON_VOIP_TALK:
        ProcessBaseButtonVoipTalk();
        return;
    case BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD:
        ProcessPSTNTalkAndVOIPTalkHeld();
        return;
    default:
        return;
    }
}

void GorvathCallHandler::ProcessBaseButtonVoipTalk() {
    FUNCLOG;
    if (IsVOIPMuted()) return;
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (active && active->m_device == m_deviceInfo) {
        if (TransferToHeadSet(active)) return;
        m_manager->tearDown(active);
    }

    if (const ptCall held = m_manager->GetHeldCall(LINE_TYPE_VOIP, m_deviceInfo)) {
        m_manager->resumeCall(held);
        TransferToHeadSet(held);
        return;
    }

    if (m_manager->GetRingingCall()) {
        HoldPSTN();
        answerRingingCall();
    } else if (!PreProcessTalkPressed()) {
        m_manager->HandleIdleTalkPressed(m_deviceInfo);
    }
}

/// The base joins its lines itself, so the computer's call only has to be resumed or answered.
void GorvathCallHandler::ProcessPSTNTalkAndVOIPTalkHeld() {
    FUNCLOG;
    if (const ptCall held = m_manager->GetHeldCall(LINE_TYPE_VOIP, m_deviceInfo)) {
        m_manager->resumeCall(held);
        return;
    }
    if (m_manager->TestAndGetActiveCall()) return;
    const ptCall call = m_manager->GetRingingCall();
    if (!call) return;
    call->m_skipAudioOn = true;
    answerRingingCall();
    call->m_skipAudioOn = false;
}

bool GorvathCallHandler::PreProcessTalkPressed() {
    return GorvathAnswers() && !IsGorvathInConference();
}

bool GorvathCallHandler::HandleIdleTalkPressed() {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (listener && (voipField() == 0 || IsVOIPMuted())) {
        listener->inCall(false);
        m_manager->MonoOnOff(m_deviceInfo, false);
    }
    return true;
}

// --- Calls -------------------------------------------------------------------------------------------------

void GorvathCallHandler::EnterStateHold(ptCall call) {
    FUNCLOG;
    if (!call->m_fromSoftphone || call->m_device != m_deviceInfo || takeHeldWithoutLine(call)) return;
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (!active || active == call) HoldVOIP();
}

void GorvathCallHandler::ShowCarriedCall(const ptCall& call) {
    if (call && call->m_state == INTERNAL_CALL_STATE_HOLD)
        HoldVOIP();
    else
        DefaultCallHandler::ShowCarriedCall(call);
}

void GorvathCallHandler::EnterStateIdle(ptCall call, bool lastCall, bool) {
    FUNCLOG;
    if (lastCall) return;
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (m_manager->GetRingingCall()) {
        const bool talksOn = active && active->m_device == m_deviceInfo;
        if (call->m_prevState != INTERNAL_CALL_STATE_WAIT_RINGING && !talksOn)
            m_manager->MonoOnOff(m_deviceInfo, false);
        return;
    }
    if (!active && m_manager->GetHeldCall(call->m_lineType, m_deviceInfo)) HoldVOIP();
}

void GorvathCallHandler::HoldPSTN() const {
    if (m_pstnLinked) holdLine(0x0C);
}

void GorvathCallHandler::holdLine(int32_t field) const {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    int32_t mixer = 0;
    if (!listener || listener->getAudioMixerState(mixer) != DM_RESULT_SUCCESS) return;
    if ((mixer & field) != field) listener->setAudioMixerState(mixer | field);
}

bool GorvathCallHandler::TransferToHeadSet(const ptCall& call) {
    FUNCLOG;
    if (call->m_audioRoute != ToSpeaker) return false;
    // While the desk phone rings or talks, the base opens the link.
    if (!m_pstnRinging && !m_pstnLinked) m_manager->MonoOnOff(m_deviceInfo, true);
    m_manager->FireCallStateChangedEvent(call, TRANSFER_TO_HEADSET);
    call->m_audioRoute = ToHeadset;
    return true;
}

} // namespace Corvex
