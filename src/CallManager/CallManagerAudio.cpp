// Mute, audio route, dialling and the end of sessions.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Base/Guarded.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kBeforeOpeningAudio = 1s;

CMResult DMToCMResult(DMResult result) {
    switch (result) {
    case DM_RESULT_SUCCESS:
        return CM_RESULT_SUCCESS;
    case DM_RESULT_ILLEGAL_ARGUMENT:
        return CM_RESULT_INVALID_ARGUMENT;
    case DM_RESULT_NOT_SUPPORTED:
        return CM_RESULT_NOT_SUPPORTED;
    default:
        return CM_RESULT_FAIL;
    }
}

} // namespace

// --- Mute and audio ----------------------------------------------------------------------------------------

CMResult CallManager::muteCall(ISession* session, bool mute) {
    FUNCLOG;
    const auto arrival = Platform::now(); // the lock may be held for seconds
    return guarded("muteCall exception: ", CM_RESULT_FAIL, [&] {
        const std::lock_guard lock(m_mutex);
        LOG_INFO("MuteCall  mute:%s", mute ? "true" : "false");
        const auto isOwn = [&](const ptCall& call) { return isSameSession(call->m_session.get(), session); };
        SoftphoneMute& softphone = m_softphoneMutes[dynamic_cast<Session&>(*session).getGuid()];
        const bool wasOpen = softphone.shows == false;
        const bool isWish = softphone.isWish(mute, arrival);

        const ptCall active = TestAndGetActiveCall();
        std::vector<ptCall> calls = m_heldCalls.all();
        if (active) {
            calls = {active};
            std::ranges::copy(active->GetConferenceCalls(), std::back_inserter(calls));
        }
        const auto own = std::ranges::find_if(calls, isOwn);
        const ptCall call = own == calls.end() ? nullptr : *own;
        const bool isRepeated = !mute && wasOpen && call && call->m_state == INTERNAL_CALL_STATE_CONNECTED;
        if (!isWish || isRepeated) {
            if (call) keepInStep(call);
            return CM_RESULT_SUCCESS;
        }
        softphone.isMuted = mute;
        if (call) call->m_isMuted = mute;
        if (active && !call) return CM_RESULT_SUCCESS; // The user talks on another softphone.

        DeviceInfo* const device = call ? call->m_device : GetADeviceFromDeviceSet();
        if (!device || !device->m_iDevice || !device->m_iDevice->isAttached()) return CM_RESULT_SUCCESS;
        IDeviceListener* const listener = device->listener();
        if (!listener) return CM_RESULT_SUCCESS;
        LOG_INFO("Setting mute = %d", mute);
        return DMToCMResult(listener->setMute(mute));
    });
}

void CallManager::agreeOnMute(const ptCall& call) {
    if (!call->m_device || call->m_dummy || call->m_lineType != LINE_TYPE_VOIP) return;
    SoftphoneMute& softphone = m_softphoneMutes[call->m_session->getGuid()];
    if (call->m_device->isMuted()) softphone.isMuted = call->m_device->m_wasMuted = true;
    softphone.beginCall();
    if (call->m_device->isJustOpened()) return;
    // Telling a resumed call once more could undo a click of its user.
    const bool isKnown = softphone.shows == softphone.isMuted && (!softphone.isMuted || call->m_isMuted);
    if (!isKnown || IsCIPCSession(call->m_session.get())) tellMute(call, softphone.isMuted);
    muteHeadset(call);
}

void CallManager::muteHeadset(const ptCall& call) {
    if (!call || call->m_state != INTERNAL_CALL_STATE_CONNECTED || !call->m_device) return;
    IDeviceListener* const listener = call->m_device->listener();
    const bool isOpen = !call->m_device->isMuted() && !call->m_device->isJustOpened();
    if (listener && isOpen && m_softphoneMutes[call->m_session->getGuid()].isMuted) listener->setMute(true);
}

void CallManager::keepInStep(const ptCall& call) {
    if (call->m_state != INTERNAL_CALL_STATE_CONNECTED || !call->m_device || call->m_dummy) return;
    const SoftphoneMute& softphone = m_softphoneMutes[call->m_session->getGuid()];
    if (softphone.mustBeTold(softphone.isMuted)) tellMute(call, softphone.isMuted);
}

