#include "Plugins/Softphones/Larkspur/CAvayaPipeClient.h"

#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>

/// A call as the client describes it with every change.
struct CallUpdate {
    std::string callId;
    std::string callState;
    std::string remotePartyName;
    std::string remotePartyNumber;
    bool muted = false;
    bool remote = false; ///< it happened on another device of the user

    static CallUpdate deserialize(const JsonDeSerializer& call) {
        return {.callId = textOf(call, "callId"),
                .callState = textOf(call, "callState"),
                .remotePartyName = textOf(call, "remotePartyName"),
                .remotePartyNumber = textOf(call, "remotePartyNumber"),
                .muted = textOf(call, "muted") == "true",
                .remote = textOf(call, "remote") == "true"};
    }

private:
    /// Flags come as texts from some clients and as booleans from others.
    static std::string textOf(const JsonDeSerializer& call, const char* key) {
        std::string text;
        bool flag = false;
        if (!call.tryGetValue(key, text) && call.tryGetValue(key, flag)) text = flag ? "true" : "false";
        return text;
    }
};

namespace {

constexpr char kError[] = "vnd.avaya.clientresources.Error.v1";
constexpr char kRegisterResponse[] = "vnd.avaya.clientresources.RegisterResponse.v1";
constexpr char kUpdatedEvent[] = "vnd.avaya.clientresources.call.UpdatedEvent.v1";
constexpr char kCall[] = "vnd.avaya.clientresources.Call.v1";

struct UpdatedEvent {
    std::optional<CallUpdate> call;

    static UpdatedEvent deserialize(const JsonDeSerializer& event) {
        UpdatedEvent updated;
        if (event.isMember(kCall)) event.getValue(kCall, updated.call.emplace());
        return updated;
    }
};

struct KnownCallState {
    std::string_view state;
    AvayaEventType type;
    const char* name;
};
// clang-format off
constexpr KnownCallState kCallStates[] = {
    {"alerting",        AVAYA_INCOMING_CALL, "Alerting"},
    {"remote alerting", AVAYA_OUTGOING_CALL, "Remote alerting"},
    {"initiating",      AVAYA_OUTGOING_CALL, "Remote alerting"},
    {"held",            AVAYA_CALL_HELD,     "Held"},
    {"established",     AVAYA_CALL_ANSWERED, "Established"},
    {"ended",           AVAYA_CALL_ENDED,    "Ended"},
};
// clang-format on

} // namespace

// --- Calls -------------------------------------------------------------------------------------------------

void AvayaCallStateMap::insertCall(const std::string& callId) {
    const std::lock_guard lock(m_mutex);
    m_calls.try_emplace(callId);
}

bool AvayaCallStateMap::removeCall(const std::string& callId) {
    const std::lock_guard lock(m_mutex);
    return m_calls.erase(callId) > 0;
}

void AvayaCallStateMap::updateHoldState(const std::string& callId, bool held) {
    const std::lock_guard lock(m_mutex);
    if (const auto call = m_calls.find(callId); call != m_calls.end()) call->second.held = held;
}

void AvayaCallStateMap::updateMuteState(const std::string& callId, bool muted) {
    const std::lock_guard lock(m_mutex);
    if (const auto call = m_calls.find(callId); call != m_calls.end()) call->second.muted = muted;
}

AvayaCallStateMap::AvayaCallState AvayaCallStateMap::getCallState(const std::string& callId) const {
    const std::lock_guard lock(m_mutex);
    const auto call = m_calls.find(callId);
    return call == m_calls.end() ? AvayaCallState() : call->second;
}

void AvayaCallStateMap::clear() {
    const std::lock_guard lock(m_mutex);
    m_calls.clear();
}

// --- Messages ----------------------------------------------------------------------------------------------

CAvayaPipeClient::CAvayaPipeClient(std::function<void(const AvayaArgs&)> handler)
    : m_handler(std::move(handler)),
      m_pipe(
          [this](std::string_view bytes) {
              m_messages.add(bytes, [this](const std::string& message) { DecodeAndFire(message); });
          },
          [this] { PipeConnected(); }, std::chrono::milliseconds(2000)) {}

void CAvayaPipeClient::SendRequest(const std::string& request) {
    FUNCLOG;
    m_pipe.Send({request.c_str(), request.size() + 1}); // the client expects the terminator
}

void CAvayaPipeClient::PipeConnected() {
    FUNCLOG;
    m_messages.clear();
    m_handler({.type = AVAYA_PIPE_CONNECTED});
}

void CAvayaPipeClient::DecodeAndFire(const std::string& message) {
    FUNCLOG;
    const JsonDeSerializer json(message);
    if (json.isMember(kError)) {
        LOG_ERROR("Error message recevied from Avaya Equinox: " + message);
    } else if (json.isMember(kRegisterResponse)) {
        m_handler({.type = AVAYA_REGISTERED});
    } else if (json.isMember(kUpdatedEvent)) {
        UpdatedEvent event;
        json.getValue(kUpdatedEvent, event);
        if (event.call) callUpdated(*event.call);
    }
}

void CAvayaPipeClient::callUpdated(const CallUpdate& call) {
    const auto* const known = std::ranges::find(kCallStates, call.callState, &KnownCallState::state);
    if (known == std::end(kCallStates)) return;
    LOG_DEBUG(std::string(known->name) + " received from Avaya Equinox. Line: " + call.callId);

    const AvayaArgs event{.type = known->type,
                          .callId = call.callId,
                          .remotePartyName = call.remotePartyName,
                          .remotePartyNumber = call.remotePartyNumber};
    // What the user's other devices hold and end is not our call.
    const bool isOurs =
        !call.remote || event.type == AVAYA_INCOMING_CALL || event.type == AVAYA_OUTGOING_CALL;
    if (isOurs) callStates.insertCall(call.callId); // Any update may be the first that we get of a call.
    switch (event.type) {
    case AVAYA_CALL_ANSWERED:
        return callEstablished(call, event);
    case AVAYA_CALL_HELD:
        callStates.updateHoldState(call.callId, true);
        break;
    case AVAYA_CALL_ENDED:
        callStates.removeCall(call.callId);
        break;
    default:
        break;
    }
    if (isOurs) m_handler(event);
}

void CAvayaPipeClient::callEstablished(const CallUpdate& call, AvayaArgs event) {
    if (call.remote) {
        LOG_DEBUG("Established remotely. Ignoring. Line: " + call.callId);
        event.type = AVAYA_CALL_TAKEN_ELSEWHERE;
        if (callStates.removeCall(call.callId)) m_handler(event);
        return;
    }
    if (callStates.getCallState(call.callId).held) {
        LOG_DEBUG("Established is Resume call...");
        event.type = AVAYA_CALL_RESUMED;
        callStates.updateHoldState(call.callId, false);
    } else {
        LOG_DEBUG("Established is Answer call...");
    }
    callStates.updateMuteState(call.callId, call.muted);
    m_handler(event);
    event.type = call.muted ? AVAYA_MUTE_ON : AVAYA_MUTE_OFF;
    m_handler(event);
}
