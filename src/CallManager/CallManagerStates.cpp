// The state machine of calls.
//
// A transition is always: exit actions of the old state, store the new state, enter actions of the new state.
// Events that belong between the halves are fired after the new state is stored.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/CMAudioPlayerManager.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/TransitionOrigin.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

// clang-format off
const CallManager::StateActions CallManager::kStateActions[] = {
    // state          enter                                          exit
    /* Idle        */ {&CallManager::Callback_EnterStateIdle,        &CallManager::Callback_ExitStateIdle},
    /* WaitRinging */ {&CallManager::Callback_EnterStateWaitRinging, &CallManager::Callback_ExitStateWaitRinging},
    /* Ringing     */ {&CallManager::Callback_EnterStateRinging,     &CallManager::Callback_ExitStateRinging},
    /* Connected   */ {&CallManager::Callback_EnterStateConnected,   &CallManager::Callback_ExitStateConnected},
    /* Hold        */ {&CallManager::Callback_EnterStateHold,        &CallManager::Callback_ExitStateHold},
};
// clang-format on

namespace {

constexpr auto kBeforeRinging = 50ms;

/// Whether the call has ended. A softphone may end a call from inside any event that it gets.
bool hasEnded(const ptCall& call) {
    return call->m_state == INTERNAL_CALL_STATE_IDLE;
}

/// Returns null when the call has no device or the device has no listener.
IDeviceListener* listenerOf(const ptCall& call) {
    return call->m_device ? call->m_device->listener() : nullptr;
}

} // namespace

std::shared_ptr<ICallHandler> CallManager::handlerOf(const ptCall& call) {
    return call->m_device ? call->m_device->m_callHandler : nullptr;
}

const CallManager::StateActions* CallManager::actionsOf(eInternalCallState state) {
    const auto index = static_cast<size_t>(state);
    return index < std::size(kStateActions) ? &kStateActions[index] : nullptr;
}

bool CallManager::Fire_ExitActions(ptCall call) {
    const eInternalCallState state = call->m_state;
    LOG_INFO("Fire_ExitActions: %d", static_cast<int>(state));
    const StateActions* const actions = actionsOf(state);
    const bool left = actions && (this->*actions->exit)(call);
    call->m_prevState = state;
    return left;
}

bool CallManager::Fire_EnterActions(ptCall call) {
    const eInternalCallState state = call->m_state;
    LOG_INFO("Fire_EnterActions: %d", static_cast<int>(state));
    const StateActions* const actions = actionsOf(state);
    const bool wasAnswered = std::max(state, call->m_prevState.load()) > INTERNAL_CALL_STATE_RINGING;
    if (const std::lock_guard lock(m_mutex); call->m_device && wasAnswered) call->m_device->overruleOthers();
    return actions && (this->*actions->enter)(call);
}

void CallManager::tellHandlers(const ptCall& call, void (ICallHandler::*operation)(ptCall)) {
    const std::lock_guard lock(m_mutex);
    if (m_deviceSet.empty()) return;
    if (const auto handler = handlerOf(call)) {
        (*handler.*operation)(call);
        return;
    }
    for (const auto& device : m_deviceSet)
        if (device->m_callHandler) (*device->m_callHandler.*operation)(call);
}

// WaitRinging

bool CallManager::Callback_EnterStateWaitRinging(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    m_waitRingingQueue.Enqueue(call);
    const ptCall ringing = GetRingingCall();
    if (!ringing)
        m_ringingCall.letNextRing();
    else if (ringing != call)
        LOG_INFO("Launching WaitRinging Releaser");
    tellHandlers(call, &ICallHandler::EnterStateWaitRinging);
    return true;
}

bool CallManager::Callback_ExitStateWaitRinging(ptCall call) {
    FUNCLOG;
    // The call is in the queue a second time if the softphone reported it again.
    m_waitRingingQueue.Remove(call);
    tellHandlers(call, &ICallHandler::ExitStateWaitRinging);
    return true;
}

// Ringing

