// The talk button, the cradle, and what the base reports of the desk phone and the mobile phone.
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <algorithm>

namespace Corvex {

// --- Talk button -------------------------------------------------------------------------------------------

bool MultiInterfaceCallHandler::IsIdle() const {
    return !callOn(LINE_TYPE_VOIP) && !callOn(LINE_TYPE_PSTN) && !callOn(LINE_TYPE_MOBILE);
}

bool MultiInterfaceCallHandler::ShouldCheckMute() const {
    const IHostCommand* const command = getHostCommand();
    return !command || !command->isSupported(FEATURE_TYPE_BASE_MUTE_BUTTON);
}

bool MultiInterfaceCallHandler::PreProcessTalkPressed() {
    FUNCLOG;
    if (IsIdle()) {
        const IUserPreference* const preference = m_client->getUserPreference();
        const bool keepLink = preference && preference->getKeepLinkUp();
        if ((m_lines[LINE_TYPE_VOIP].active && !keepLink) || m_lines[LINE_TYPE_PSTN].active ||
            m_lines[LINE_TYPE_MOBILE].active)
            return false;
        return openDefaultLine();
    }

    const ptCall active = m_manager->TestAndGetActiveCall();
    if (!isHere(active)) return resumeOneOfHeldLines();
    if (IsDummyVOIP(active)) tellListeners(DEVICE_CHANGED);
    if (active->m_lineType == LINE_TYPE_VOIP && active->m_audioRoute == ToSpeaker) {
        if (ringingCall(LINE_TYPE_PSTN)) {
            answerRingingCall();
            LOG_DEBUG("-------------------PreProcessTalkPressed/Answer call returning TRUE---------- ");
            return true;
        }
        if (!ringingCall(LINE_TYPE_MOBILE)) return false;
        LOG_DEBUG("-------------------PreProcessTalkPressed/MobileRinging returning TRUE---------- ");
        return true;
    }
    if (!m_lines[active->m_lineType].held) return false;
    LOG_DEBUG(
        "-------------------PreProcessTalkPressed/TestActiveHold returning TRUE for LineType---------- %d",
        static_cast<int>(active->m_lineType));
    return true;
}

::LineType MultiInterfaceCallHandler::defaultLine() const {
    ::LineType line = LINE_TYPE_VOIP;
    if (const IDeviceListener* const listener = getDeviceListener()) listener->getDefaultLine(line);
    return line >= LINE_TYPE_PSTN && line <= LINE_TYPE_MOBILE ? line : LINE_TYPE_VOIP;
}

/// A press while nothing goes on here begins a call on the default line.
bool MultiInterfaceCallHandler::openDefaultLine() {
    FUNCLOG;
    if (ringingCall(LINE_TYPE_VOIP)) return false;
    const ::LineType line = defaultLine();
    if (line == LINE_TYPE_VOIP) {
        if (PullActiveOrHeldCallFromAnotherDevice()) return true;
        tellListeners(IDLE_AUDIO_ON);
    }
    if (createCallIfNeeded(line, false) && line == LINE_TYPE_VOIP) tellListeners(DEVICE_CHANGED);
    LOG_DEBUG("-------------------PreProcessTalkPressed/IsIdle returning TRUE---------- ");
    return true;
}

bool MultiInterfaceCallHandler::PullActiveOrHeldCallFromAnotherDevice() {
    FUNCLOG;
    if (const ptCall active = m_manager->TestAndGetActiveCall()) {
        updateDeviceInfoIfNecessary(active);
        return true;
    }
    const ptCall held = m_manager->PeekHeldCall();
    if (!held) return false;
    updateDeviceInfoIfNecessary(held);
    return true;
}

/// With held calls on several lines, the computer's comes first, then the mobile phone's. A single held line
/// is left to the call manager.
bool MultiInterfaceCallHandler::resumeOneOfHeldLines() {
    if (m_manager->GetRingingCall()) return false;
    const ptCall voip = heldCall(LINE_TYPE_VOIP);
    const ptCall pstn = heldCall(LINE_TYPE_PSTN);
    const ptCall mobile = heldCall(LINE_TYPE_MOBILE);
    const ptCall chosen = voip ? (pstn || mobile ? voip : nullptr) : (pstn ? mobile : nullptr);
    if (!chosen) return false;
    m_manager->resumeCall(chosen);
    LOG_DEBUG("-------------------PreProcessTalkPressed/ResumeCall returning TRUE for LineType---------- %d",
              static_cast<int>(chosen->m_lineType));
    return true;
}

bool MultiInterfaceCallHandler::HandleIdleTalkPressed() {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (!m_lines[LINE_TYPE_VOIP].active || !listener) return true;
    bool held = false;
    listener->getHoldState(LINE_TYPE_VOIP, held);
    if (held) return true;
    listener->inCall(false);
    m_manager->MonoOnOff(m_deviceInfo, false);
    return true;
}

// --- Cradle and mute ---------------------------------------------------------------------------------------

void MultiInterfaceCallHandler::HeadSetStateChanged(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (!isOwnEvent(args)) return;
    switch (args.headsetStateChange) {
    case HS_STATE_CHANGE_MUTE_OFF:
        m_audioPlayer.ForceStop(m_currentPlay); // the user speaks instead of the greeting
        return;
    case HS_STATE_CHANGE_DOCKED:
        m_headsetDocked = true;
        TearDownCalls();
        tellListeners(DOCKED);
        return;
    case HS_STATE_CHANGE_UNDOCKED:
        if (undocked()) tellListeners(UNDOCKED);
        return;
    default:
        return;
    }
}

bool MultiInterfaceCallHandler::undocked() {
    FUNCLOG;
    if (!m_headsetDocked || !m_deviceInfo->m_undocking.answers) return true;
    m_headsetDocked = false;

    const ptCall active = m_manager->TestAndGetActiveCall();
    if (isHere(active)) {
        TransferToHeadSet(active);
        return false;
    }
    if (active && (m_manager->IsSingleCallLeft() || !m_manager->GetRingingCall())) {
        updateDeviceInfoIfNecessary(active);
        return false;
    }
    if (m_manager->GetRingingCall()) {
        answerRingingCall();
        return true;
    }
    if (m_manager->IsIdle()) {
        const ::LineType line = defaultLine();
        if (line == LINE_TYPE_VOIP && m_deviceInfo->m_undocking.dialTone)
            tellListeners(IDLE_AUDIO_ON);
        else
            createCallIfNeeded(line, false);
        return true;
    }
    const ptCall held = m_manager->PeekHeldCall();
    if (isHere(held)) return true;
    if (held) pullHeldCall(held);
    return false;
}

// --- Phones ------------------------------------------------------------------------------------------------

void MultiInterfaceCallHandler::ATDStateChanged(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (!isOwnEvent(args)) return;
    switch (args.atdStateChange) {
    case ATD_STATE_CHANGE_MOBILE_CALL_ENDED:
        while (currentId(LINE_TYPE_MOBILE)) // the phone is idle: a second call is over, too
            TerminateMobileCall();
        return;
    case ATD_STATE_CHANGE_MOBILE_INCOMING:
        mobileRings();
        return;
    case ATD_STATE_CHANGE_MOBILE_OUTGOING:
        if (mobileIsOnHeadset()) startMobileCall();
        return;
    case ATD_STATE_CHANGE_MOBILE_ON_CALL:
        mobileOnCall();
        return;
    case ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON:
        m_manager->incomingCall(m_session.get(), addDeviceCall(LINE_TYPE_PSTN), LINE_TYPE_PSTN, m_deviceInfo);
        return;
    case ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF:
        pstnRingOff();
        return;
    case ATD_STATE_CHANGE_DESKPHONE_HEADSET:
        processPSTNDeskphoneButton();
        return;
    default:
        return;
    }
}

/// Bases repeat what they report of the mobile phone, which rings for one call at a time.
void MultiInterfaceCallHandler::mobileRings() {
    const std::vector<ptCall> calls = m_manager->GetCallsFromSource(LINE_TYPE_MOBILE, m_deviceInfo);
    if (std::ranges::any_of(calls, [](const ptCall& call) { return isUnanswered(call->m_state); })) return;
    m_manager->incomingCall(m_session.get(), addDeviceCall(LINE_TYPE_MOBILE), LINE_TYPE_MOBILE, m_deviceInfo);
}

void MultiInterfaceCallHandler::pstnRingOff() {
    auto& calls = m_lines[LINE_TYPE_PSTN].calls;
    for (const std::shared_ptr<CallID>& id : std::deque(calls)) {
        const bool reportedByBase = id->getID() % 2 == 1;
        if (!reportedByBase || !m_manager->terminateRingingCall(m_session.get(), id.get())) continue;
        std::erase(calls, id);
        return;
    }
}

bool MultiInterfaceCallHandler::mobileIsOnHeadset() const {
    const IDeviceListener* const listener = getDeviceListener();
    AudioLocation location = AUDIO_LOCATION_HEADSET;
    if (listener) listener->getAudioLocation(location);
    return location == AUDIO_LOCATION_HEADSET;
}

void MultiInterfaceCallHandler::startMobileCall() {
    m_manager->outgoingCall(m_session.get(), addDeviceCall(LINE_TYPE_MOBILE), LINE_TYPE_MOBILE, m_deviceInfo,
                            false);
}

void MultiInterfaceCallHandler::endMobileCall() {
    const std::shared_ptr<CallID> ended = currentId(LINE_TYPE_MOBILE);
    m_client->terminateCall(m_session.get(), ended.get());
    std::erase(m_lines[LINE_TYPE_MOBILE].calls, ended);
}

void MultiInterfaceCallHandler::TerminateMobileCall() {
    FUNCLOG;
    if (!currentId(LINE_TYPE_MOBILE)) return;
    endMobileCall();
    if (IDeviceListener* const listener = getDeviceListener())
        listener->setActiveLink(LINE_TYPE_MOBILE, false);
}

/// Starts or answers the mobile phone's call when its sound is on the headset, and ends it here when the
/// sound is on the phone. With `report`, the listeners are told of a call that this handler opened.
void MultiInterfaceCallHandler::CreateMobileWithAudioLocationCheck(bool report) {
    FUNCLOG;
    if (!getDeviceListener()) return;
    const std::shared_ptr<CallID> current = currentId(LINE_TYPE_MOBILE);
    if (mobileIsOnHeadset()) {
        if (!current) {
            startMobileCall();
            return;
        }
        m_client->answeredCall(m_session.get(), current.get());
        if (report && std::dynamic_pointer_cast<LocalCallID>(current)) tellListeners(CALL_IN_PROGRESS);
    } else if (current) {
        if (const ptCall call = currentCall(LINE_TYPE_MOBILE)) call->m_audioRoute = ToHandset;
        endMobileCall();
    }
}

void MultiInterfaceCallHandler::mobileOnCall() {
    CreateMobileWithAudioLocationCheck(false);
    const ptCall call = currentCall(LINE_TYPE_MOBILE);
    if (!call) return;
    m_manager->FireCallStateChangedEvent(call, CALL_IN_PROGRESS);
    if (std::dynamic_pointer_cast<LocalCallID>(currentId(LINE_TYPE_MOBILE))) tellListeners(CALL_IN_PROGRESS);
}

} // namespace Corvex
