// The lines of the base, the calls that the handler reports for them, and its life cycle.
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/Sessions/Session.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr int32_t kPluginId = 50; ///< of the sessions that stand for lines of bases
constexpr int32_t kPlaceholderId = 1234;

constexpr int kLinkAttempts = 3;
constexpr auto kLinkOpens = 1500ms;
constexpr auto kLineOpens = 3s; ///< after its key was pressed

/// Each protocol generation numbers its sessions separately. The call manager's main lock guards the
/// counters.
std::wstring nextSessionName(const DeviceInfo& device) {
    static int32_t counts[2] = {};
    return L"MISession_" + std::to_wstring(device.m_iDevice->getProductID()) + L"_" +
           std::to_wstring(++counts[device.m_isHid2]);
}

} // namespace

MultiInterfaceCallHandler::MultiInterfaceCallHandler(ICallOperations* manager, ICallManager* client,
                                                     DeviceInfo* deviceInfo)
    : HID20CallHandler(manager, deviceInfo), m_client(client),
      m_session(std::make_unique<Session>(nextSessionName(*deviceInfo), kPluginId, client)) {
    FUNCLOG;
    // Register before the first call is made: a call copies the session's current subscribers.
    m_session->registerCallback(this);
    m_audioPlayer.subscribe(this);
    adoptCalls();
    m_headsetDocked = IsHeadsetDocked();
}

MultiInterfaceCallHandler::~MultiInterfaceCallHandler() {
    FUNCLOG;
    m_client->sessionRemoved(m_session.get());
    m_session->unregisterCallback(this);
    m_audioPlayer.ForceStop(m_currentPlay);
    m_audioPlayer.unsubscribe(this);
}

void MultiInterfaceCallHandler::adoptCalls() {
    constexpr ::LineType lines[] = {LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE};
    for (const ::LineType line : lines) {
        const std::optional<LineState> state = GetLineState(line);
        m_lines[line].active = state == LineState::Active;
        m_lines[line].held = state == LineState::Held;
    }
    // The computer's line may be in use for a softphone's call that is about to move here.
    const auto isSoftphones = [this](::LineType line) {
        return line == LINE_TYPE_VOIP && !m_manager->GetCallsFromSource(line, nullptr).empty();
    };
    // Adopt the held lines first, because a new call puts the others on hold.
    for (const ::LineType line : lines) {
        if (!m_lines[line].held || isSoftphones(line)) continue;
        createCallIfNeeded(line, false);
        m_manager->holdCall(line == LINE_TYPE_VOIP ? callOn(line) : currentCall(line));
    }
    for (const ::LineType line : lines)
        if (m_lines[line].active && !isSoftphones(line)) createCallIfNeeded(line, false);
}

void MultiInterfaceCallHandler::tellListeners(eCallState state) const {
    m_manager->FireSMCallStateChangedEvent(state, getDevicePath());
}

// --- Lines -------------------------------------------------------------------------------------------------

std::optional<LineState> MultiInterfaceCallHandler::GetLineState(::LineType line) const {
    IDeviceListener* const listener = getDeviceListener();
    if (!listener || !m_manager->devicePresent()) return std::nullopt;
    bool active = false;
    bool held = false;
    listener->isLineActive(line, active);
    listener->getHoldState(line, held);
    if (held) return LineState::Held;
    return active ? LineState::Active : LineState::Idle;
}

void MultiInterfaceCallHandler::SetActive(::LineType line) {
    FUNCLOG;
    const std::optional<LineState> state = GetLineState(line);
    // The base may have been told to hold the line just now, and not show that yet.
    if (state == LineState::Held || state == LineState::Active) getDeviceListener()->hold(line, false);
    if (state == LineState::Idle) getDeviceListener()->setActiveLink(line, true);
}

void MultiInterfaceCallHandler::HoldLineType(::LineType line, bool hold) {
    FUNCLOG;
    if (GetLineState(line) == (hold ? LineState::Active : LineState::Held))
        getDeviceListener()->hold(line, hold);
}

bool MultiInterfaceCallHandler::HoldLineTypeEx(::LineType line, bool hold) {
    FUNCLOG;
    if (!hold || GetLineState(line) != LineState::Idle) {
        HoldLineType(line, hold);
        return false;
    }
    IDeviceListener* const listener = getDeviceListener();
    for (int attempt = 0; attempt < kLinkAttempts; ++attempt) {
        // `CallManager::deviceAnswersAgain` repeats a refused command.
        if (listener->setActiveLink(line, true) != DM_RESULT_SUCCESS) break;
        Platform::sleepFor(kLinkOpens);
        if (GetLineState(line) != LineState::Active) continue;
        listener->hold(line, true);
        break;
    }
    return true;
}

bool MultiInterfaceCallHandler::changeLine(::LineType line, LineState from, LineState to) {
    IDeviceListener* const listener = getDeviceListener();
    if (!listener) return false;
    if (to == LineState::Idle)
        m_deviceInfo->closeLine(line);
    else if (from == LineState::Idle)
        listener->setActiveLink(line, true);
    else
        listener->hold(line, to == LineState::Held);
    return true;
}