bool CallManager::Callback_EnterStateRinging(ptCall call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    Platform::sleepFor(kBeforeRinging);
    if (call->m_lineType == LINE_TYPE_VOIP) {
        RingDevices(call, true);
        m_audioEnabled = false;
        if (m_userPreference && m_userPreference->getRingPCAndHS() && m_activeDevice) {
            IDevice& device = *m_activeDevice->m_iDevice;
            call->m_ringingOnPC = true;
            RingAllNonAttachedAudioDevices(device.getVendorID(), device.getProductID());
        }
    }
    tellHandlers(call, &ICallHandler::EnterStateRinging);
    return true;
}

bool CallManager::Callback_ExitStateRinging(ptCall call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (call->m_lineType == LINE_TYPE_VOIP) {
        RingDevices(call, false);
        m_audioPlayerManager->Stop();
    }
    call->m_ringingOnPC = false;
    tellHandlers(call, &ICallHandler::ExitStateRinging);
    return true;
}

void CallManager::RingDevices(ptCall call, bool on) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const bool everywhere = IsMultiDeviceSupportingSoftphoneCall(call);
    for (const auto& device : m_deviceSet) {
        // A device that arrived late or was active earlier may still be ringing, so stop it too.
        const bool stop = !on && device->m_toldToRing;
        if (!everywhere && device.get() != m_activeDevice && !stop) continue;
        IDeviceListener* const listener = device->listener();
        if (!listener) continue;
        listener->ring(on);
        device->m_toldToRing = on;
    }
}

void CallManager::RingAllNonAttachedAudioDevices(int32_t vendorId, int32_t productId) {
    FUNCLOG;
    m_audioPlayerManager->Play(vendorId, productId);
}

// Connected

bool CallManager::Callback_EnterStateConnected(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (!call->m_device) UpdateDeviceInfo(call, GetADeviceFromDeviceSet());

    const bool report = std::exchange(call->m_reportAnswer, true) && call->m_callId && call->m_session;
    if (call->m_incoming && call->m_prevState == INTERNAL_CALL_STATE_RINGING)
        call->m_answeredInSoftphone = !report;
    if ((report && !FireCallStateChangedEvent(call, ACCEPT_CALL)) || hasEnded(call)) return false;
    if (report) call->m_askedToConnect = Platform::now();

    {
        const std::lock_guard lock(m_mutex);
        const bool onDevice = call->m_device && call->m_device->m_iDevice;
        IDeviceListener* const listener = listenerOf(call);
        if (call->m_lineType == LINE_TYPE_VOIP && listener) listener->inCall(true);
        if (call->m_lineType == LINE_TYPE_VOIP && onDevice && call->m_audioRoute == ToHeadset &&
            !call->m_skipAudioOn)
            DeviceMonoOn(call->m_device);
        m_audioEnabled = false;
        forgetDialledDigits();
        m_activeCall.set(call);
        m_ringingCall.clear(call);
    }

    if (const auto handler = handlerOf(call)) handler->EnterStateConnected(call);
    call->m_skipAudioOn = false;
    call->m_isAsked = !call->m_fromSoftphone;
    agreeOnMute(call);
    FireCallStateChangedEvent(call, CALL_IN_PROGRESS);
    return true;
}

bool CallManager::Callback_ExitStateConnected(ptCall call) {
    FUNCLOG;
    if (const auto handler = handlerOf(call)) handler->ExitStateConnected(call);
    return true;
}

// Hold

bool CallManager::Callback_EnterStateHold(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (!call->m_device) UpdateDeviceInfo(call, GetADeviceFromDeviceSet());
    const bool ask = !call->m_fromSoftphone && call->m_session;
    if ((ask && !FireCallStateChangedEvent(call, HOLD_CALL)) || hasEnded(call)) return false;
    if (ask) call->m_askedToHold = Platform::now();

    m_heldCalls.add(call);
    m_activeCall.clear(call);
    if (const auto handler = handlerOf(call)) handler->EnterStateHold(call);
    if (!ask) FireCallStateChangedEvent(call, HOLD_CALL, true);
    return true;
}

