#include "Plugins/Softphones/Rowan/CvxOneXPlugin.h"

#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Api/Calls/ICallManagerState.h"
#include "Api/Sessions/ISession.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <strings.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

namespace OneX {
namespace {

constexpr char kThreadFailed[] = "AvayaOneXPlugin: thread failed. Exception: ";
constexpr RingTone kRingTone{};
constexpr eAudioRoute kRoute{};

/// The commands of the framework, with their words in the log.
struct Command {
    eCallState state;
    const char *name, *handler;
    const char* purpose; ///< null for a command that names no call
};

// clang-format off
constexpr Command kCommands[] = {
    {ACCEPT_CALL,    "CALL_STATE_ACCEPT_CALL",    "InternalAnswer",    "to answer"},
    {TERMINATE_CALL, "CALL_STATE_TERMINATE_CALL", "InternalTerminate", "to terminate"},
    {HOLD_CALL,      "CALL_STATE_HOLD_CALL",      "InternalHold",      "to hold"},
    {RESUME_CALL,    "CALL_STATE_RESUME_CALL",    "InternalResume",    "to resume"},
    {MUTEON,         "CALL_STATE_MUTEON",         "InternalMuteOn",    nullptr},
    {MUTEOFF,        "CALL_STATE_MUTEOFF",        "InternalMuteOff",   nullptr},
    {DTMF_KEY,       "CALL_STATE_DTMF_KEY",       "InternalDTMFKey",   "for DTMF: callId"},
};
// clang-format on

/// The watch only lets the framework learn one-X's version; the connection tells when one-X runs.
void proc_watcher_callback(ProcWatch_Args) {}

Corvex::Contact contactOf(const CvxOneXCall& call) {
    const std::wstring callerId = wide(call.callerId);
    Corvex::Contact contact;
    contact.setFriendlyName(callerId.empty() ? L"Avaya Call" : callerId.c_str());
    if (call.callState == CvxOneXCall::NotConnected) contact.setName(callerId.c_str());
    return contact;
}

const char* GetOption(const CallStateEventArgs& args, const char* name) {
    for (int32_t i = 0; i < std::min<int32_t>(args.optionCount, CallStateEventArgs::kMaxOptions); ++i)
        if (strcasecmp(args.options[i].key, name) == 0) return args.options[i].value;
    return nullptr;
}

} // namespace

// --- Start and stop ----------------------------------------------------------------------------------------

CvxOneXPlugin::~CvxOneXPlugin() {
    stopEvents();
    m_thread.reset();
}

int32_t CvxOneXPlugin::init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) {
    LogWriterStub_Init(sessionManagerInt->GetLoggerProxy());
    FUNCLOG;
    if (m_thread) return 0;
    m_sessionManager = sessionManager;
    m_sessionManagerInt = sessionManagerInt;
    try {
        m_thread.emplace("AvayaOneX_Plugin_Thread");
        m_isRunning = true;
        // The connection's first event waits behind this task, so it finds `m_connection` set.
        CvxOneXNotificationListener& listener = *this;
        m_thread->runAndWait([&] { m_connection.emplace(listener); });
    } catch (const std::exception&) {
        LOG_ERROR("AvayaOneXPlugin: Initialization failed");
        exit();
        return -1;
    }
    LOG_INFO("AvayaOneXPlugin: Successfully initialized");
    m_sessionManagerInt->AddProcWatch(PluginExecutable::AvayaOneXCommunicator, &proc_watcher_callback);
    return 0;
}

int32_t CvxOneXPlugin::exit() {
    FUNCLOG;
    LOG_INFO("AvayaOneXPlugin: Exit...");
    if (!m_thread) return 0;
    stopEvents();
    m_sessionManagerInt->RemoveProcWatch(PluginExecutable::AvayaOneXCommunicator, &proc_watcher_callback);
    m_thread->post([this] { UnregisterFromTesselkitEngine(); });
    m_thread.reset();
    m_connection.reset();
    return 0;
}

void CvxOneXPlugin::stopEvents() {
    {
        const std::lock_guard lock(m_postMutex);
        m_isRunning = false;
    }
    if (m_connection) m_connection->stop();
}

int32_t CvxOneXPlugin::getPluginName(wchar_t* buffer, int32_t capacity) {
    if (buffer && capacity >= std::ssize(PluginName::AvayaOneXCommunicator))
        std::ranges::copy(PluginName::AvayaOneXCommunicator, buffer);
    return 0;
}

bool CvxOneXPlugin::post(const char* failure, std::function<void()> task) {
    const std::lock_guard lock(m_postMutex);
    return m_isRunning && m_thread->post([this, failure, task = std::move(task)] {
        if (m_isRunning) guarded(failure, task);
    });
}

