// What the states of calls do to the base, and which of them the world hears of.
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IDeviceListener.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kAfterResuming = 1s; ///< softphones end calls in progress only

/// Skype for Business, also by the other name that it has under Citrix.
constexpr const wchar_t* kHeldWhenDocked[] = {
    PluginName::MicrosoftSkypeForBusiness,
    PluginName::CitrixVDIS4B,
    L"Citrix VDI (Skype for Business)",
};

bool staysHeldWhenDocked(const Call& call) {
    const std::optional<std::wstring> name = pluginNameOf(call.m_session.get());
    return name && std::ranges::any_of(kHeldWhenDocked, [&](const wchar_t* each) {
               return wcscasecmp(name->c_str(), each) == 0;
           });
}

} // namespace

/// Suppresses all events of the calls that this handler opened, except CALL_IDLE: the listeners learn of
/// phone calls from the base's own reports, and placeholders are hidden. It also suppresses the end of a
/// mobile call that only moved to the handset.
bool MultiInterfaceCallHandler::FireCallStateChanged(ptCall call, eCallState state) {
    if (!call) return false;
    if (call->m_dummy) {
        if (state == TERMINATE_CALL) internalTerminateCall(call->m_callId.get());
        return state != CALL_IDLE;
    }
    const bool ended = state == CALL_ENDED || state == ANSWERED_AND_ENDED || state == UNANSWERED_AND_ENDED;
    return ended && call->m_lineType == LINE_TYPE_MOBILE && call->m_audioRoute == ToHandset;
}

bool MultiInterfaceCallHandler::OnCallStateChanged(const CallStateEventArgs& args) {
    if (args.callState != TERMINATE_CALL) return true;
    CallID id(args.callId);
    internalTerminateCall(&id);
    return true;
}

// --- Waiting to ring ---------------------------------------------------------------------------------------

void MultiInterfaceCallHandler::EnterStateWaitRinging(ptCall call) {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (call->m_lineType != LINE_TYPE_VOIP || !listener) return;
    bool lineActive = false;
    listener->isLineActive(LINE_TYPE_VOIP, lineActive);
    call->m_deviceRinging = !lineActive;
    if (lineActive) return;
    LOG_INFO("Multi Interface Call handler EnterStateWaitRinging calling Ring TRUE");
    listener->ring(true);
}

void MultiInterfaceCallHandler::ExitStateWaitRinging(ptCall call) {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (call->m_lineType != LINE_TYPE_VOIP || !listener) return;
    LOG_INFO("Multi Interface Call handler ExitStateWaitRinging calling Ring FALSE");
    // The base may ring for another call by now.
    if (std::exchange(call->m_deviceRinging, false) && !m_deviceInfo->m_toldToRing) listener->ring(false);
}

void MultiInterfaceCallHandler::processWaitRingingHook(ptCall call) {
    processCallHook(call);
    // If the base began to ring while the call was waiting, it now rings on without a break.
    if (call->m_deviceRinging) m_deviceInfo->m_toldToRing = true;
}

void MultiInterfaceCallHandler::processOutgoingCallHook(ptCall call) {
    FUNCLOG;
    if (isHere(call, LINE_TYPE_VOIP) && *call->m_session != *m_session) replaceDummyCallWithCall(call);
}

// --- Connected and held ------------------------------------------------------------------------------------

void MultiInterfaceCallHandler::EnterStateConnected(ptCall call) {
    FUNCLOG;
    if (call->m_audioRoute != ToHeadset || call->m_skipAudioOn) return;
    SetActive(call->m_lineType);
    prepareGreeting(call);
}

void MultiInterfaceCallHandler::EnterStateHold(ptCall call) {
    FUNCLOG;
    if (!isHere(call)) return;
    if (call == m_greetedCall.lock()) endGreeting(call); // the user speaks on another line
    if (call->m_callId->getInConference() && call->m_callId->getConferenceID() == kOwnConference) {
        BreakConference(call, false, kOwnConference);
        HoldLineType(call->m_lineType, true);
    } else if (isLineFree(call->m_lineType) && !takeHeldWithoutLine(call)) {
        HoldLineType(call->m_lineType, true);
    }
}