bool CallManager::Callback_ExitStateHold(ptCall call) {
    FUNCLOG;
    const auto handler = handlerOf(call);
    if (handler && !call->m_isEnding) handler->ExitStateHold(call);
    if (!call->m_fromSoftphone && call->m_session) {
        if (!FireCallStateChangedEvent(call, RESUME_CALL) || hasEnded(call)) return false;
        call->m_askedToConnect = Platform::now();
        return true;
    }
    call->m_askedToHold = {}; // A hold that is reported now is a click of the user.
    FireCallStateChangedEvent(call, RESUME_CALL, true);
    return true;
}

// Idle

bool CallManager::Callback_EnterStateIdle(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    const bool report = !call->m_fromSoftphone && call->m_callId && call->m_session;
    m_activeCall.clear(call);
    m_ringingCall.clear(call);
    const CallKey key{call->m_session->getGuid(), call->m_callId->getID()};
    {
        const std::lock_guard lock(m_mutex);
        m_calls.erase(key);
        if (std::ranges::none_of(m_calls, [&](const auto& each) { return each.first.first == key.first; }))
            m_softphoneMutes[key.first].endCalls();
    }
    m_heldCalls.remove(call);
    m_waitRingingQueue.Remove(call);

    const bool lastCall = releaseEndedCall(call);
    if (report) FireCallStateChangedEvent(call, TERMINATE_CALL);
    FireCallStateChangedEvent(call, CALL_ENDED);
    if (lastCall) FireCallStateChangedEvent(call, CALL_IDLE);
    if (call->m_lineType != LINE_TYPE_VOIP && call->m_device) letConnectedDevicesGo(call->m_device);

    const std::lock_guard lock(m_mutex);
    m_callIdMap.removeId(key.first, key.second);
    return true;
}

bool CallManager::releaseEndedCall(const ptCall& call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (!call->m_dummy) {
        m_lastCallEnd = Platform::now();
        m_lastLine = call->m_lineType;
    }
    const bool lastCall = IsIdle();
    // The remaining calls may all be on other headsets.
    const bool lastOnDevice = call->m_device && std::ranges::none_of(m_calls, [&](const auto& entry) {
                                  return entry.second->m_device == call->m_device;
                              });
    if (call->m_device && !carriedCall(call->m_device))
        if (IDeviceListener* const listener = listenerOf(call)) listener->inCall(false);

    const eInternalCallState endedFrom = call->m_prevState;
    const bool closeLink = !m_userPreference || !m_userPreference->getKeepLinkUp();
    const bool linkIsOpen =
        call->m_lineType == LINE_TYPE_VOIP && (!isUnanswered(endedFrom) || m_hadActiveCall);
    if (call->m_device && closeLink && linkIsOpen && !m_audioEnabled) call->m_device->m_mustClose = true;
    if (lastOnDevice && closeLink && call->m_device->m_iDevice) {
        if (m_audioEnabled)
            m_audioEnabled = false; // a session wants the audio open
        else if (linkIsOpen)
            DeviceMonoOff(call->m_device);
    }
    if (lastCall)
        m_hadActiveCall = false;
    else if (endedFrom == INTERNAL_CALL_STATE_CONNECTED || endedFrom == INTERNAL_CALL_STATE_HOLD)
        m_hadActiveCall = true;

    if (const auto handler = handlerOf(call)) handler->EnterStateIdle(call, lastCall, m_hadActiveCall);
    for (const ptCall& partner : call->GetConferenceCalls()) {
        partner->RemoveConferenceCall(call);
        call->RemoveConferenceCall(partner);
        // The base that made the conference may be gone, so its handler cannot be relied on to end it.
        CallID& id = *partner->m_callId;
        if (id.getConferenceID() == kOwnConference && partner->GetConferenceCalls().empty())
            id.setInConference(false);
    }
    return lastCall;
}

bool CallManager::Callback_ExitStateIdle(ptCall call) {
    FUNCLOG;
    if (const auto handler = handlerOf(call)) handler->ExitStateIdle(call);
    return true;
}

// Transitions

