#include "Plugins/Softphones/Bramble/CallBridge.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

namespace Jabber {
namespace {

using enum JabberCallState;
using CallControl = Accessory_CallControlAPI_v1_0_t;

constexpr size_t kProductLength = 8; ///< of "pid_c01e"
constexpr int kLongestEnd = 2000;    ///< milliseconds; a call that Jabber still has then goes on
constexpr char kRequest[] = "processTesselEvent(EventPtr comeEvent)";

/// A request of the host that is one operation of Jabber.
struct Request {
    JabberCallState state;
    const char* name;
    Accessory_DeviceOperation CallControl::*operation;
};

// clang-format off
constexpr Request kRequests[] = {
    {AcceptCall, "ACCEPT_CALL", &CallControl::answerCall},
    {HoldCall,   "HOLD_CALL",   &CallControl::holdCall},
    {ResumeCall, "RESUME_CALL", &CallControl::resumeCall},
    {MuteOn,     "MUTEON",      &CallControl::mute},
    {MuteOff,    "MUTEOFF",     &CallControl::unmute},
    {RejectCall, "REJECT_CALL", &CallControl::rejectCall},
};

constexpr std::pair<CVXJabberEventType, const char*> kTracedEvents[] = {
    {OUTGOING_CALL_EVENT,   "OUTGOING_CALL_EVENT"},
    {INCOMING_CALL_EVENT,   "INCOMING_CALL_EVENT"},
    {CONNECTED_CALL_EVENT,  "CONNECTED_CALL_EVENT"},
    {TERMINATED_CALL_EVENT, "TERMINATED_CALL_EVENT"},
    {MUTEON_CALL_EVENT,     "MUTEON_CALL_EVENT"},
    {MUTEOFF_CALL_EVENT,    "MUTEOFF_CALL_EVENT"},
    {TESSEL_CALL_EVENT,     "TESSEL_CALL_EVENT"},
    {ON_HOLD_CALL_EVENT,    "ON_HOLD_CALL_EVENT"},
};
// clang-format on

/// Returns the product part of a path: the eight characters after the first "&", or the first eight when it
/// has none.
std::string productSlice(const std::string& path) {
    const size_t mark = path.find('&');
    return path.substr(mark == std::string::npos ? 0 : mark + 1, kProductLength);
}

/// Reads a text such as "USB\VID_047F&PID_C01E&MI_03\7". One without a backslash changes nothing.
void getDevicePID(const std::string& device, bool& isMakerDevice, std::string& pid) {
    constexpr std::string_view kMaker = "VID_047F&";
    const size_t backslash = device.find('\\');
    if (backslash == std::string::npos) return;
    const std::string rest = device.substr(backslash + 1);
    isMakerDevice = rest.starts_with(kMaker);
    pid = isMakerDevice ? rest.substr(kMaker.size(), kProductLength) : "";
    for (char& letter : pid)
        letter = static_cast<char>(std::tolower(static_cast<unsigned char>(letter)));
}

auto hasId(int32_t callId) {
    return [callId](CVXJabberCall& call) { return call.getID() == callId; };
}

void traceStep(const JabberClient& jabber, const char* step) {
    jabber.WriteLog(ACCESSORY_LOG_TRACE, "into pluginThread() %s", step);
}

void traceCall(const JabberClient& jabber, const char* kind, CVXJabberCall& call, const char* more = "") {
    jabber.WriteLog(ACCESSORY_LOG_TRACE, "%s Call Info: CallID = %d, CallState = %d%s", kind, call.getID(),
                    call.getState(), more);
}

void traceRequest(const JabberClient& jabber, const std::string& name) {
    jabber.WriteLog(ACCESSORY_LOG_TRACE, "%s: case: CALL_STATE_%s", kRequest, name.c_str());
}

} // namespace

void CallBridge::handle(const CVXJabberEvent& event) {
    for (const auto& [type, name] : kTracedEvents)
        if (type == event.type) m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "into pluginThread() case: %s", name);