/// Whether the user does not talk on this line.
bool MultiInterfaceCallHandler::isLineFree(::LineType line) const {
    return !isHere(m_manager->TestAndGetActiveCall(), line);
}

void MultiInterfaceCallHandler::EnableAudio() {
    const ptCall held = heldCall(LINE_TYPE_VOIP);
    if (IsDummyVOIP(held)) m_manager->resumeCall(held);
}

// --- The end -----------------------------------------------------------------------------------------------

void MultiInterfaceCallHandler::EnterStateIdle(ptCall call, bool, bool activeCallEnded) {
    FUNCLOG;
    if (isHere(call)) {
        endGreeting(call);
        BreakConference(call, false, kOwnConference);
        leaveLine(call, activeCallEnded);
    }
    // A placeholder is hidden from the listeners, so report CALL_IDLE when nothing else is left.
    if (call->m_lineType != LINE_TYPE_VOIP && m_manager->IsSingleCallLeft() &&
        IsDummyVOIP(callOn(LINE_TYPE_VOIP)))
        m_manager->FireCallStateChangedEvent(call, CALL_IDLE);
}

void MultiInterfaceCallHandler::leaveLine(const ptCall& call, bool activeCallEnded) {
    const ::LineType line = call->m_lineType;
    const bool voip = line == LINE_TYPE_VOIP;
    const IUserPreference* const preference = m_client->getUserPreference();
    const bool keepsLinkUp = preference && preference->getKeepLinkUp() && !IsDummyVOIP(call);
    // Softphones' calls that only ring need no open line.
    const bool othersOnlyRing = voip && !keepsLinkUp && !m_manager->carriedCall(m_deviceInfo);
    if (!m_manager->IsLastCall(line, m_deviceInfo) && !othersOnlyRing) {
        const bool holdsAnother = heldCall(line) != nullptr;
        if (holdsAnother && isLineFree(line)) HoldLineType(line, true);
        if (!holdsAnother && voip) HoldLineType(line, false);
        return;
    }
    if (voip && isUnanswered(call->m_prevState) && !activeCallEnded) return;

    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return;
    if (keepsLinkUp) {
        if (!IsIdle()) return;
        listener->setActiveLink(LINE_TYPE_VOIP, true);
        HoldLineType(LINE_TYPE_VOIP, false);
        return;
    }
    if (voip) listener->inCall(false);
    m_deviceInfo->closeLine(line);
}

/// Ends the calls whose sound is on the headset, held ones too, because it was docked. Held calls of Skype
/// for Business stay held.
void MultiInterfaceCallHandler::TearDownCalls() {
    FUNCLOG;
    const auto end = [this](const ptCall& call) {
        if (!isHere(call) || call->m_audioRoute != ToHeadset) return;
        call->m_actionSource = ACTION_SOURCE_DOCKED;
        m_manager->tearDown(call);
    };
    end(m_manager->TestAndGetActiveCall());

    for (const ptCall& call : m_manager->GetCallsFromSource(LINE_TYPE_VOIP, m_deviceInfo)) {
        // A held call must be resumed to be ended. The other party would hear the room if its sound is on the
        // speaker, and a call on another device would be interrupted.
        if (call->m_audioRoute != ToHeadset || m_manager->TestAndGetActiveCall()) continue;
        if (call->m_state != INTERNAL_CALL_STATE_HOLD || staysHeldWhenDocked(*call)) continue;
        call->m_skipAudioOn = true;
        const bool resumed = m_manager->resumeCall(call);
        call->m_skipAudioOn = false;
        if (!resumed) continue;
        Platform::sleepFor(kAfterResuming);
        end(call);
    }

    for (const ::LineType line : {LINE_TYPE_VOIP, LINE_TYPE_PSTN, LINE_TYPE_MOBILE})
        std::ranges::for_each(m_manager->GetCallsFromSource(line, m_deviceInfo), end);
}

} // namespace Corvex
