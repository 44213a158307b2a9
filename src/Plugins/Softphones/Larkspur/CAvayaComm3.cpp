#include "Plugins/Softphones/Larkspur/CAvayaComm3.h"

#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Softphones/Larkspur/AvayaRequests.h"

#include <memory>
#include <string>

using namespace create_requests;

CAvayaComm3::CAvayaComm3(int32_t pluginId, const wchar_t* name, const wchar_t* executable,
                         ProcWatch_Callback processCallback)
    : TesselPlugin({.pluginId = pluginId, .name = name, .executables = {executable}}, processCallback),
      m_pipeClient([this](const AvayaArgs& args) { HandleAvayaCommand(args); }) {}

// --- Softphone ---------------------------------------------------------------------------------------------

/// The answer to the register request comes later, so only a later attempt returns true.
bool CAvayaComm3::OnSoftphoneAttach(int32_t& retryInterval) {
    FUNCLOG;
    m_pipeClient.StartPipe();
    retryInterval = 5000;
    m_pipeClient.SendRequest(CreateRegisterRequest());
    return m_registered;
}

void CAvayaComm3::OnSoftphoneDetach() {
    FUNCLOG;
    m_pipeClient.SendRequest(CreateUnregisterRequest());
    m_pipeClient.ClosePipe();
    m_registered = false;
    m_callIds.clear(); // the softphone may use its ids again
    m_heardCalls.clear();
    m_pipeClient.callStates.clear();
}

// --- From call control to the softphone --------------------------------------------------------------------

void CAvayaComm3::OnSessionCallStateChanged(const CallStateEventArgs& args) {
    FUNCLOG;
    if (!m_registered) return;
    const std::string callId = m_callIds.getAvayaCallID(args.callId);
    AvayaCallStateMap& states = m_pipeClient.callStates;
    const auto send = [&](const char* name, const std::string& request) {
        LOG_DEBUG(name + (" sent to Avaya Equinox. Line: " + callId));
        m_pipeClient.SendRequest(request);
    };
    switch (args.callState) {
    case ACCEPT_CALL:
        return send("Accept call", CreateAcceptRequest(callId));
    case TERMINATE_CALL:
        return send("Terminate call", CreateTerminateRequest(callId));
    case HOLD_CALL:
        states.updateHoldState(callId, true);
        return send("Hold call", CreateHoldRequest(true, callId));
    case RESUME_CALL:
        states.updateHoldState(callId, false);
        return send("Resume call", CreateHoldRequest(false, callId));
    case MUTEON:
        if (!states.getCallState(callId).held) send("Mute ON", CreateMuteRequest(true, callId));
        return;
    case MUTEOFF:
        if (!states.getCallState(callId).held) send("Mute OFF call", CreateMuteRequest(false, callId));
        return;
    case DTMF_KEY:
        return send("DTMF key", CreateDTMFRequest(args, callId));
    default:
        return;
    }
}

void CAvayaComm3::OnSessionCallRequested(const CallRequestEventArgs& args) {
    FUNCLOG;
    LOG_DEBUG("Make call sent to Avaya Equinox. Phone: " + utf8(args.phone));
    m_pipeClient.SendRequest(CreateMakeCallRequest(args));
}

// --- From the softphone to call control --------------------------------------------------------------------

void CAvayaComm3::HandleAvayaCommand(const AvayaArgs& args) {
    FUNCLOG;
    if (args.type == AVAYA_PIPE_CONNECTED) {
        // A new connection must register again. If we were not registered, the retries are still running.
        if (m_registered.exchange(false)) LinkAgain();
    } else if (args.type == AVAYA_REGISTERED) {
        m_registered = true;
        LOG_DEBUG("Avaya Equinox successfuly registered.");
    } else if (const std::shared_ptr<ICallCommand> commands = callCommand()) {
        reportCall(args, *commands);
    }
}

void CAvayaComm3::reportCall(const AvayaArgs& args, ICallCommand& commands) {
    const auto [id, isNew] = m_callIds.translateAndInsertAvayaCallID(args.callId);
    // A call that is first heard of when it is answered or held began before we were connected.
    const bool isFirstHeardOf = m_heardCalls.insert(id).second;
    Corvex::CallID call(id);
    Corvex::Contact contact;
    contact.setName(wide(args.remotePartyName).substr(0, 255).c_str());
    contact.setPhone(wide(args.remotePartyNumber).substr(0, 127).c_str());

    const auto log = [id = id](const char* what) {
        LOG_DEBUG(what + (" from Avaya Equinox. Line: " + std::to_string(id)));
    };

    switch (args.type) {
    case AVAYA_INCOMING_CALL:
        if (!isNew) return;
        log("Incoming call");
        commands.incomingCall(&call, &contact, RING_TONE_UNKNOWN, ToHeadset);
        return;
    case AVAYA_OUTGOING_CALL:
        log("Outgoing call");
        commands.outgoingCall(&call, &contact, ToHeadset);
        return;
    case AVAYA_CALL_ANSWERED:
        log("Answer call");
        isFirstHeardOf ? commands.insertCall(&call, &contact) : commands.answeredCall(&call);
        return;
    case AVAYA_CALL_HELD:
        log("Hold call");
        if (isFirstHeardOf) commands.insertCall(&call, &contact);
        commands.holdCall(&call);
        return;
    case AVAYA_CALL_RESUMED:
        log("Resume call");
        commands.resumeCall(&call);
        return;
    case AVAYA_MUTE_ON:
    case AVAYA_MUTE_OFF:
        LOG_DEBUG(args.type == AVAYA_MUTE_ON ? "Mute ON from Avaya Equinox" : "Mute OFF from Avaya Equinox");
        commands.muteCall(args.type == AVAYA_MUTE_ON);
        return;
    default: // ended, here or by another device that took it
        log("Terminate call");
        commands.terminateCall(&call);
        m_callIds.removeCallID(id);
        if (args.type == AVAYA_CALL_TAKEN_ELSEWHERE) m_heardCalls.erase(id); // The user may take it back.
    }
}
