#include "CallManager/Handlers/CallHandler.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Base/Trace.h"

#include <algorithm>

namespace Corvex {

IDeviceListener* DefaultCallHandler::getDeviceListener() const {
    return m_deviceInfo->listener();
}

IHostCommand* DefaultCallHandler::getHostCommand() const {
    return m_deviceInfo->hostCommand();
}

std::wstring DefaultCallHandler::getDevicePath() const {
    return m_deviceInfo->m_iDevice ? m_deviceInfo->m_path : std::wstring();
}

void DefaultCallHandler::HeadSetStateChanged(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (args.headsetStateChange == HS_STATE_CHANGE_DOCKED) {
        m_manager->FireSMCallStateChangedEvent(DOCKED, getDevicePath());
        m_manager->ProcessDocked(m_deviceInfo);
    } else if (args.headsetStateChange == HS_STATE_CHANGE_UNDOCKED && m_deviceInfo->m_undocking.answers) {
        m_manager->FireSMCallStateChangedEvent(UNDOCKED, getDevicePath());
        m_manager->ProcessUndocked(m_deviceInfo);
    }
}

void DefaultCallHandler::SetDeviceHold(bool hold) {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return;
    listener->hold(LINE_TYPE_VOIP, hold);
    listener->setActiveLink(LINE_TYPE_VOIP, !hold);
}

bool DefaultCallHandler::updateDeviceInfoIfNecessary(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (call->m_lineType != LINE_TYPE_VOIP && call->m_device) return call->m_device == m_deviceInfo;
    m_manager->UpdateDeviceInfo(call, m_deviceInfo);
    return true;
}

bool DefaultCallHandler::isOwnEvent(const DeviceListenerEventArgs& args) const {
    return args.devicePath == m_deviceInfo->m_path;
}

bool DefaultCallHandler::answerRingingCall() {
    FUNCLOG;
    if (!updateDeviceInfoIfNecessary(m_manager->GetRingingCall())) return false;
    // Take the call, so that it rings again if the softphone refuses.
    const ptCall call = m_manager->TakeRingingCall();
    // With the route to the speaker, the headset's audio would stay closed.
    if (call && !call->m_skipAudioOn) call->m_audioRoute = ToHeadset;
    m_manager->answerCall(call);
    return true;
}

bool DefaultCallHandler::talksBeside(const ptCall& call) const {
    return std::ranges::any_of(m_manager->GetCallsFromSource(LINE_TYPE_VOIP, m_deviceInfo),
                               [&](const ptCall& other) {
                                   return other != call && other->m_state == INTERNAL_CALL_STATE_CONNECTED;
                               });
}

bool DefaultCallHandler::takeHeldWithoutLine(const ptCall& call) {
    CallID& id = *call->m_callId;
    if (id.getInConference() || id.getConferenceID() != kHeldWithoutLine) return false;
    id.setConferenceID(0);
    return true;
}

/// When the user changes from one call to another, the first is held, and the line with it.
void DefaultCallHandler::EnterStateConnected(ptCall call) {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (listener && call->m_lineType == LINE_TYPE_VOIP &&
        m_manager->GetHeldCall(LINE_TYPE_VOIP, m_deviceInfo))
        listener->hold(LINE_TYPE_VOIP, false);
}

void DefaultCallHandler::EnterStateHold(ptCall call) {
    if (!talksBeside(call)) SetDeviceHold(true);
}

/// A call that is resumed only to be ended must not open the line.
void DefaultCallHandler::ExitStateHold(ptCall call) {
    IDeviceListener* const listener = getDeviceListener();
    if (!call->m_skipAudioOn)
        SetDeviceHold(false);
    else if (listener)
        listener->hold(LINE_TYPE_VOIP, false);
}

void DefaultCallHandler::ShowCarriedCall(const ptCall& call) {
    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return;
    const bool isHeld = call && call->m_state == INTERNAL_CALL_STATE_HOLD;
    listener->hold(LINE_TYPE_VOIP, isHeld);
    listener->setActiveLink(LINE_TYPE_VOIP, call && !isHeld);
}

bool DefaultCallHandler::SettleLines(const LineStates& lines) {
    FUNCLOG;
    bool& mustClose = m_deviceInfo->m_mustClose;
    const std::optional<bool> othersWantOpen = m_deviceInfo->audioWishOfOthers();
    if (lines[LINE_TYPE_VOIP] == LineState::Idle || othersWantOpen == true) mustClose = false;
    for (const ::LineType line : {LINE_TYPE_VOIP, LINE_TYPE_PSTN, LINE_TYPE_MOBILE}) {
        const std::vector<ptCall> calls = m_manager->GetCallsFromSource(line, m_deviceInfo);
        const std::optional<LineState> needed = neededState(line, lines, calls, mustClose);
        const bool contradictsOthers =
            line == LINE_TYPE_VOIP && othersWantOpen && *othersWantOpen != (needed == LineState::Active);
        if (!needed || contradictsOthers || !changeLine(line, *lines[line], *needed)) continue;
        LOG_INFO("Line %d did not fit its calls", static_cast<int>(line));
        return false;
    }
    return true;
}

bool DefaultCallHandler::changeLine(::LineType, LineState, LineState to) {
    if (to == LineState::Held) return false;
    m_manager->MonoOnOff(m_deviceInfo, to == LineState::Active);
    return true;
}

/// When only held calls are left here, the device shows that.
void DefaultCallHandler::EnterStateIdle(ptCall call, bool, bool) {
    FUNCLOG;
    if (call->m_lineType != LINE_TYPE_VOIP) return;
    const ptCall carried = m_manager->carriedCall(m_deviceInfo);
    IDeviceListener* const listener = getDeviceListener();
    if (carried && carried->m_state == INTERNAL_CALL_STATE_HOLD)
        SetDeviceHold(true);
    else if (listener && call->m_prevState == INTERNAL_CALL_STATE_HOLD)
        listener->hold(LINE_TYPE_VOIP, false);
}

bool DefaultCallHandler::OverrideOutgoingHold(ptCall, ptCall, bool holdActive) {
    return holdActive;
}

void HID20CallHandler::SetDeviceVOIPLineActive(bool active) {
    FUNCLOG;
    if (!m_deviceInfo->m_isHid2 || m_deviceInfo->m_isMultiInterface) return;
    if (IDeviceListener* const listener = getDeviceListener())
        listener->setActiveLink(LINE_TYPE_VOIP, active);
}

void HID20CallHandler::EnterStateConnected(ptCall call) {
    DefaultCallHandler::EnterStateConnected(call);
    if (!call->m_skipAudioOn) SetDeviceVOIPLineActive(true);
}

bool HID20CallHandler::changeLine(::LineType line, LineState, LineState to) {
    if (to == LineState::Idle)
        m_deviceInfo->closeLine(line);
    else
        SetDeviceHold(to == LineState::Held);
    return true;
}

void HID20CallHandler::ExitStateConnected(ptCall call) {
    if (!talksBeside(call)) SetDeviceVOIPLineActive(false);
}

void HID20CallHandler::EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) {
    FUNCLOG;
    DefaultCallHandler::EnterStateIdle(call, lastCall, activeCallEnded);
    if (call->m_lineType == LINE_TYPE_VOIP && m_manager->IsLastCall(LINE_TYPE_VOIP, m_deviceInfo))
        SetDeviceVOIPLineActive(false);
}

} // namespace Corvex
