#pragma once

#include "Plugins/Softphones/Larkspur/CClientPipe.h"
#include "Plugins/Softphones/Larkspur/JsonObjectStream.h"

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>

enum AvayaEventType : int32_t {
    AVAYA_MUTE_ON = 0,
    AVAYA_INCOMING_CALL = 1,
    AVAYA_MUTE_OFF = 2,
    AVAYA_CALL_HELD = 3,
    AVAYA_CALL_RESUMED = 4,
    AVAYA_CALL_ANSWERED = 5,
    AVAYA_CALL_ENDED = 6,
    AVAYA_OUTGOING_CALL = 7,
    AVAYA_REGISTERED = 9, ///< the client takes our requests
    AVAYA_PIPE_CONNECTED = 13,
    AVAYA_CALL_TAKEN_ELSEWHERE = 14, ///< answered on another device of the user
};

struct CallUpdate;

/// What the Avaya client tells; texts are UTF-8.
struct AvayaArgs {
    AvayaEventType type{};
    std::string callId; ///< empty when the event belongs to no call
    std::string remotePartyName;
    std::string remotePartyNumber;
};

/// The mute and hold states of the Avaya client's calls. May be used from any thread; unknown calls read as
/// neither muted nor held, and changing them has no effect.
class AvayaCallStateMap {
public:
    struct AvayaCallState {
        bool muted = false;
        bool held = false;
    };

    /// An existing call keeps its state.
    void insertCall(const std::string& callId);
    /// Returns whether there was such a call.
    bool removeCall(const std::string& callId);
    void updateHoldState(const std::string& callId, bool held);
    void updateMuteState(const std::string& callId, bool muted);
    AvayaCallState getCallState(const std::string& callId) const;
    void clear();

private:
    mutable std::mutex m_mutex;
    std::map<std::string, AvayaCallState> m_calls;
};

/// Speaks with the Avaya client: JSON objects with one member, which is named by the message's type.
class CAvayaPipeClient {
public:
    /// Events come on one thread, from `StartPipe` to `ClosePipe`.
    explicit CAvayaPipeClient(std::function<void(const AvayaArgs&)> handler);

    void StartPipe() { m_pipe.StartPipe(); }
    /// Never call it from the handler.
    void ClosePipe() { m_pipe.StopPipe(); }
    /// Sends a text of `create_requests`; without a connection it is lost.
    void SendRequest(const std::string& request);

    AvayaCallStateMap callStates;

private:
    void PipeConnected();
    void DecodeAndFire(const std::string& message);
    void callUpdated(const CallUpdate& call);
    void callEstablished(const CallUpdate& call, AvayaArgs event);

    const std::function<void(const AvayaArgs&)> m_handler;
    JsonObjectStream m_messages; ///< of the present connection
    CClientPipe m_pipe;          ///< last, so that its threads end first
};