bool MultiInterfaceCallHandler::SettleLines(const LineStates& lines) {
    FUNCLOG;
    bool areSettled = HID20CallHandler::SettleLines(lines);
    for (const ::LineType line : {LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE}) {
        if (lines[line] != LineState::Idle) m_lines[line].isAwaited = false;
        if (m_lines[line].isAwaited && !awaitLine(line)) areSettled = false;
    }
    return areSettled;
}

/// Removes the call that a key has begun on a closed line, unless the line may still open. There is no phone
/// behind it, or the base has refused it. Returns false while it may open.
bool MultiInterfaceCallHandler::awaitLine(::LineType line) {
    const ptCall call = line == LINE_TYPE_VOIP ? callOn(line) : currentCall(line);
    if (call && call->m_dummy) {
        if (Platform::now() < call->m_startTime + kLineOpens) return false;
        BreakConference(call, false, kOwnConference);
        std::erase(m_lines[line].calls, currentId(line));
        removeUnheard(call);
        m_lines[line].isLateUntil = Platform::now() + kLineOpens;
    }
    m_lines[line].isAwaited = false;
    return true;
}

void MultiInterfaceCallHandler::HoldCallInLineTypeIfAny(::LineType line) {
    m_manager->holdCall(currentCall(line));
}

bool MultiInterfaceCallHandler::IsHeadsetDocked() const {
    bool docked = true;
    const auto* const command = interfaceOf<IHostCommandExt>(getHostCommand());
    if (command && m_manager->devicePresent()) command->isHeadsetDocked(docked);
    return docked;
}

// --- Calls of a line ---------------------------------------------------------------------------------------

ptCall MultiInterfaceCallHandler::callOn(::LineType line) const {
    return m_manager->GetCallFromSource(line, m_deviceInfo);
}

ptCall MultiInterfaceCallHandler::currentCall(::LineType line) const {
    const std::shared_ptr<CallID> current = currentId(line);
    if (!current) return nullptr;
    for (const ptCall& call : m_manager->GetCallsFromSource(line, m_deviceInfo))
        if (IsSameCallID(call->m_session.get(), call->m_callId.get(), current.get())) return call;
    return nullptr;
}

ptCall MultiInterfaceCallHandler::ringingCall(::LineType line) const {
    const ptCall call = m_manager->GetRingingCall();
    return call && call->m_lineType == line && (line == LINE_TYPE_VOIP || isHere(call)) ? call : nullptr;
}

ptCall MultiInterfaceCallHandler::waitingCall(::LineType line) const {
    return m_manager->GetWaitRinging(line, line == LINE_TYPE_VOIP ? nullptr : m_deviceInfo);
}

ptCall MultiInterfaceCallHandler::heldCall(::LineType line) const {
    return m_manager->GetHeldCall(line, m_deviceInfo);
}

ptCall MultiInterfaceCallHandler::connectedCall(::LineType line) const {
    for (const ptCall& call : m_manager->GetCallsFromSource(line, m_deviceInfo))
        if (call->m_state == INTERNAL_CALL_STATE_CONNECTED) return call;
    return nullptr;
}

ptCall MultiInterfaceCallHandler::GetCall(::LineType line) const {
    if (const ptCall call = ringingCall(line)) return call;
    if (const ptCall call = waitingCall(line)) return call;
    if (const ptCall call = heldCall(line)) return call;
    return callOn(line);
}

std::vector<ptCall> MultiInterfaceCallHandler::placeholdersOn(::LineType line) const {
    std::vector<ptCall> calls = m_manager->GetCallsFromSource(line, m_deviceInfo);
    std::erase_if(calls, [this](const ptCall& call) { return !IsDummyVOIP(call); });
    return calls;
}

// --- The handler's own calls -------------------------------------------------------------------------------

bool MultiInterfaceCallHandler::IsSameCallID(ISession* session, ICall* known, ICall* other) const {
    if (!known || !other) return false;
    return known->getID() == other->getID() ||
           m_manager->GetSoftphoneCallId(session, known->getID()) == other->getID();
}

bool MultiInterfaceCallHandler::IsDummyVOIP(const ptCall& call) const {
    return call && call->isPlaceholder() && *call->m_session == *m_session;
}

std::shared_ptr<CallID> MultiInterfaceCallHandler::currentId(::LineType line) const {
    const auto& calls = m_lines[line].calls;
    return calls.empty() ? nullptr : calls.front();
}

std::shared_ptr<CallID> MultiInterfaceCallHandler::addDeviceCall(::LineType line) {
    return m_lines[line].calls.emplace_back(std::make_shared<CallID>(m_deviceCallIdCounter += 2));
}