bool CallManager::answerCall(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (isUnanswered(call->m_state)) {
        call->UpdateRingingDuration();
        call->m_startTime = Platform::now();
    }
    if (call->m_state != INTERNAL_CALL_STATE_RINGING && !call->m_inserted) return true;
    holdOthersThan(call);
    if (hasEnded(call)) return false;

    const TransitionOrigin origin(*call);
    if (Fire_ExitActions(call)) {
        call->m_state = INTERNAL_CALL_STATE_CONNECTED;
        if (Fire_EnterActions(call)) {
            m_ringingCall.clear(call);
            ProcessDisplayDevice(call);
            return true;
        }
    }
    if (origin.restore() && origin.state() == INTERNAL_CALL_STATE_RINGING) {
        // The softphone refused and the headset has stopped ringing, so queue the call to ring again.
        call->m_state = INTERNAL_CALL_STATE_WAIT_RINGING;
        m_ringingCall.clear(call);
        Fire_EnterActions(call);
    }
    return false;
}

bool CallManager::processWaitRinging(ptCall call) {
    FUNCLOG;
    const eInternalCallState oldState = call->m_state;
    if (!call->m_device) UpdateDeviceInfo(call, GetADeviceFromDeviceSet());
    if (const auto handler = handlerOf(call)) handler->processWaitRingingHook(call);
    if (hasEnded(call)) return true;
    if (!Fire_ExitActions(call)) return false;
    call->m_state = INTERNAL_CALL_STATE_RINGING;
    FireCallStateChangedEvent(call, CALL_RINGING);
    if (call->m_state != INTERNAL_CALL_STATE_RINGING) return true; // a listener answered or ended it at once
    if (!Fire_EnterActions(call)) {
        call->m_state = oldState;
        return false;
    }
    m_ringingCall.set(call);
    if (!IsOCSession(call->m_session.get()) && !IsNECSession(call->m_session.get()))
        ProcessDisplayDevice(call);
    return true;
}

bool CallManager::tearDown(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    const eInternalCallState oldState = call->m_state;
    if (oldState != INTERNAL_CALL_STATE_CONNECTED) return true;
    const std::set<ptCall> partners = call->GetConferenceCalls();
    const std::vector<ptCall> others = othersInConferenceOfSoftphone(call);
    if (!Fire_ExitActions(call)) return false;
    call->m_state = INTERNAL_CALL_STATE_IDLE;
    if (!Fire_EnterActions(call)) {
        call->m_state = oldState;
        return false;
    }
    for (const ptCall& partner : partners)
        if (!TransferToHeadset(partner) && !tearDown(partner)) return false;
    return std::ranges::all_of(others, [this](const ptCall& other) { return tearDown(other); });
}

std::vector<ptCall> CallManager::othersInConferenceOfSoftphone(const ptCall& call) {
    std::vector<ptCall> others;
    if (call->m_callId->getConferenceID() == kOwnConference) return others;
    for (const auto& [key, other] : m_calls)
        if (other != call && other->sharesConferenceWith(*call) &&
            isSameSession(other->m_session.get(), call->m_session.get()))
            others.push_back(other);
    return others;
}

// Queries of the state machine

bool CallManager::LastActiveOrHeldCall() {
    return !TestAndGetActiveCall() && m_heldCalls.count() == 0;
}

ptCall CallManager::GetNextConnectedCall(DeviceInfo* device) {
    const std::lock_guard lock(m_mutex);
    const auto isWanted = [=](const ptCall& call) {
        return call->m_state == INTERNAL_CALL_STATE_CONNECTED && (!device || call->m_device == device);
    };
    const ptCall active = m_activeCall.get();
    if (active && !active->isPlaceholder() && isWanted(active)) return active;
    ptCall last;
    for (const auto& [key, call] : m_calls)
        if (isWanted(call)) last = call;
    return last;
}

bool CallManager::IsCIPCSession(ISession* session) {
    return IsSessionPluginSame(session, PluginName::CiscoIPCommunicator);
}

bool CallManager::IsNECSession(ISession* session) {
    return IsSessionPluginSame(session, PluginName::NECSP350);
}

} // namespace Corvex
