#include "Plugins/Softphones/Thistle/CThistle.h"

#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Api/Devices/IDevice.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <memory>
#include <string>

namespace Jabber {
namespace {

using enum JabberCallState;

/// A call state that is sent to Jabber.
struct Notice {
    eCallState state;
    JabberCallState sent;
    const char* logText;
};

/// A call state that Jabber reports.
struct Report {
    JabberCallState state;
    const char* logText;
    CMResult (*run)(ICallCommand& to, ICall* call, IContact* contact);
};

// clang-format off
constexpr Notice kSessionNotices[] = {
    {ACCEPT_CALL,    AcceptCall,    "Accept call sent to Jabber... line:"},
    {TERMINATE_CALL, TerminateCall, "Terminate call sent to Jabber... line:"},
    {HOLD_CALL,      HoldCall,      "Hold call sent to Jabber... line:"},
    {RESUME_CALL,    ResumeCall,    "Resume call sent to Jabber... line:"},
    {CALL_ENDED,     CallEnded,     "Call ended sent to Jabber... line:"},
    {MUTEON,         MuteOn,        "Mute ON sent to Jabber... line:"},
    {MUTEOFF,        MuteOff,       "Mute OFF sent to Jabber... line:"},
    {CALL_IDLE,      CallIdle,      "Call idle sent to Jabber... line:"},
    {DTMF_KEY,       DTMFKey,       "DTMF sent to Jabber... line:"},
    {REJECT_CALL,    RejectCall,    "Reject call sent to Jabber... line:"},
};

/// These are sent only while Jabber is the default softphone.
constexpr Notice kHookNotices[] = {
    {TALK_PRESS,    Hook,         "Hook sent to Jabber... "},
    {IDLE_AUDIO_ON, HookIdle,     "Hook idle sent to Jabber... "},
    {DOCKED,        HookDocked,   "Hook docked sent to Jabber... "},
    {UNDOCKED,      HookUndocked, "Hook undocked sent to Jabber... "},
    {BASE_EVENT,    BaseEvent,    "Base event sent to Jabber... "},
};

constexpr Report kReports[] = {
    {TerminateCall, "Terminate call; signal from Jabber ",        [](auto& to, auto call, auto)         { return to.terminateCall(call); }},
    {HoldCall,      "Hold call; signal from Jabber ",             [](auto& to, auto call, auto)         { return to.holdCall(call); }},
    {ResumeCall,    "Resume call; signal from Jabber ",           [](auto& to, auto call, auto)         { return to.resumeCall(call); }},
    {MuteOn,        "Mute on; signal from Jabber ",               [](auto& to, auto, auto)              { return to.muteCall(true); }},
    {MuteOff,       "Mute off; signal from Jabber ",              [](auto& to, auto, auto)              { return to.muteCall(false); }},
    {IncomingCall,  "Incoming call from Jabber - Contact Name: ", [](auto& to, auto call, auto contact) { return to.incomingCall(call, contact, RING_TONE_UNKNOWN, ToHeadset); }},
    {OutgoingCall,  "Outgoing call; signal from Jabber ",         [](auto& to, auto call, auto contact) { return to.outgoingCall(call, contact, ToHeadset); }},
    {AnsweredCall,  "Answerd call; signal from Jabber ",          [](auto& to, auto call, auto)         { return to.answeredCall(call); }},
    {InsertCall,    "Insert call; signal from Jabber ",           [](auto& to, auto call, auto contact) { return to.insertCall(call, contact); }},
};
// clang-format on

template <typename Row, size_t N>
const Row* rowOf(const Row (&table)[N], decltype(Row::state) state) {
    const Row* const row = std::ranges::find(table, state, &Row::state);
    return row == table + N ? nullptr : row;
}

/// Returns an empty text when it cannot be read.
template <int Capacity>
std::wstring textOf(IDevice& device, DMResult (IDevice::*read)(wchar_t*, int)) {
    wchar_t text[Capacity] = {};
    return (device.*read)(text, Capacity) == DM_RESULT_SUCCESS ? boundedText(text) : L"";
}

} // namespace

CThistlePlugin::CThistlePlugin()
    : CThistle({kId, PluginName::CiscoJabber, {PluginExecutable::CiscoJabber, PluginExecutable::CUCILync}},
               &ProcWatcher_Callback<CThistlePlugin>) {}

CCorvexVXMEPlugin::CCorvexVXMEPlugin()
    : CThistle({kId, PluginName::CiscoVXME, {PluginExecutable::CiscoVXME}},
               &ProcWatcher_Callback<CCorvexVXMEPlugin>) {}

bool CThistle::OnSoftphoneAttach(int32_t&) {
    FUNCLOG;
    m_pipe.StartPipe();
    sendActiveDevice(); // Jabber then tells the calls that it already has
    return true;
}

void CThistle::OnSoftphoneDetach() {
    FUNCLOG;
    m_pipe.StopPipe();
    m_heardCalls.clear(); // Jabber may use its ids again.
}

// --- To Jabber ---------------------------------------------------------------------------------------------

void CThistle::OnSessionCallStateChanged(const CallStateEventArgs& args) {
    const Notice* const notice = rowOf(kSessionNotices, args.callState);
    if (!notice) return;
    Message message{.callState = notice->sent, .callId = args.callId, .devicePath = args.devicePath};
    if (args.callState == DTMF_KEY) {
        message.optionName = args.options[0].key;
        message.optionValue = args.options[0].value;
    }
    m_pipe.Send(message);
    LOG_DEBUG("%s%d", notice->logText, args.callId);
}

/// Jabber takes no request while no headset is there. Its call would go on, though the host had it on hold.
bool CThistle::mustRefuse(const CallStateEventArgs& args) const {
    return args.callState == HOLD_CALL && !*args.devicePath;
}

void CThistle::OnTesselCallStateChanged(const CallStateEventArgs& args) {
    if (args.callState == DEVICE_CHANGED) {
        m_pipe.Send({.callState = DeviceChanged,
                     .callId = kNoCall,
                     .devicePath = args.devicePath,
                     .optionName = "deviceName",
                     .optionValue = GetDeviceNameFromTesselPath(args.devicePath)});
        LOG_DEBUG("Device changed event sent to Jabber... ");
        return;
    }
    const Notice* const notice = rowOf(kHookNotices, args.callState);
    if (!notice || !isDefaultSP()) return;
    m_pipe.Send({.callState = notice->sent, .callId = kNoCall, .devicePath = args.devicePath});
    LOG_DEBUG(notice->logText);
}

void CThistle::OnSessionCallRequested(const CallRequestEventArgs& args) {
    m_pipe.Send({.messageType = MessageType::DialMessage, .callId = args.id, .phoneNumber = args.phone});
    LOG_DEBUG("Dial out sent to Jabber...");
}

void CThistle::OnActiveDeviceChanged(const DeviceStateEventArgs& args) {
    if (args.state == DEVICE_STATE_ACTIVE) {
        sendDeviceMessage(DeviceState::DeviceAdded, args.devicePath);
        LOG_DEBUG("Device added sent to Jabber... ");
    } else if (args.state == DEVICE_STATE_INACTIVE) {
        sendDeviceMessage(DeviceState::DeviceRemoved, args.devicePath);
        LOG_DEBUG("Device removed sent to Jabber... ");
    }
}

void CThistle::sendDeviceMessage(DeviceState state, const std::wstring& path) const {
    m_pipe.Send({.messageType = MessageType::DeviceMessage, .deviceState = state, .devicePath = path});
}

std::string CThistle::GetDeviceNameFromTesselPath(const std::wstring& path) const {
    for (const std::shared_ptr<IDevice>& device : getDevices())
        if (textOf<256>(*device, &IDevice::getDevicePath) == path)
            return utf8(textOf<256>(*device, &IDevice::getProductName));
    return {};
}

// --- From Jabber -------------------------------------------------------------------------------------------

void CThistle::HandleJabberCommand(const Message& message) {
    FUNCLOG;
    if (message.messageType == MessageType::RestartMessage) return;
    if (message.messageType != MessageType::DeviceMessage)
        reportCall(message);
    else if (message.deviceState == DeviceState::ActiveDeviceQuery)
        sendActiveDevice();
    else if (message.deviceState == DeviceState::ActiveDeviceSet)
        SetActiveDevice(static_cast<int32_t>(message.deviceIndex));
}

void CThistle::sendActiveDevice() const {
    const std::shared_ptr<IDevice> device = activeDevice();
    const std::wstring path = device ? textOf<128>(*device, &IDevice::getDevicePath) : L"";
    if (path.empty()) return;
    sendDeviceMessage(DeviceState::DeviceAdded, path);
    LOG_DEBUG("Active device sent to Jabber...");
}

void CThistle::reportCall(const Message& message) {
    const std::shared_ptr<ICallCommand> command = callCommand();
    if (!command) return;
    // A call that is first heard of when it is answered began to ring before we listened.
    const bool isNew = m_heardCalls.insert(message.callId).second;
    const bool isUnderway = isNew && message.callState == AnsweredCall;
    const Report* const report = rowOf(kReports, isUnderway ? InsertCall : message.callState);
    if (!report) return;
    Corvex::CallID call(message.callId);
    Corvex::Contact contact;
    contact.setName(message.contactName.c_str());
    contact.setFriendlyName(message.contactName.c_str());
    contact.setPhone(message.phoneNumber.c_str());
    LOG_DEBUG(report->logText + (message.callState == IncomingCall
                                     ? utf8(message.contactName)
                                     : std::to_string(static_cast<int32_t>(message.callState))));
    report->run(*command, &call, &contact);
}

} // namespace Jabber
