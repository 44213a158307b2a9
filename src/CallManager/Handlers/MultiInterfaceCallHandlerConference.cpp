// Conferences of two lines, calls that move between this base and other devices, and the greeting.
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <set>

namespace Corvex {

// --- Conferences -------------------------------------------------------------------------------------------

/// Joins a call of each of the two lines, opening one where there is none; a call on the third line is held.
void MultiInterfaceCallHandler::ProcessConferencing(::LineType first, ::LineType second, ::LineType other) {
    FUNCLOG;
    const ptCall active = m_manager->TestAndGetActiveCall();
    for (const ::LineType line : {first, second})
        if (!GetCall(line)) createOutgoingCall(line, true);
    if (isHere(active, other)) m_manager->holdCall(active);
    // A call that rings beside a connected one does not take its place.
    const auto legOn = [&](::LineType line) {
        if (isHere(active, line)) return active;
        const ptCall connected = connectedCall(line);
        return connected ? connected : GetCall(line);
    };
    const ptCall legs[] = {legOn(first), legOn(second)};
    if (!legs[0] || !legs[1]) return;

    if (!m_manager->ConferenceIn(legs[0], legs[1], m_deviceInfo)) {
        for (const ptCall& leg : legs) // The conference would have opened their lines.
            if (isHere(leg) && leg->m_state == INTERNAL_CALL_STATE_CONNECTED &&
                leg->m_audioRoute == ToHeadset)
                SetActive(leg->m_lineType);
        return;
    }
    if (IDeviceListener* const listener = getDeviceListener())
        listener->setInterfaceMixing(legs[0]->m_lineType, legs[1]->m_lineType, true);
    for (const ptCall& leg : legs)
        TransferToHeadSetInConference(leg);
}

/// Ends the leg of a conference whose line key was pressed. Returns false when the line has no such leg.
bool MultiInterfaceCallHandler::ProcessForConference(::LineType line) {
    FUNCLOG;
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (!isHere(active)) return false;
    const std::set<ptCall> members = active->GetConferenceCalls();
    if (members.empty()) return false;

    ptCall leg = active;
    if (active->m_lineType != line) {
        const auto found =
            std::ranges::find_if(members, [=](const ptCall& call) { return call->m_lineType == line; });
        if (found == members.end()) return false;
        leg = *found;
    }
    BreakConference(leg, false, kOwnConference);
    m_manager->tearDown(leg);
    return true;
}

bool MultiInterfaceCallHandler::OverrideOutgoingHold(ptCall newCall, ptCall activeCall, bool holdActive) {
    FUNCLOG;
    if (!isHere(newCall)) return holdActive;
    CallID& id = *newCall->m_callId;
    if (id.getInConference() && id.getConferenceID() == kConferenceToJoin) {
        id.setConferenceID(kOwnConference);
        return false;
    }
    if (!activeCall) return holdActive;
    if (newCall->m_lineType == LINE_TYPE_VOIP && newCall->m_audioRoute == ToSpeaker &&
        activeCall->m_lineType != LINE_TYPE_VOIP)
        return false;
    CallID& activeId = *activeCall->m_callId;
    if (activeId.getInConference() && activeId.getConferenceID() == kOwnConference &&
        !activeCall->GetConferenceCalls().contains(newCall))
        return true;
    return holdActive;
}

// --- Moves between devices ---------------------------------------------------------------------------------

/// The calls of the two phones cannot leave the base.
bool MultiInterfaceCallHandler::IsTransferrable(ptCall call) {
    return call && call->m_lineType == LINE_TYPE_VOIP && !IsDummyVOIP(call);
}

bool MultiInterfaceCallHandler::CarriesPhoneCall() const {
    for (const ::LineType line : {LINE_TYPE_PSTN, LINE_TYPE_MOBILE})
        for (const ptCall& call : m_manager->GetCallsFromSource(line, m_deviceInfo))
            if (!isUnanswered(call->m_state)) return true;
    return false;
}

void MultiInterfaceCallHandler::TransferCallToDevice(ptCall call) {
    FUNCLOG;
    if (call->m_lineType != LINE_TYPE_VOIP) return;
    replaceDummyCallWithCall(call);
    closeLineHeldForNobody();
    if (call->m_state != INTERNAL_CALL_STATE_CONNECTED || call->m_callId->getInConference()) return;
    HoldCallInLineTypeIfAny(LINE_TYPE_PSTN);
    HoldCallInLineTypeIfAny(LINE_TYPE_MOBILE);
}

/// The calls of the two phones stay, so a conference with them ends.
void MultiInterfaceCallHandler::TransferCallFromDevice(ptCall call) {
    FUNCLOG;
    if (!IsTransferrable(call)) return;
    BreakConference(call, true, kOwnConference);
    // An earlier call may have left the line open for one that rings.
    if (isUnanswered(call->m_state) && !m_manager->carriedCall(m_deviceInfo) &&
        GetLineState(LINE_TYPE_VOIP) == LineState::Active)
        m_deviceInfo->closeLine(LINE_TYPE_VOIP);
}

void MultiInterfaceCallHandler::ShowCarriedCall(const ptCall& call) {
    FUNCLOG;
    if (!call)
        m_deviceInfo->closeLine(LINE_TYPE_VOIP);
    else if (call->m_state == INTERNAL_CALL_STATE_CONNECTED)
        SetActive(LINE_TYPE_VOIP);
    else if (!CarriesPhoneCall()) // To hold the line, it must be opened first.
        HoldLineTypeEx(LINE_TYPE_VOIP, true);
}

// --- The greeting ------------------------------------------------------------------------------------------
//
// A caller on the desk phone hears a recorded greeting before the user speaks. When the call is answered, the
// headset is muted and the base told to mix the computer's sound into the desk phone's line; it reports when
// that is done, then the file plays on the headset's sound device. Whatever ends it sets both back.

std::wstring MultiInterfaceCallHandler::greetingFile() const {
    const IUserPreference* const preference = m_client->getUserPreference();
    const IHostCommand* const command = getHostCommand();
    const bool canMix = !command || command->isSupported(FEATURE_TYPE_VOIP_TO_PSTN_MIX);
    return preference && preference->getPlayGreeting() && canMix ? preference->getPlayGreetingFile() : L"";
}

void MultiInterfaceCallHandler::prepareGreeting(const ptCall& call) {
    const bool answered = call->m_incoming && isUnanswered(call->m_prevState);
    if (call->m_lineType != LINE_TYPE_PSTN || !answered || !m_manager->IsSingleCallLeft()) return;
    if (greetingFile().empty()) return;
    m_greetedCall = call;
    m_greetingMixed = mixGreeting(true);
}

bool MultiInterfaceCallHandler::mixGreeting(bool on) {
    FUNCLOG;
    auto* const settings = interfaceOf<IAdvanceSettingsExt>(getHostCommand());
    if (!settings) return false;
    if (IDeviceListener* const listener = getDeviceListener()) listener->setMute(on);
    settings->setVOIPAudioToPSTNMix(on);
    return true;
}

void MultiInterfaceCallHandler::playGreeting() {
    const std::wstring file = greetingFile();
    if (file.empty() || !m_greetingMixed) return; // the call may have ended meanwhile
    m_currentPlay = nullptr;
    IDevice& device = *m_deviceInfo->m_iDevice;
    m_audioPlayer.Play(file, device.getVendorID(), device.getProductID(), 1);
}

bool MultiInterfaceCallHandler::OnPlayBegin(const CMAudioPlayerManagerEventArgs& args) {
    LOG_DEBUG("Playing Audio " + args.fileName + "begins..");
    m_currentPlay = args.player;
    return true;
}

bool MultiInterfaceCallHandler::OnPlayCompleted(const CMAudioPlayerManagerEventArgs& args) {
    m_greetingMixed = false;
    mixGreeting(false);
    m_currentPlay = nullptr;
    LOG_DEBUG("Playing Audio " + args.fileName + "Completed with status" + std::to_string(args.status));
    return true;
}

void MultiInterfaceCallHandler::Exit() {
    for (const ptCall& call : m_manager->GetCallsFromSource(LINE_TYPE_VOIP, m_deviceInfo))
        ExitStateWaitRinging(call);
    // The player's event would come too late, so the mixing is undone here.
    m_audioPlayer.ForceStop(m_currentPlay);
    if (m_greetingMixed.exchange(false)) mixGreeting(false);
}

/// Stops the greeting. If it is playing, `OnPlayCompleted` undoes the mixing. If it never began, that is done
/// here.
void MultiInterfaceCallHandler::endGreeting(const ptCall& call) {
    ICMAudioPlayerManager_Player* const play = m_currentPlay;
    m_audioPlayer.ForceStop(play);
    if (play || m_greetedCall.lock() != call || !m_greetingMixed.exchange(false)) return;
    m_audioPlayer.Stop(); // it may be about to begin
    mixGreeting(false);
}

} // namespace Corvex