void CallManager::awaitMuteAnswers() {
    std::optional<Platform::TimePoint> next;
    for (const auto& [session, softphone] : m_softphoneMutes)
        if (const auto due = softphone.answerIsDue(); due && (!next || *due < *next)) next = due;
    m_muteAnswers.Stop();
    if (!next) return;
    const auto wait = std::chrono::ceil<std::chrono::milliseconds>(*next - Platform::now());
    const auto event =
        std::make_shared<CMDeviceEvent>(CMDeviceEvent{.type = CM_DEVICE_EVENT_MUTE_ANSWER_DUE});
    m_muteAnswers.StartOnce([this, event] { m_deviceEventQueue.Enqueue(event); },
                            std::max<Timer::duration_int>(wait.count(), 0));
}

void CallManager::giveUpMuteAnswers() {
    std::vector<std::pair<ptCall, bool>> calls; // first, because softphones may end calls when they are told
    for (auto& [session, softphone] : m_softphoneMutes) {
        if (const auto due = softphone.answerIsDue(); !due || Platform::now() < *due) continue;
        const bool hasUserMuted = softphone.giveUpAnswer();
        for (const auto& [key, call] : m_calls)
            if (key.first == session) calls.emplace_back(call, hasUserMuted);
    }
    for (const auto& [call, hasUserMuted] : calls) {
        if (hasUserMuted) muteHeadset(call);
        keepInStep(call);
    }
    awaitMuteAnswers();
}

void CallManager::HeadSetStateChangedMute(bool muted, DeviceInfo* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    device->m_wasMuted = muted;
    // It has been muted again since, or the user has not opened it: its calls stay muted then.
    const IDeviceListener* const listener = device->listener();
    if (!muted && (device->isMuted() || (listener && listener->hasLostMute()))) {
        muteHeadset(carriedCall(device));
        return;
    }
    std::vector<ptCall> calls;
    const auto add = [&](const ptCall& call) {
        if (std::ranges::find(calls, call) == calls.end()) calls.push_back(call);
    };
    for (const auto& [key, call] : m_calls) {
        if (call->m_device != device || call->m_dummy) continue;
        add(call);
        std::ranges::for_each(call->GetConferenceCalls(), add);
    }
    // A softphone has one mute, which follows the headset of its connected call.
    std::erase_if(calls, [&](const ptCall& call) {
        return call->m_state != INTERNAL_CALL_STATE_CONNECTED &&
               std::ranges::any_of(m_calls, [&](const auto& each) {
                   return each.first.first == call->m_session->getGuid() &&
                          each.second->m_state == INTERNAL_CALL_STATE_CONNECTED &&
                          each.second->m_device != device;
               });
    });
    // The user means the connected call. What was muted in another softphone stays so until its call is
    // resumed.
    const auto isConnected = [](const ptCall& call) {
        return call->m_state == INTERNAL_CALL_STATE_CONNECTED;
    };
    const bool isTalking = std::ranges::any_of(calls, isConnected);
    for (const ptCall& call : calls) {
        SoftphoneMute& softphone = m_softphoneMutes[call->m_session->getGuid()];
        if (isConnected(call) || !isTalking) softphone.isMuted = muted;
    }
    const auto before = m_softphoneMutes; // a softphone with two calls hears of both
    for (const ptCall& call : calls) {
        const SoftphoneMute& softphone = before.at(call->m_session->getGuid());
        tellMute(call, muted, softphone.mustBeTold(muted) && (muted || !softphone.isMuted));
    }
}

void CallManager::tellMute(const ptCall& call, bool muted, bool tellSoftphone) {
    if (tellSoftphone) {
        const bool isHeld = call->m_state != INTERNAL_CALL_STATE_CONNECTED;
        const bool mayIgnore = isHeld || call->m_isAsked;
        if (!muted || !mayIgnore) call->m_isMuted = muted;
        m_softphoneMutes[call->m_session->getGuid()].told(muted, isHeld, Platform::now());
        awaitMuteAnswers();
    }
    FireCallStateChangedEvent(call, muted ? MUTEON : MUTEOFF, !tellSoftphone);
}

void CallManager::repeatMute(const ptCall& call) {
    const bool wasAsked = std::exchange(call->m_isAsked, false);
    if (wasAsked && !call->m_isMuted && call->m_state == INTERNAL_CALL_STATE_CONNECTED &&
        m_softphoneMutes[call->m_session->getGuid()].isMuted)
        tellMute(call, true);
}