void MultiInterfaceCallHandler::createOutgoingCall(::LineType line, bool inConference) {
    FUNCLOG;
    if (line == LINE_TYPE_PSTN && currentId(line)) return; // a desk phone has one call at a time
    int32_t number = kPlaceholderId;
    if (line != LINE_TYPE_VOIP) {
        number = m_localCallIdCounter += 2;
        if (number == kPlaceholderId) number = m_localCallIdCounter += 2;
    }
    const auto id = std::make_shared<LocalCallID>(number);
    id->setInConference(inConference);
    if (inConference) id->setConferenceID(kConferenceToJoin);
    if (line != LINE_TYPE_VOIP) m_lines[line].calls.push_back(id);
    m_lines[line].isAwaited = true;
    m_manager->outgoingCall(m_session.get(), id, line, m_deviceInfo, true);
}

bool MultiInterfaceCallHandler::createCallIfNeeded(::LineType line, bool inConference) {
    if (callOn(line)) return false;
    createOutgoingCall(line, inConference);
    return true;
}

void MultiInterfaceCallHandler::internalTerminateCall(ICall* callId) {
    FUNCLOG;
    if (!callId) {
        LOG_WARN("internal terminate call: call object is null");
        return;
    }
    for (const ::LineType line : {LINE_TYPE_MOBILE, LINE_TYPE_PSTN}) {
        auto& calls = m_lines[line].calls;
        const auto ended = std::ranges::find_if(
            calls, [&](const auto& id) { return IsSameCallID(m_session.get(), callId, id.get()); });
        if (ended == calls.end()) continue;
        const bool current = ended == calls.begin();
        IDeviceListener* const listener = getDeviceListener();
        if (current && listener) listener->setActiveLink(line, false);
        // With several calls on the phone, the phone reports which of them goes on.
        if (line == LINE_TYPE_PSTN || calls.size() == 1) calls.erase(ended);
    }
}

void MultiInterfaceCallHandler::replaceDummyCallWithCall(const ptCall& call) {
    FUNCLOG;
    for (const ptCall& placeholder : placeholdersOn(call->m_lineType)) {
        CallID& id = *placeholder->m_callId;
        if (id.getInConference() && id.getConferenceID() == kOwnConference) {
            for (const ptCall& member : placeholder->GetConferenceCalls()) {
                member->RemoveConferenceCall(placeholder);
                placeholder->RemoveConferenceCall(member);
                member->AddConferenceCall(call);
                call->AddConferenceCall(member);
                call->m_callId->setInConference(true);
                call->m_callId->setConferenceID(kOwnConference);
            }
            id.setInConference(false);
        }
        m_manager->removeSpecialCall(placeholder);
    }
}

void MultiInterfaceCallHandler::processCallHook(const ptCall& call) {
    FUNCLOG;
    if (call->m_lineType != LINE_TYPE_VOIP || *call->m_session == *m_session) return;
    for (const ptCall& placeholder : placeholdersOn(LINE_TYPE_VOIP)) {
        BreakConference(placeholder, true, kOwnConference);
        removeUnheard(placeholder);
    }
    closeLineHeldForNobody();
}

void MultiInterfaceCallHandler::removeUnheard(const ptCall& call) {
    m_manager->removeSpecialCall(call);
    IDeviceListener* const listener = getDeviceListener();
    if (!m_manager->carriedCall(m_deviceInfo) && listener) listener->inCall(false);
}

void MultiInterfaceCallHandler::closeLineHeldForNobody() {
    if (!m_manager->carriedCall(m_deviceInfo) && GetLineState(LINE_TYPE_VOIP) == LineState::Held)
        m_deviceInfo->closeLine(LINE_TYPE_VOIP);
}

bool MultiInterfaceCallHandler::TransferToHeadSet(const ptCall& call) {
    FUNCLOG;
    IDeviceListener* const listener = getDeviceListener();
    if (call->m_audioRoute != ToSpeaker || !listener) return false;
    listener->setActiveLink(call->m_lineType, true);
    return TransferToHeadSetInConference(call);
}

bool MultiInterfaceCallHandler::TransferToHeadSetInConference(const ptCall& call) {
    if (call->m_audioRoute != ToSpeaker) return false;
    m_manager->FireCallStateChangedEvent(call, TRANSFER_TO_HEADSET);
    call->m_audioRoute = ToHeadset;
    return true;
}

void MultiInterfaceCallHandler::BreakConference(const ptCall& call, bool holdMembers, int32_t conferenceId) {
    FUNCLOG;
    CallID& id = *call->m_callId;
    if (!id.getInConference() || id.getConferenceID() != kOwnConference) return;
    for (const ptCall& member : call->GetConferenceCalls()) {
        member->RemoveConferenceCall(call);
        call->RemoveConferenceCall(member);
        member->m_callId->setInConference(!member->GetConferenceCalls().empty());
        member->m_callId->setConferenceID(conferenceId);
        if (holdMembers)
            m_manager->holdCall(member);
        else if (member->m_state == INTERNAL_CALL_STATE_CONNECTED && member->m_audioRoute == ToHeadset)
            SetActive(member->m_lineType); // The conference may have gone without its line.
    }
    id.setInConference(false);
}

} // namespace Corvex
