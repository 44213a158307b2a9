// What handlers, buttons and clients ask about the calls, and what they do to several at once.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "CallManager/CallManagerState.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

/// A device must have been attached, and its audio unchanged, for this long before its audio is switched.
constexpr auto kAudioGuard = 1000ms;
constexpr auto kLinkPoll = 50ms;
constexpr int kLinkPolls = 20;

/// Returns the newest matching call of a list that begins with the oldest.
ptCall newest(const auto& calls, auto matches) {
    const auto found =
        std::find_if(calls.rbegin(), calls.rend(), [&](const ptCall& call) { return matches(*call); });
    return found == calls.rend() ? nullptr : *found;
}

} // namespace

bool CallManager::registerCallback(ICallManagerCallback* callback) {
    FUNCLOG;
    if (!callback) return false;
    const std::lock_guard lock(m_callbacksMutex);
    m_callbacks.push_back(callback);
    return true;
}

bool CallManager::unregisterCallback(ICallManagerCallback* callback) {
    FUNCLOG;
    const std::lock_guard lock(m_callbacksMutex);
    const auto found = std::find(m_callbacks.begin(), m_callbacks.end(), callback);
    if (found == m_callbacks.end()) return false;
    m_callbacks.erase(found);
    return true;
}

ICallManagerState* CallManager::getState() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    ptCall activeCall = TestAndGetActiveCall();
    if (activeCall && activeCall->isPlaceholder()) activeCall.reset();
    const int32_t callsOnHold = m_heldCalls.count();

    std::vector<std::unique_ptr<CallInfo>> calls;
    for (const auto& [key, call] : m_calls) {
        if (call->isPlaceholder()) continue;
        const bool active = activeCall && (call == activeCall || call->sharesConferenceWith(*activeCall));
        calls.push_back(std::make_unique<CallInfo>(*call, active));
    }
    return new CallManagerState(activeCall != nullptr, callsOnHold, std::move(calls));
}

ptCall CallManager::TestAndGetActiveCall() {
    if (const ptCall active = m_activeCall.get()) return active;
    // Keep the main lock until the result is stored, or a call that is held meanwhile would count as active.
    const std::lock_guard connectedUntilStored(m_mutex);
    return m_activeCall.setIfNone(GetNextConnectedCall());
}

bool CallManager::SetActiveCall(ptCall call) {
    FUNCLOG;
    if (TestAndGetActiveCall()) return false;
    m_activeCall.set(call);
    return true;
}

// Searches

ptCall CallManager::GetHeldCall(::LineType line, DeviceInfo* device) {
    FUNCLOG;
    return newest(m_heldCalls.all(),
                  [=](const Call& call) { return call.m_lineType == line && call.m_device == device; });
}

ptCall CallManager::GetWaitRinging(::LineType line, const DeviceInfo* device) {
    FUNCLOG;
    return newest(m_waitRingingQueue.GetItems(), [=](const Call& call) {
        return call.m_lineType == line && (!device || call.m_device == device);
    });
}

ptCall CallManager::GetCallFromSource(::LineType line, DeviceInfo* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    for (const auto& [key, call] : m_calls)
        if (call->m_lineType == line && call->m_device == device) return call;
    return nullptr;
}

std::vector<ptCall> CallManager::GetCallsFromSource(::LineType line, DeviceInfo* device) {
    FUNCLOG;
    std::vector<ptCall> calls;
    const std::lock_guard lock(m_mutex);
    for (const auto& [key, call] : m_calls)
        if (call->m_lineType == line && (!device || call->m_device == device)) calls.push_back(call);
    return calls;
}

int32_t CallManager::GetSoftphoneCallId(ISession* session, int32_t localId) {
    const std::lock_guard lock(m_mutex);
    return m_callIdMap.getSoftphoneId(dynamic_cast<Session&>(*session).getGuid(), localId);
}

bool CallManager::HasCallWithState(eInternalCallState state, ::LineType line) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    return std::any_of(m_calls.begin(), m_calls.end(), [=](const auto& entry) {
        return entry.second->m_lineType == line && entry.second->m_state == state;
    });
}

bool CallManager::IsLastCall(::LineType line, DeviceInfo* device) {
    FUNCLOG;
    return GetCallsFromSource(line, device).empty();
}

// Operations on several calls

void CallManager::answerWaitRinging(ptCall call, bool notifySoftphone, bool requeueRinging) {
    FUNCLOG;
    if (!call || call->m_state != INTERNAL_CALL_STATE_WAIT_RINGING) return;
    call->m_state = INTERNAL_CALL_STATE_RINGING;
    m_waitRingingQueue.Remove(call);

    const ptCall ringing = requeueRinging ? GetRingingCall() : nullptr;
    if (ringing) {
        Fire_ExitActions(ringing);
        ringing->m_state = INTERNAL_CALL_STATE_WAIT_RINGING;
        Fire_EnterActions(ringing); // queues it
    }

    call->m_reportAnswer = notifySoftphone;
    // A call that the softphone refuses to answer goes back to waiting.
    if (!answerCall(call)) LOG_ERROR("AnswerWaitRinging: could not answer call");
    m_ringingCall.clear(ringing); // the ringing thread may go on
}