CMResult CallManager::setAudioRoute(ISession* session, ICall* call, eAudioRoute route) {
    FUNCLOG;
    static constexpr CommandTexts texts{"setAudioRoute : Session or CallId NULL", "SetAudioRoute  ",
                                        "setAudioRoute exception: "};
    const auto details = [route] { return "route: " + std::to_string(route); };
    return runCallCommand(texts, session, call, details, [&](const ptCall& known) {
        if (known->m_lineType != LINE_TYPE_VOIP) {
            LOG_ERROR("setAudioRoute : Only VOIP audio routing supported");
            return CM_RESULT_NOT_VOIP;
        }
        known->m_audioRoute = route;
        if (!known->m_device) return CM_RESULT_SUCCESS;
        const ptCall active = TestAndGetActiveCall();
        if (active && known->m_state != INTERNAL_CALL_STATE_CONNECTED)
            return CM_RESULT_SUCCESS; // the headset's audio belongs to the active call
        if (route == ToHeadset) {
            // A ringing call opens the headset's audio only when it is answered. Otherwise the audio would
            // stay open after a missed call.
            if (!isUnanswered(known->m_state)) DeviceMonoOn(known->m_device);
            if (!active || active == known) UpdateDisplayDevice(known);
        } else if (route == ToSpeaker) {
            DeviceMonoOff(known->m_device);
        }
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::enableAudio(ISession*, bool enable) {
    FUNCLOG;
    return guarded("enableAudio exception: ", CM_RESULT_FAIL, [&] {
        const std::lock_guard lock(m_mutex);
        if (!m_activeDevice) return CM_RESULT_NO_ACTIVE_DEVICE;
        if (!enable) {
            if (IsIdle()) DeviceMonoOff(m_activeDevice);
            return CM_RESULT_SUCCESS;
        }
        const int32_t productId = m_activeDevice->m_iDevice->getProductID();
        if (isIn(ProductSet::kA2DPAdapters, productId)) {
            LOG_ERROR("enableAudio : A2DP devices brings up audio link");
            return CM_RESULT_DEVICE_OWNS_LINK;
        }
        if (IsDisplayDevice(m_activeDevice->m_iDevice.get())) return CM_RESULT_SUCCESS;

        if (m_activeDevice->m_isGorvath)
            if (IDeviceListener* const listener = m_activeDevice->listener()) listener->inCall(true);
        Platform::sleepFor(kBeforeOpeningAudio);
        DeviceMonoOn(m_activeDevice);
        if (m_activeDevice->m_callHandler) m_activeDevice->m_callHandler->EnableAudio();
        m_audioEnabled = true;
        return CM_RESULT_SUCCESS;
    });
}

// --- Dialling ----------------------------------------------------------------------------------------------

CMResult CallManager::makeCall(ISession*, IContact* contact) {
    FUNCLOG;
    if (!contact) return CM_RESULT_INVALID_ARGUMENT;
    return guarded("makeCall exception: ", CM_RESULT_FAIL, [&] {
        const std::lock_guard lock(m_mutex);
        if (const ptCall active = TestAndGetActiveCall(); active && !active->isPlaceholder()) {
            LOG_ERROR("makeCall : Cannot do makeCall when there is an active call");
            return CM_RESULT_CALL_ACTIVE;
        }
        LOG_INFO("MakeCall  " + PrintContact(contact));
        return MakeCallOnDefaultSoftPhone(contact) ? CM_RESULT_SUCCESS : CM_RESULT_FAIL;
    });
}

bool CallManager::MakeCallOnDefaultSoftPhone(IContact* contact) {
    FUNCLOG;
    LOG_INFO("Call Manager, making call on default softphone");
    if (!m_userPreference) {
        LOG_ERROR("CallManager::GetSessionforDefaultSoftphone, user preference is NULL");
        return false;
    }
    const int32_t softphone = m_userPreference->getDefaultSoftphone();
    if (softphone < 1) {
        LOG_INFO(
            "CallManager::GetSessionforDefaultSoftphone, Default softphone in user preference is undefined");
        return false;
    }
    auto* const sessions = dynamic_cast<ISessionManagerInt*>(m_sessionManager);
    if (!sessions) {
        LOG_ERROR("CallManager::GetSessionforDefaultSoftphone, unable to get session manager internal");
        return false;
    }
    if (sessions->MakeCall(softphone, contact) != SM_RESULT_SUCCESS) {
        LOG_ERROR(
            "CallManager::GetSessionforDefaultSoftphone, unable to make call in session manager internal");
        return false;
    }
    return true;
}

// --- What clients ask --------------------------------------------------------------------------------------

bool CallManager::getDevice(IDevice** out) {
    if (!out) return false;
    *out = shareDevice({}).get();
    return *out != nullptr;
}

bool CallManager::getDevice(const wchar_t* path, IDevice** out) {
    const std::shared_ptr<IDevice> device = path && *path ? shareDevice(path) : nullptr;
    if (device && out) *out = device.get();
    return device && out;
}

IUserPreference* CallManager::getUserPreference() {
    return m_userPreference.get();
}

void CallManager::pluginActive(int32_t pluginId, bool active) {
    FUNCLOG;
    const int32_t softphone = m_userPreference ? m_userPreference->getDefaultSoftphone() : 0;
    if (pluginId == softphone) SetDevicePresence(pluginId, active);
}

bool CallManager::IsIdle() {
    FUNCLOG;
    if (incomingCall()) return false;
    if (m_waitRingingQueue.getCount() != 0 || m_heldCalls.count() != 0) return false;
    const std::lock_guard lock(m_mutex);
    return m_calls.empty();
}

// --- The end of a session ----------------------------------------------------------------------------------

void CallManager::sessionRemoved(ISession* session) {
    FUNCLOG;
    bool wasRinging = false;
    const std::vector<ptCall> ended = takeCallsOf(session, wasRinging);
    for (const ptCall& call : ended) {
        FireCallNotificationOnSessionRemoved(call, CALL_ENDED);
        ProcessDisplayDevice(call);
    }
    if (!ended.empty() && IsIdle()) FireCallNotificationOnSessionRemoved(ended.back(), CALL_IDLE);
    if (wasRinging) m_ringingCall.letNextRing();
    watchLines(true);
}

std::vector<ptCall> CallManager::callsOf(ISession* session) {
    std::vector<ptCall> calls;
    const auto collect = [&](const ptCall& call) {
        if (call && isSameSession(call->m_session.get(), session) &&
            std::ranges::find(calls, call) == calls.end())
            calls.push_back(call);
    };
    collect(TestAndGetActiveCall());
    collect(GetRingingCall());
    std::ranges::for_each(m_heldCalls.all(), collect);
    std::ranges::for_each(m_waitRingingQueue.GetItems(), collect);
    for (const auto& [key, call] : m_calls)
        collect(call);
    return calls;
}

std::vector<ptCall> CallManager::takeCallsOf(ISession* session, bool& wasRinging) {
    const std::lock_guard lock(m_mutex);
    m_softphoneMutes.erase(dynamic_cast<Session&>(*session).getGuid());
    const std::vector<ptCall> ended = callsOf(session);
    wasRinging = std::ranges::find(ended, GetRingingCall()) != ended.end();
    if (wasRinging) m_ringingCall.takeForNow();

    for (const ptCall& call : ended) {
        if (isUnanswered(call->m_state)) Fire_ExitActions(call); // stops the ringing
        call->m_prevState = call->m_state.load();
        call->m_state = INTERNAL_CALL_STATE_IDLE;
        for (const ptCall& partner : call->GetConferenceCalls())
            partner->RemoveConferenceCall(call);
        m_heldCalls.remove(call);
        m_waitRingingQueue.Remove(call);
        m_calls.erase({call->m_session->getGuid(), call->m_callId->getID()});
        m_activeCall.clear(call);
    }
    // Release the unanswered calls first. They need `m_hadActiveCall` to know that an earlier call left the
    // headset's audio open, and releasing the last answered call clears that flag.
    if (m_hadActiveCall)
        for (const ptCall& call : ended)
            if (isUnanswered(call->m_prevState)) releaseEndedCall(call);
    for (const ptCall& call : ended) {
        if (!isUnanswered(call->m_prevState)) releaseEndedCall(call);
        // The call has left the map, so the removal of the device would not clear this pointer.
        call->m_device = nullptr;
    }
    return ended;
}

} // namespace Corvex