void CvxOneXPlugin::RegisterInTesselkitEngine() {
    if (m_callCommand) return;
    if (m_sessionManagerInt->registerSession(PluginName::AvayaOneXCommunicator, kId, &m_session) !=
        SM_RESULT_SUCCESS)
        return UnregisterFromTesselkitEngine();
    m_session->registerCallback(this);
    if (m_session->getCallCommand(&m_callCommand) != SM_RESULT_SUCCESS)
        return UnregisterFromTesselkitEngine();
    m_sessionManager->setPluginStatus(kId, PLUGIN_STATE_ACTIVE);
}

void CvxOneXPlugin::UnregisterFromTesselkitEngine() {
    m_calls.clear();
    m_muted = false;
    if (m_callCommand) std::exchange(m_callCommand, nullptr)->Release();
    if (ISession* const session = std::exchange(m_session, nullptr)) {
        session->unregisterCallback(this);
        m_sessionManager->unregisterSession(session);
        session->Release();
    }
    m_sessionManager->setPluginStatus(kId, PLUGIN_STATE_INACTIVE);
}

// --- From one-X --------------------------------------------------------------------------------------------

void CvxOneXPlugin::CvxOneXEventHandler(CvxOneXEvent event, const EventObject& object) {
    post(kThreadFailed, [this, event, object] { onex_event_handler(event, object); });
}

void CvxOneXPlugin::onex_event_handler(CvxOneXEvent event, const EventObject& object) {
    switch (event) {
    case ONEX_EVENT_RUNNING:
        LOG_INFO("AvayaOneXPlugin: ONEX_EVENT_RUNNING");
        m_sessionManager->setPluginStatus(kId, PLUGIN_STATE_ATTACHED);
        return;
    case ONEX_EVENT_ACTIVE:
        LOG_INFO("AvayaOneXPlugin: ONEX_EVENT_ACTIVE");
        RegisterInTesselkitEngine();
        return m_connection->handleCurrentCalls();
    case ONEX_EVENT_NOT_ACTIVE:
        LOG_INFO("AvayaOneXPlugin: ONEX_EVENT_NOT_ACTIVE");
        return UnregisterFromTesselkitEngine();
    case ONEX_EVENT_MUTE_CHANGED:
        if (!m_callCommand) return;
        LOG_INFO("AvayaOneXPlugin: ONEX_EVENT_MUTE_CHANGED");
        return InternalMuteSatus(std::get<bool>(object));
    case ONEX_EVENT_CALL_STATUS_CHANGED:
        if (!m_callCommand) return;
        LOG_INFO("AvayaOneXPlugin: ONEX_EVENT_CALL_STATUS_CHANGED");
        guarded("AvayaOneXPlugin: CallStatus Exception: ",
                [&] { InternalCallSatus(std::get<CvxOneXCall>(object)); });
        return;
    }
}

void CvxOneXPlugin::InternalMuteSatus(bool muted) {
    if (std::exchange(m_muted, muted) == muted) return;
    LOG_DEBUG("AvayaOneXPlugin: in Mute handler. Staus: %s", muted ? "ON" : "OFF");
    m_callCommand->muteCall(muted);
}

void CvxOneXPlugin::InternalCallSatus(const CvxOneXCall& call) {
    switch (call.callState) {
    case CvxOneXCall::NotConnected:
        return call.isOutgoing ? ConnectCall(call) : RingCall(call);
    case CvxOneXCall::Active:
        return ResumeCall(call);
    case CvxOneXCall::OnHold:
        return HoldCall(call);
    case CvxOneXCall::Ended:
        return TerminateCall(call);
    case CvxOneXCall::Unknown:
        return;
    }
}

void CvxOneXPlugin::ConnectCall(const CvxOneXCall& call) {
    m_calls[call.callId] = call;
    Corvex::CallID id(call.callId);
    Corvex::Contact contact = contactOf(call);
    LOG_INFO("AvayaOneXPlugin: OutgoingCall to: " + call.callerId);
    m_callCommand->outgoingCall(&id, &contact, kRoute);
}

void CvxOneXPlugin::RingCall(const CvxOneXCall& call) {
    if (!m_calls.emplace(call.callId, call).second) return;
    Corvex::CallID id(call.callId);
    Corvex::Contact contact = contactOf(call);
    LOG_INFO("AvayaOneXPlugin: Incomming call from: " + call.callerId);
    m_callCommand->incomingCall(&id, &contact, kRingTone, kRoute);
}

void CvxOneXPlugin::ResumeCall(const CvxOneXCall& call) {
    LOG_DEBUG("AvayaOneXPlugin: ResumeCall: callId: %d", call.callId);
    SaveOrInsertCall(call);
    Corvex::CallID id(call.callId);
    m_callCommand->resumeCall(&id);
}

void CvxOneXPlugin::HoldCall(const CvxOneXCall& call) {
    SaveOrInsertCall(call);
    LOG_INFO("AvayaOneXPlugin: Hold Call Id: %d", call.callId);
    Corvex::CallID id(call.callId);
    m_callCommand->holdCall(&id);
}