    switch (event.type) {
    case STOP_THREAD_EVENT:
        return TerminateAllCalls();
    case OUTGOING_CALL_EVENT:
    case INCOMING_CALL_EVENT:
        return callBegan(event);
    case CONNECTED_CALL_EVENT:
        return callConnected(event.callId);
    case ON_HOLD_CALL_EVENT:
        return callHeld(event.callId);
    case TERMINATED_CALL_EVENT:
        return callEnded(event.callId);
    case MUTEON_CALL_EVENT:
        return muteChanged(true);
    case MUTEOFF_CALL_EVENT:
        return muteChanged(false);
    case TESSEL_CALL_EVENT:
        return hostAsked(event);
    case CVX_JABBER_MAKE_CALL_EVENT:
        if (event.optionValue.empty()) return;
        m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "CVX_JABBER_MAKE_CALL_EVENT put outbound call");
        m_jabber.callControl().makeCall(device().path.c_str(), event.optionValue.c_str());
        return;
    case CALL_ENDS_DUE_EVENT:
        return showSurvivingCalls();
    }
}

// --- What Jabber tells -------------------------------------------------------------------------------------

void CallBridge::callBegan(const CVXJabberEvent& event) {
    std::optional<CVXJabberCall> call = GetCallById(event.callId);
    if (!call) return;
    const bool isOutgoing = event.type == OUTGOING_CALL_EVENT;
    traceCall(m_jabber, isOutgoing ? "Outgoing" : "Incoming", *call);
    if (call->isEnding() || call->getState() != (isOutgoing ? JabberCallOutgoing : JabberCallIncoming))
        return;
    traceStep(m_jabber, isOutgoing ? "Render outgoing call" : "render incoming call");
    isOutgoing ? m_host.performOutgoingCall(*call) : m_host.performIncomingCall(*call);
}

void CallBridge::callConnected(int32_t callId) {
    std::optional<CVXJabberCall> call = GetCallById(callId);
    if (!call) return;
    traceCall(m_jabber, "Connected", *call);
    if (call->isEnding()) return setState(callId, JabberCallConnected);
    const bool isOnOurDevice = device().isMakerDevice;
    if (!isOnOurDevice) m_host.performTerminateCall(*call);
    switch (call->getState()) {
    case JabberCallIncoming:
        traceStep(m_jabber, "render answered call");
        m_host.performAnsweredCall(*call);
        break;
    case JabberCallConnected:
        if (!isOnOurDevice) return;
        traceStep(m_jabber, "render connected call");
        m_host.performInsertCall(*call);
        break;
    case JabberCallHeld:
        traceStep(m_jabber, "render resume call");
        m_host.performResumeCall(*call);
        break;
    default:
        break;
    }
    setState(callId, JabberCallConnected);
}

void CallBridge::callHeld(int32_t callId) {
    std::optional<CVXJabberCall> call = GetCallById(callId);
    if (!call || call->getState() == JabberCallHeld) return;
    traceCall(m_jabber, "Held", *call);
    if (!call->isEnding()) m_host.performHoldCall(*call);
    setState(callId, JabberCallHeld);
}

void CallBridge::callEnded(int32_t callId) {
    std::optional<CVXJabberCall> call = GetCallById(callId);
    if (!call) return;
    traceCall(m_jabber, "Terminated", *call, ". Render terminate call.");
    {
        // It leaves the list first, or the pipe's thread could report it anew after its end.
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_calls, hasId(callId));
        if (m_calls.empty()) m_isMuteCurrent = false;
    }
    m_host.performTerminateCall(*call);
}

void CallBridge::muteChanged(bool muted) {
    const bool hasChanged = m_muted.exchange(muted) != muted;
    const bool isFirst = !m_isMuteCurrent.exchange(true);
    // The user may have opened the headset since the last call, so a mute is reported anew.
    if (hasChanged || (isFirst && muted)) m_host.performMuteCall(muted);
}

