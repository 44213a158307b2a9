#include "Plugins/Softphones/Bramble/CVXJabberTesselProxy.h"

#include <string_view>

namespace Jabber {
namespace {

using enum JabberCallState;

} // namespace

std::shared_ptr<CVXJabberTesselProxy> CVXJabberTesselProxy::getInstance() {
    static const auto instance = std::make_shared<CVXJabberTesselProxy>();
    return instance;
}

void CVXJabberTesselProxy::connectToTessel(EventQueue& queue, std::function<bool()> deviceAdded) {
    m_queue = &queue;
    m_deviceAdded = std::move(deviceAdded);
    m_pipe.StartPipe();
    LOG_DEBUG("pipe started (Jabber side).");
}

void CVXJabberTesselProxy::disconnectFromTessel() {
    m_pipe.StopPipe();
    m_queue = nullptr;
    m_deviceAdded = nullptr;
    LOG_DEBUG("pipe stoped (Jabber side).");
}

// --- To the host -------------------------------------------------------------------------------------------

void CVXJabberTesselProxy::report(const char* what, JabberCallState state, ICall& call, const wchar_t* name,
                                  const wchar_t* phone) const {
    m_pipe.Send({.callState = state, .callId = call.getID(), .contactName = name, .phoneNumber = phone});
    LOG_DEBUG("%s call sent to Tessel... line:%d", what, call.getID());
}

void CVXJabberTesselProxy::performIncomingCall(CVXJabberCall& call) const {
    report("Incoming", IncomingCall, call, call.getContact().getName(), call.getContact().getPhone());
}

void CVXJabberTesselProxy::performOutgoingCall(CVXJabberCall& call) const {
    report("Outgoing", OutgoingCall, call, call.getContact().getName(), call.getContact().getPhone());
}

void CVXJabberTesselProxy::performInsertCall(CVXJabberCall& call) const {
    report("Insert", InsertCall, call, call.getContact().getName(), call.getContact().getPhone());
}

void CVXJabberTesselProxy::performTerminateCall(ICall& call) const {
    report("Terminate", TerminateCall, call);
}

void CVXJabberTesselProxy::performAnsweredCall(CVXJabberCall& call) const {
    report("Answered", AnsweredCall, call, call.getContact().getName(), call.getContact().getPhone());
}

void CVXJabberTesselProxy::performHoldCall(ICall& call) const {
    report("Hold", HoldCall, call);
}

void CVXJabberTesselProxy::performResumeCall(ICall& call) const {
    report("Resume", ResumeCall, call);
}

void CVXJabberTesselProxy::performMuteCall(bool muted) const {
    m_pipe.Send({.callState = muted ? MuteOn : MuteOff});
    LOG_DEBUG(muted ? "Mute ON call sent to Tessel..." : "Mute OFF sent to Tessel...");
}

void CVXJabberTesselProxy::setActiveDevice(const std::string& product) const {
    const uint32_t index = ConvertTo<uint32_t>::From(hidal_get_pid(product), base::hex);
    m_pipe.Send({.messageType = MessageType::DeviceMessage,
                 .deviceState = DeviceState::ActiveDeviceSet,
                 .deviceIndex = index});
    LOG_DEBUG("Set active device sent to Tessel... line:%u", index);
    m_pipe.Send({.messageType = MessageType::DeviceMessage, .deviceState = DeviceState::ActiveDeviceQuery});
    LOG_DEBUG("Get active device sent to Tessel...");
}

std::string hidal_get_pid(const std::string& text) {
    constexpr std::string_view kMark = "pid_";
    for (size_t start = text.find(kMark); start != std::string::npos; start = text.find(kMark, start)) {
        start += kMark.size();
        const std::string digits =
            text.substr(start, text.find_first_not_of("0123456789abcdef", start) - start);
        if (!digits.empty()) return digits;
    }
    return {};
}

// --- From the host -----------------------------------------------------------------------------------------

void CVXJabberTesselProxy::notifyPluginAboutEvent(const Message& message) {
    switch (message.messageType) {
    case MessageType::CallMessage:
        m_queue->Enqueue({.callId = message.callId,
                          .state = message.callState,
                          .devicePath = utf8(message.devicePath),
                          .optionValue = message.callState == DTMFKey ? message.optionValue : ""});
        break;
    case MessageType::DialMessage:
        m_queue->Enqueue({.type = CVX_JABBER_MAKE_CALL_EVENT, .optionValue = utf8(message.phoneNumber)});
        break;
    case MessageType::DeviceMessage:
        deviceChanged(message);
        break;
    default:
        break;
    }
}

void CVXJabberTesselProxy::deviceChanged(const Message& message) {
    const bool isAdded = message.deviceState == DeviceState::DeviceAdded;
    if (!isAdded && message.deviceState != DeviceState::DeviceRemoved) return;
    {
        const std::lock_guard lock(m_mutex);
        m_activeDevicePath = isAdded ? utf8(message.devicePath) : "";
    }
    if (!isAdded || !m_deviceAdded()) return;
    m_queue->Enqueue({.callId = kNoCall, .state = DeviceChanged, .devicePath = utf8(message.devicePath)});
}

std::string CVXJabberTesselProxy::getTesselActiveDevicePath() const {
    const std::lock_guard lock(m_mutex);
    return m_activeDevicePath;
}

} // namespace Jabber
