// The keys of the base, one for each line: a press answers, resumes, moves, opens, holds or ends calls.
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IDeviceListener.h"
#include "CallManager/Sessions/Session.h"

#include <algorithm>

namespace Corvex {

namespace {

/// Reported once the base mixes the computer's sound into the desk phone's line.
constexpr auto kMixesGreeting = static_cast<BaseStateChange>(25);

} // namespace

void MultiInterfaceCallHandler::BaseButtonPressed(const DeviceListenerEventArgs& args) {
    FUNCLOG;
    if (!isOwnEvent(args)) return;
    switch (args.baseButton) {
    case BASE_BUTTON_PSTN_TALK:
        processBaseButtonPSTNVoipMobile(LINE_TYPE_PSTN);
        return;
    case BASE_BUTTON_VOIP_TALK:
        processBaseButtonPSTNVoipMobile(LINE_TYPE_VOIP);
        return;
    case BASE_BUTTON_MOBILE_TALK:
        processBaseButtonPSTNVoipMobile(LINE_TYPE_MOBILE);
        return;
    case BASE_BUTTON_MOBILE_TALK_HELD:
        TerminateMobileCall();
        return;
    case BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD:
        ProcessConferencing(LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE);
        return;
    case BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD:
        ProcessConferencing(LINE_TYPE_PSTN, LINE_TYPE_MOBILE, LINE_TYPE_VOIP);
        return;
    case BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD:
        ProcessConferencing(LINE_TYPE_VOIP, LINE_TYPE_MOBILE, LINE_TYPE_PSTN);
        return;
    default:
        return;
    }
}

void MultiInterfaceCallHandler::processBaseButtonPSTNVoipMobile(::LineType line) {
    FUNCLOG;
    ptCall active = m_manager->TestAndGetActiveCall();
    const ptCall ringing = ringingCall(line);
    if (ringing) ringing->m_actionSource = ACTION_SOURCE_BASE_BUTTON;
    if (active) active->m_actionSource = ACTION_SOURCE_BASE_BUTTON;
    LOG_DEBUG("Multi Interface Call Handler BaseButton pressed : %d", static_cast<int>(line));

    if (line != LINE_TYPE_VOIP) {
        // The line is open without a call of ours, so the base handles the key itself.
        if (m_lines[line].active && !callOn(line)) return;
        if (createCallIfNeeded(line, false)) {
            if (isHere(active)) m_manager->holdCall(active);
            return;
        }
    } else {
        const ptCall call = callOn(line);
        if (!call) {
            tellListeners(IDLE_AUDIO_ON);
            if (m_lines[line].active) {
                HandleIdleTalkPressed();
                return;
            }
        }
        if (!ringing) {
            if (!call) {
                openVoipLine(active);
                return;
            }
            if (IsDummyVOIP(call)) tellListeners(DEVICE_CHANGED);
        }
    }

    // The key of a muted headset does not end a call.
    if (m_deviceInfo->isMuted() && ShouldCheckMute()) {
        if (ringing || waitingCall(line)) {
            if (isHere(active, line)) return;
        } else {
            if (isHere(active) && active->m_lineType != line && !active->m_callId->getInConference())
                m_manager->holdCall(active);
            if (active) return;
            if (const ptCall held = heldCall(line)) {
                m_manager->resumeCall(held);
                TransferToHeadSet(held);
            }
            return;
        }
    }

    if (isHere(active, line) && active->m_audioRoute == ToHeadset && m_lines[line].held) return;
    if (ProcessForConference(line)) return;

    active = m_manager->TestAndGetActiveCall();
    if (isHere(active, line)) {
        if (!TransferToHeadSet(active)) m_manager->tearDown(active);
        return;
    }
    if (isHere(active)) m_manager->holdCall(active);
    if (!processBaseButtonHoldIncoming(line) && line == LINE_TYPE_VOIP) HandleIdleTalkPressed();
}

/// Handles the computer's key when this device has no call on that line and none rings.
void MultiInterfaceCallHandler::openVoipLine(const ptCall& active) {
    FUNCLOG;
    if (active && !isHere(active)) {
        updateDeviceInfoIfNecessary(active);
        return;
    }
    const ptCall held = m_manager->PeekHeldCall();
    if (held && !isHere(held)) {
        pullHeldCall(held);
        return;
    }
    createCallIfNeeded(LINE_TYPE_VOIP, false);
    if (!held)
        tellListeners(DEVICE_CHANGED);
    else if (active)
        m_manager->holdCall(active);
}

/// Moves a held call from another device to this one.
void MultiInterfaceCallHandler::pullHeldCall(const ptCall& call) {
    FUNCLOG;
    updateDeviceInfoIfNecessary(call);
    if (call->m_lineType != LINE_TYPE_VOIP || !HoldLineTypeEx(LINE_TYPE_VOIP, true)) return;
    HoldCallInLineTypeIfAny(LINE_TYPE_PSTN);
    HoldCallInLineTypeIfAny(LINE_TYPE_MOBILE);
}

/// Answers or resumes a call of the line, and returns whether there was one. `deskPhone` says that the desk
/// phone's own key was pressed, which takes a held call over to the desk phone.
bool MultiInterfaceCallHandler::processBaseButtonHoldIncoming(::LineType line, bool deskPhone) {
    FUNCLOG;
    if (ringingCall(line)) return answerRingingCall();
    if (const ptCall waiting = waitingCall(line)) {
        if (!updateDeviceInfoIfNecessary(waiting)) return false;
        waiting->m_audioRoute = ToHeadset;
        m_manager->answerWaitRinging(waiting, true, false);
        return true;
    }
    if (const ptCall held = heldCall(line)) {
        held->m_skipAudioOn = deskPhone;
        m_manager->resumeCall(held);
        held->m_skipAudioOn = false;
        if (!deskPhone)
            TransferToHeadSet(held);
        else if (held->m_audioRoute == ToHeadset)
            m_manager->tearDown(held);
        return true;
    }
    const ptCall call = callOn(line);
    if (!call || line != LINE_TYPE_VOIP || call->m_audioRoute != ToSpeaker) return false;
    m_manager->holdOthersThan(call);
    TransferToHeadSet(call);
    m_manager->SetActiveCall(call);
    return true;
}

void MultiInterfaceCallHandler::processPSTNDeskphoneButton() {
    FUNCLOG;
    if (m_lines[LINE_TYPE_PSTN].active && !callOn(LINE_TYPE_PSTN)) {
        LOG_INFO("Multi Interface call handler, PSTN Active");
        return;
    }
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (createCallIfNeeded(LINE_TYPE_PSTN, false)) {
        if (isHere(active)) m_manager->holdCall(active);
        return;
    }
    if (ProcessForConference(LINE_TYPE_PSTN)) return;
    if (isHere(active, LINE_TYPE_PSTN)) {
        m_manager->tearDown(active);
        return;
    }
    if (isHere(active)) m_manager->holdCall(active);
    processBaseButtonHoldIncoming(LINE_TYPE_PSTN, true);
}

// --- What the base reports of its lines --------------------------------------------------------------------

void MultiInterfaceCallHandler::BaseStateChanged(const DeviceListenerEventArgs& args, Platform::TimePoint) {
    FUNCLOG;
    const auto setLink = [this](::LineType line, bool active) {
        m_lines[line].active = active;
        m_lines[line].held = false;
        m_lines[line].isAwaited = m_lines[line].isAwaited && !active;
        if (active && Platform::now() < m_lines[line].isLateUntil) createCallIfNeeded(line, false);
    };
    if (args.baseStateChange == kMixesGreeting) playGreeting();
    switch (args.baseStateChange) {
    case BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED:
        setLink(LINE_TYPE_PSTN, true);
        tellDeskPhoneState(CALL_IN_PROGRESS);
        return;
    case BASE_STATE_CHANGE_PSTN_LINK_DOWN:
        setLink(LINE_TYPE_PSTN, false);
        pstnLinkDown();
        return;
    case BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED:
        setLink(LINE_TYPE_VOIP, true);
        return;
    case BASE_STATE_CHANGE_VOIP_LINK_DOWN: {
        setLink(LINE_TYPE_VOIP, false);
        const ptCall active = m_manager->TestAndGetActiveCall();
        // The user may talk on another device. A conference partner must not end with the placeholder then.
        for (const ptCall& placeholder : placeholdersOn(LINE_TYPE_VOIP))
            if (placeholder == active || placeholder->GetConferenceCalls().empty())
                m_manager->tearDown(placeholder);
        endAbandonedPlaceholders();
        return;
    }
    case BASE_STATE_CHANGE_MOBILE_LINK_ESTABLISHED:
        setLink(LINE_TYPE_MOBILE, true);
        return;
    case BASE_STATE_CHANGE_MOBILE_LINK_DOWN:
        setLink(LINE_TYPE_MOBILE, false);
        return;
    case BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED:
        if (IDeviceListener* const listener = getDeviceListener())
            for (const ::LineType line : {LINE_TYPE_PSTN, LINE_TYPE_MOBILE, LINE_TYPE_VOIP})
                listener->getHoldState(line, m_lines[line].held);
        if (isAbandoned(currentCall(LINE_TYPE_PSTN))) pstnLinkDown();
        endAbandonedPlaceholders();
        return;
    case BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED:
        CreateMobileWithAudioLocationCheck(true);
        return;
    default:
        return;
    }
}

/// Whether the call is held, but its line is neither open nor held any more.
bool MultiInterfaceCallHandler::isAbandoned(const ptCall& call) const {
    return call && call->m_state == INTERNAL_CALL_STATE_HOLD &&
           GetLineState(call->m_lineType) == LineState::Idle;
}

void MultiInterfaceCallHandler::endAbandonedPlaceholders() {
    for (const ptCall& placeholder : placeholdersOn(LINE_TYPE_VOIP))
        if (isAbandoned(placeholder)) m_manager->call_Terminate(placeholder);
}

void MultiInterfaceCallHandler::pstnLinkDown() {
    // A new call may be ringing on this line already. It is not reported as ended.
    const ptCall current = currentCall(LINE_TYPE_PSTN);
    // Holding the line may close its link, too.
    const bool isHeld = current && current->m_state == INTERNAL_CALL_STATE_HOLD && !isAbandoned(current);
    if (!isHeld && (!current || !isUnanswered(current->m_state))) {
        tellDeskPhoneState(CALL_ENDED);
        if (m_manager->IsIdle()) tellDeskPhoneState(CALL_IDLE);
    }
    for (const ptCall& call : m_manager->GetCallsFromSource(LINE_TYPE_PSTN, m_deviceInfo)) {
        if (call->m_state != INTERNAL_CALL_STATE_CONNECTED) continue;
        // A conference partner stays connected, unless it is a placeholder whose line was only opened for the
        // conference.
        if (std::ranges::none_of(call->GetConferenceCalls(),
                                 [this](const ptCall& partner) { return IsDummyVOIP(partner); }))
            BreakConference(call, false, kOwnConference);
        m_manager->tearDown(call);
    }
    if (!isAbandoned(current)) return;
    BreakConference(current, false, kOwnConference);
    internalTerminateCall(current->m_callId.get());
    m_manager->call_Terminate(current);
}

void MultiInterfaceCallHandler::tellDeskPhoneState(eCallState state) {
    if (const std::shared_ptr<CallID> current = currentId(LINE_TYPE_PSTN))
        m_manager->FirePSTNSMCallStateChangedEvent(state, current.get(), getDevicePath(), m_session.get());
}

} // namespace Corvex