void CallBridge::TerminateAllCalls() {
    for (CVXJabberCall& call : calls())
        m_host.performTerminateCall(call);
}

bool CallBridge::hostDeviceAdded() {
    if (!device().isMakerDevice) return false;
    insertCallIntoCM();
    return true;
}

void CallBridge::insertCallIntoCM() {
    std::vector<CVXJabberCall> all = calls();
    for (CVXJabberCall& call : all) {
        // The host takes an inserted call for connected.
        if (call.getState() != JabberCallIncoming && !call.isEnding()) insert(call);
    }
    if (!all.empty() && m_isMuteCurrent) m_host.performMuteCall(m_muted);
}

void CallBridge::insert(CVXJabberCall& call) const {
    m_host.performInsertCall(call);
    if (call.getState() == JabberCallHeld) m_host.performHoldCall(call);
}

void CallBridge::changeTesselActiveDevice(const std::string& text) {
    std::unique_lock lock(m_mutex);
    if (text == m_device.path) return;
    getDevicePID(text, m_device.isMakerDevice, m_device.pid);
    m_device.path = text;
    const activeDevice chosen = m_device;
    lock.unlock();
    if (chosen.isMakerDevice)
        m_host.setActiveDevice(chosen.pid);
    else if (std::optional<CVXJabberCall> call = FindFirstActiveOrHeldCall())
        m_host.performTerminateCall(*call);
}

// --- What the host asks ------------------------------------------------------------------------------------

void CallBridge::hostAsked(const CVXJabberEvent& event) {
    if (GetCallById(event.callId))
        traceStep(m_jabber, "case: TESSEL_CALL_EVENT call is found, Start processing");
    else if (event.callId == kNoCall)
        traceStep(m_jabber, "case: TESSEL_CALL_EVENT, Start processing which is not related to a call");
    else
        return;
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "%s: CallID = %d", kRequest, event.callId);
    if (event.devicePath.empty())
        m_jabber.WriteLog(ACCESSORY_LOG_INFO, "%s: Fake device, ignore events!", kRequest);
    else
        ProcessTesselEvent(event);
}

void CallBridge::ProcessTesselEvent(const CVXJabberEvent& event) {
    if (const Request* request = std::ranges::find(kRequests, event.state, &Request::state);
        request != std::end(kRequests)) {
        traceRequest(m_jabber, request->name);
        if (event.state == HoldCall && calls().size() != 1) return;
        if (event.state == MuteOn) m_isMuteCurrent = false; // The host waits for Jabber's answer.
        (m_jabber.callControl().*request->operation)(event.devicePath.c_str());
        return;
    }
    switch (event.state) {
    case HookUndocked:
        changeActiveJabberDevice(event.devicePath);
        [[fallthrough]];
    case HookDocked:
    case BaseEvent:
        return setJabberForeground();
    case HookIdle:
    case Hook:
        if (calls().empty()) setJabberForeground();
        return;
    case TerminateCall:
        return endCall(event);
    case DTMFKey:
        return sendKeys(event);
    case DeviceChanged:
        takeHostDevice(event.devicePath);
        m_jabber.WriteLog(ACCESSORY_LOG_TRACE,
                          "CALL_STATE_DEVICE_CHANGE is gotten but jabber client does not "
                          "support changing of the active device.");
        return insertCallIntoCM();
    default:
        return;
    }
}

void CallBridge::endCall(const CVXJabberEvent& event) {
    traceRequest(m_jabber, "TERMINATE_CALL");
    if (event.callId == kNoCall) return;
    if (!device().isMakerDevice) {
        m_jabber.WriteLog(ACCESSORY_LOG_TRACE,
                          "CALL_STATE_TERMINATE_CALL is ignored as the call is hadled by other vendor");
        return;
    }
    // Jabber begins its next call open. The headset stays muted, and the host tells that call.
    if (calls().size() == 1 && m_muted.exchange(false))
        m_jabber.callControl().unmute(event.devicePath.c_str());
    // It names no call. A second one for the same call would end another call.
    const short result = m_jabber.callControl().endCall(event.devicePath.c_str());
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE,
                      "CALL_STATE_TERMINATE_CALL: m_gAccessoryProviderAPIs->endCall returns %d", result);
    setEnding(event.callId, true);
    m_callEnds.Stop();
    m_callEnds.StartOnce([this] { m_events.Enqueue({.type = CALL_ENDS_DUE_EVENT}); }, kLongestEnd);
}