void CvxOneXPlugin::TerminateCall(const CvxOneXCall& call) {
    LOG_INFO("AvayaOneXPlugin: Terminate the Call: %d", call.callId);
    Corvex::CallID id(call.callId);
    m_callCommand->terminateCall(&id);
    m_calls.erase(call.callId);
    if (!m_calls.empty()) return;
    // The headset stays as it is, and the framework tells the next call when that is muted.
    m_connection->mute(false, call);
    m_muted = false;
}

void CvxOneXPlugin::SaveOrInsertCall(const CvxOneXCall& call) {
    if (!m_calls.insert_or_assign(call.callId, call).second) return;
    Corvex::CallID id(call.callId);
    Corvex::Contact contact = contactOf(call);
    LOG_INFO("AvayaOneXPlugin: InsertCall::Partner Display Name: " + call.callerId);
    m_callCommand->insertCall(&id, &contact);
}

// --- From the framework ------------------------------------------------------------------------------------

bool CvxOneXPlugin::OnCallStateChanged(const CallStateEventArgs& args) {
    if (!m_isRunning) return false;
    LOG_INFO("AvayaOneXPlugin: OnCallStateChanged (Session): %d", args.callState);
    return post(kThreadFailed, [this, args] { session_call_state_changed_handler(args); });
}

bool CvxOneXPlugin::OnCallRequest(const CallRequestEventArgs& args) {
    if (!m_isRunning) return false;
    LOG_INFO("AvayaOneXPlugin: OnCallRequest");
    return post("AvayaOneXPlugin: InternalCallRequest: failed. Exception: ",
                [this, phone = std::wstring(args.phone)] { InternalCallRequest(phone); });
}

void CvxOneXPlugin::session_call_state_changed_handler(const CallStateEventArgs& args) {
    const Command* const command = std::ranges::find(kCommands, args.callState, &Command::state);
    if (!m_callCommand || command == std::end(kCommands)) return;
    LOG_DEBUG("AvayaOneXPlugin: session_call_state_changed_handler: %s", command->name);
    LOG_DEBUG("AvayaOneXPlugin: %s", command->handler);
    if (!command->purpose) return InternalMute(args.callState == MUTEON);

    const auto found = m_calls.find(args.callId);
    if (found == m_calls.end()) {
        LOG_ERROR("AvayaOneXPlugin: Unable to find call %s: %d", command->purpose, args.callId);
        return;
    }
    const CvxOneXCall& call = found->second;
    switch (args.callState) {
    case ACCEPT_CALL:
        return m_connection->acceptCall(call);
    case TERMINATE_CALL:
        return m_connection->terminateCall(call);
    case HOLD_CALL:
        return InternalHold(call);
    case RESUME_CALL:
        if (call.callState == CvxOneXCall::OnHold) m_connection->resumeCall(call);
        return;
    case DTMF_KEY:
        if (const char* const key = GetOption(args, Corvex::Options::DTMF_KEY))
            m_connection->sendDTMFToneWithKey(key, call);
        return;
    default:
        return;
    }
}

void CvxOneXPlugin::InternalHold(const CvxOneXCall& call) {
    const bool isDialled = call.callState == CvxOneXCall::NotConnected;
    guarded("AvayaOneXPlugin: Resume Exception: ", [&] {
        Corvex::CallID id(call.callId);
        if (isDialled && frameworkHasOneCall())
            m_callCommand->resumeCall(&id); // It is held only for another call.
        else if (isDialled || call.callState == CvxOneXCall::Active)
            m_connection->holdCall(call);
    });
}

bool CvxOneXPlugin::frameworkHasOneCall() const {
    ICallManagerState* state = nullptr;
    if (m_sessionManager->getCallManagerState(&state) != SM_RESULT_SUCCESS || !state) return false;
    const std::unique_ptr<ICallManagerState, IDisposableDeleter> owned(state);
    ICallInfoGroup* calls = nullptr;
    return state->getCalls(&calls) && calls->numCalls() == 1;
}

void CvxOneXPlugin::InternalMute(bool muted) {
    if (std::exchange(m_muted, muted) == muted)
        m_callCommand->muteCall(muted); // Otherwise the framework would take the next click for the answer.
    else if (!m_calls.empty())
        m_connection->mute(muted, m_calls.rbegin()->second);
}

void CvxOneXPlugin::InternalCallRequest(const std::wstring& phone) {
    LOG_DEBUG("AvayaOneXPlugin: InternalCallRequest");
    if (phone.empty()) return;
    const std::string number = Converter::ConvertToString(phone);
    LOG_DEBUG("AvayaOneXPlugin: InternalCallRequest. Making call to: " + number);
    m_connection->makeCallWithContactPhoneNumber(number);
}

} // namespace OneX
