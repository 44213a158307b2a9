// Conferences of two lines, calls that move between this base and other devices, and the greeting.
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"
#include "CallManager/CallManager.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>
#include <set>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kBeforeMute = 1500ms; ///< the base changes its line first

} // namespace

// --- Conferences -------------------------------------------------------------------------------------------

/// Joins a call of each of the two lines, opening one where there is none; a call on the third line is held.
void MultiInterfaceCallHandler::ProcessConferencing(::LineType first, ::LineType second, ::LineType other) {
    FUNCLOG;
    const ptCall active = m_manager->TestAndGetActiveCall();
    createCallIfNeeded(first, true);
    createCallIfNeeded(second, true);
    if (isHere(active, other)) m_manager->holdCall(active);
    const ptCall legs[] = {
        isHere(active, first) ? active : GetCall(first),
        isHere(active, second) ? active : GetCall(second),
    };
    if (!legs[0] || !legs[1]) return;

    m_manager->ConferenceIn(legs[0], legs[1], m_deviceInfo);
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
    const ptCall active = m_manager->TestAndGetActiveCall();
    if (active != call && isHere(active, LINE_TYPE_VOIP) && !IsDummyVOIP(active)) return;

    replaceDummyCallWithCall(call);
    if (call->m_callId->getInConference()) return;
    const auto holdPhones = [this] {
        HoldCallInLineTypeIfAny(LINE_TYPE_PSTN);
        HoldCallInLineTypeIfAny(LINE_TYPE_MOBILE);
    };
    if (call->m_state == INTERNAL_CALL_STATE_CONNECTED) holdPhones();
    if (DeviceUIUpdate(call)) holdPhones();
}

void MultiInterfaceCallHandler::TransferCallFromDevice(ptCall call) {
    FUNCLOG;
    if (!IsTransferrable(call) || !getDeviceListener()) return;
    const std::vector<ptCall> calls = m_manager->GetCallsFromSource(LINE_TYPE_VOIP, m_deviceInfo);
    const bool isOneOfThem = std::ranges::find(calls, call) != calls.end();
    if (isOneOfThem && call->m_callId->getInConference()) {
        call->m_callId->setConferenceID(kOwnConference);
        BreakConference(call, true, kOwnConference);
        DeviceUIReset(LINE_TYPE_VOIP);
    }
    if (calls.empty() || (calls.size() == 1 && isOneOfThem)) {
        DeviceUIReset(LINE_TYPE_VOIP);
        return;
    }
    for (const ptCall& other : calls)
        if (other != call) DeviceUIUpdate(other);
}

/// Shows a call of the computer on the base. Returns whether the base's line had to be opened to hold it.
bool MultiInterfaceCallHandler::DeviceUIUpdate(const ptCall& call) {
    FUNCLOG;
    if (call->m_lineType != LINE_TYPE_VOIP) return false;
    const bool opened = call->m_state == INTERNAL_CALL_STATE_HOLD && HoldLineTypeEx(LINE_TYPE_VOIP, true);
    if (call->m_state == INTERNAL_CALL_STATE_CONNECTED) SetActive(LINE_TYPE_VOIP);
    Platform::sleepFor(kBeforeMute);
    const bool setsMute =
        call->m_muted || call->m_state == INTERNAL_CALL_STATE_CONNECTED || !CarriesPhoneCall();
    IDeviceListener* const listener = getDeviceListener();
    if (listener && setsMute) listener->setMute(call->m_muted);
    return opened;
}

/// Closes the line and unmutes the headset. While the base carries a phone's call, it leaves the mute alone
/// and touches the line only if it is open.
void MultiInterfaceCallHandler::DeviceUIReset(::LineType line) {
    FUNCLOG;
    const bool besidePhoneCall = CarriesPhoneCall();
    if (besidePhoneCall && GetLineState(line) == LineState::Idle) return;
    HoldLineType(line, false);
    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return;
    if (!besidePhoneCall) listener->setMute(false);
    listener->setActiveLink(line, false);
    listener->inCall(false);
}

// --- The greeting ------------------------------------------------------------------------------------------
//
// A caller on the desk phone hears a recorded greeting before the user speaks. When the call is answered, the
// headset is muted and the base told to mix the computer's sound into the desk phone's line; it reports when
// that is done, then the file plays on the headset's sound device. Whatever ends it sets both back.

std::wstring MultiInterfaceCallHandler::greetingFile() const {
    const IUserPreference* const preference = m_manager->getUserPreference();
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
    auto* const settings = dynamic_cast<IAdvanceSettingsExt*>(getHostCommand());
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