void CallBridge::showSurvivingCalls() {
    for (CVXJabberCall& call : calls()) {
        if (!call.isEnding()) continue;
        traceCall(m_jabber, "Surviving", call);
        setEnding(call.getID(), false);
        if (!device().isMakerDevice) continue;
        call.getState() == JabberCallIncoming ? m_host.performIncomingCall(call) : insert(call);
    }
}

void CallBridge::sendKeys(const CVXJabberEvent& event) {
    constexpr std::string_view kNoKey = "255";
    // The keys may be a PIN, so the log gets only their number.
    traceRequest(m_jabber, "DTMF_KEY: " + std::to_string(event.optionValue.size()) + " keys");
    if (event.optionValue == kNoKey) return;
    for (const char key : event.optionValue)
        m_jabber.callControl().sendDtmf(event.devicePath.c_str(), key);
}

void CallBridge::setJabberForeground() {
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "setJabberForeground() is started");
    m_jabber.callControl().makeCall(device().path.c_str(), "");
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "setJabberForeground() is finished");
}

void CallBridge::changeActiveJabberDevice(const std::string& path) {
    const activeDevice before = device();
    if (before.isMakerDevice && path.find(before.pid) != std::string::npos) return;
    m_jabber.callControl().leaveDevice(before.path.c_str());
    takeHostDevice({});
    const short result = m_jabber.callControl().activeDeviceChanged(path.c_str());
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "activeDeviceChanged returns '%d' for device '%s' ", result,
                      path.c_str());
}

// --- State -------------------------------------------------------------------------------------------------

void CallBridge::takeHostDevice(const std::string& path) {
    const std::lock_guard lock(m_mutex);
    if (!path.empty()) m_device.path = path;
    m_device.isMakerDevice = true;
    m_device.pid = productSlice(m_device.path);
}

CallBridge::activeDevice CallBridge::device() const {
    const std::lock_guard lock(m_mutex);
    return m_device;
}

bool CallBridge::addCall(CVXJabberCall call) {
    const std::lock_guard lock(m_mutex);
    if (std::ranges::any_of(m_calls, hasId(call.getID()))) return false;
    m_calls.push_back(std::move(call));
    return true;
}

void CallBridge::setState(int32_t callId, CVXJabberCallState state) {
    const std::lock_guard lock(m_mutex);
    if (const auto call = std::ranges::find_if(m_calls, hasId(callId)); call != m_calls.end())
        call->setState(state);
}

void CallBridge::setEnding(int32_t callId, bool isEnding) {
    const std::lock_guard lock(m_mutex);
    if (const auto call = std::ranges::find_if(m_calls, hasId(callId)); call != m_calls.end())
        call->setEnding(isEnding);
}

std::vector<CVXJabberCall> CallBridge::calls() const {
    const std::lock_guard lock(m_mutex);
    return m_calls;
}

std::optional<CVXJabberCall> CallBridge::GetCallById(int32_t callId) const {
    for (CVXJabberCall& call : calls())
        if (call.getID() == callId) return call;
    return {};
}

std::optional<CVXJabberCall> CallBridge::FindFirstActiveOrHeldCall() const {
    const std::vector<CVXJabberCall> all = calls();
    for (const CVXJabberCallState state : {JabberCallConnected, JabberCallHeld})
        for (const CVXJabberCall& call : all)
            if (call.getState() == state) return call;
    return {};
}

} // namespace Jabber