bool CallManager::ConferenceIn(ptCall first, ptCall second, DeviceInfo* device) {
    FUNCLOG;
    if (!first || !second) return false;
    const std::lock_guard lock(m_mutex);
    const ptCall calls[] = {first, second};
    for (const ptCall& call : calls) {
        call->m_skipAudioOn = true;
        call->m_callId->setInConference(true);
        call->m_callId->setConferenceID(kOwnConference);
    }
    holdOthersThan(first->m_device == device ? first : second);
    for (const ptCall& call : calls)
        if (call->m_state == INTERNAL_CALL_STATE_HOLD) resumeCall(call);
    // Collect the waiting calls now: a ringing call whose answer is refused below goes back to waiting, too.
    std::vector<ptCall> waiting;
    std::ranges::copy_if(calls, std::back_inserter(waiting), [](const ptCall& call) {
        return call->m_state == INTERNAL_CALL_STATE_WAIT_RINGING;
    });
    for (const ptCall& call : calls) {
        if (call->m_state != INTERNAL_CALL_STATE_RINGING) continue;
        UpdateDeviceInfo(call, device);
        answerCall(call); // The route is left alone: the handler asks the softphone to move the sound.
    }
    for (const ptCall& call : waiting) {
        UpdateDeviceInfo(call, device);
        answerWaitRinging(call, true, false);
    }
    for (const ptCall& call : calls)
        call->m_skipAudioOn = false;

    if (first->m_state != INTERNAL_CALL_STATE_CONNECTED || second->m_state != INTERNAL_CALL_STATE_CONNECTED) {
        for (const ptCall& call : calls)
            call->m_callId->setInConference(!call->GetConferenceCalls().empty());
        return false;
    }
    first->AddConferenceCall(second);
    second->AddConferenceCall(first);
    return true;
}

void CallManager::removeSpecialCall(ptCall call) {
    FUNCLOG;
    if (!call) return;
    m_activeCall.clear(call);
    call->m_prevState = call->m_state.load();
    call->m_state = INTERNAL_CALL_STATE_IDLE;
    m_waitRingingQueue.Remove(call);
    m_heldCalls.remove(call);
    const std::lock_guard lock(m_mutex);
    m_calls.erase({call->m_session->getGuid(), call->m_callId->getID()});
}

// Devices

void CallManager::MonoOnOff(DeviceInfo* device, bool on) {
    FUNCLOG;
    const std::string action = on ? "MonoOn" : "MonoOff";
    if (!device) return;
    if (on && device->m_callHandler && device->m_callHandler->PreProcessDeviceMonoOn()) return;
    if (!device->m_iDevice) return;

    const auto elapsed =
        std::chrono::duration_cast<std::chrono::milliseconds>(Platform::now() - device->m_lastAudioSwitch);
    LOG_INFO("elapsedTimeInMilliSec : %lld", static_cast<long long>(elapsed.count()));
    const IHostCommand* const command = device->hostCommand();
    const bool isRepeated = on && device->m_mayBeOpen;
    if (elapsed < kAudioGuard && !isRepeated && command && !command->isSupported(FEATURE_TYPE_CORDED) &&
        !device->m_isMarivo) {
        const auto remaining = kAudioGuard - elapsed;
        LOG_INFO("%sSleeping for :%lld", action.c_str(), static_cast<long long>(remaining.count()));
        Platform::sleepFor(remaining);
    }

    LOG_INFO("Setting audio: " + action);
    if (IDeviceListener* const listener = device->listener()) {
        const bool isAccepted =
            listener->setAudioState(on ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF) == DM_RESULT_SUCCESS;
        const AudioLinkState wanted = on ? AUDIO_LINK_STATE_ESTABLISHED : AUDIO_LINK_STATE_IDLE;
        for (int poll = 0; isAccepted && device->m_isMarivo && poll < kLinkPolls; ++poll) {
            Platform::sleepFor(kLinkPoll);
            AudioLinkState state{};
            if (listener->getAudioLinkState(state) == DM_RESULT_SUCCESS && state == wanted) break;
            bool isHeld = false;
            listener->getHoldState(LINE_TYPE_VOIP, isHeld);
            if (isHeld) break; // The link opens when the line is taken off hold.
        }
    }
    device->overruleOthers();
    device->m_lastAudioSwitch = Platform::now();
    device->m_audioOff = !on;
    device->m_mayBeOpen = on;
    if (on) device->m_mustClose = false;
}

} // namespace Corvex
