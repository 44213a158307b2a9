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

void DefaultCallHandler::ExitStateHold(ptCall) {
    SetDeviceHold(false);
}

void DefaultCallHandler::ShowCarriedCall(const ptCall& call) {
    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return;
    const bool isHeld = call && call->m_state == INTERNAL_CALL_STATE_HOLD;
    listener->hold(LINE_TYPE_VOIP, isHeld);
    listener->setActiveLink(LINE_TYPE_VOIP, call && !isHeld);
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
    SetDeviceVOIPLineActive(true);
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
