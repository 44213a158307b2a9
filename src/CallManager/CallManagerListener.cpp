// What the devices' listeners report, and whose buttons count.
//
// A device calls on its report thread, which must never wait for the call manager: the callbacks only copy
// and queue. Whether a button counts is decided on the device-event thread, just before it is handled.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDevice.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/Session.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kLatePress = 1s; ///< The user needs some time to notice that a call has ended.

struct HeadsetButtonEvent {
    HeadsetButton button;
    CMDeviceEventType type;
    const char* logText;
};

// clang-format off
constexpr HeadsetButtonEvent kHeadsetButtons[] = {
    {HEADSET_BUTTON_TALK,           CM_DEVICE_EVENT_TALK,         "TalkPressed"},
    {HEADSET_BUTTON_VOLUME_UP_HELD, CM_DEVICE_EVENT_BUTTON,       "VolumeUpHeld"},
    {HEADSET_BUTTON_PLAY,           CM_DEVICE_EVENT_PLAY,         "Play"},
    {HEADSET_BUTTON_PAUSE,          CM_DEVICE_EVENT_PAUSE,        "Pause"},
    {HEADSET_BUTTON_STOP,           CM_DEVICE_EVENT_STOP,         "Stop"},
    {HEADSET_BUTTON_REJECT,         CM_DEVICE_EVENT_REJECT,       "Reject"},
    {HEADSET_BUTTON_UNKNOWN,        CM_DEVICE_EVENT_OTHER_BUTTON, "other HeadsetButton"},
};
// clang-format on

/// Returns the row whose `member` equals `value`. The last row stands for all unknown values.
template <typename Value>
const HeadsetButtonEvent& find(Value HeadsetButtonEvent::*member, Value value) {
    const auto found = std::ranges::find(kHeadsetButtons, value, member);
    return found == std::end(kHeadsetButtons) ? std::end(kHeadsetButtons)[-1] : *found;
}

/// Softphones whose calls may be on several devices at once.
constexpr const wchar_t* kMultiDeviceSoftphones[] = {
    PluginName::CiscoJabber,    PluginName::CiscoVXME,    PluginName::MicrosoftSkypeForBusiness,
    PluginName::MicrosoftTeams, PluginName::CitrixVDIS4B,
};

CMDeviceEvent makeEvent(CMDeviceEventType type, const DeviceListenerEventArgs& args) {
    return {.type = type, .devicePath = args.devicePath, .args = args};
}

} // namespace

void CallManager::queueEvent(CMDeviceEvent event) {
    ++m_changes;
    m_deviceEventQueue.Enqueue(std::make_shared<CMDeviceEvent>(std::move(event)));
}

void CallManager::onHeadsetButtonPressed(const DeviceListenerEventArgs& args) {
    queueEvent(makeEvent(find(&HeadsetButtonEvent::button, args.headsetButton).type, args));
}

void CallManager::onBaseButtonPressed(const DeviceListenerEventArgs& args) {
    queueEvent(makeEvent(CM_DEVICE_EVENT_BASE_BUTTON, args));
}

void CallManager::onHeadsetStateChanged(const DeviceListenerEventArgs& args) {
    queueEvent(makeEvent(CM_DEVICE_EVENT_HEADSET_STATE, args));
}

void CallManager::onBaseStateChanged(const DeviceListenerEventArgs& args) {
    queueEvent(makeEvent(CM_DEVICE_EVENT_BASE_STATE, args));
}

void CallManager::onATDStateChanged(const DeviceListenerEventArgs& args) {
    queueEvent(makeEvent(CM_DEVICE_EVENT_ATD_STATE, args));
}

void CallManager::onAnswersAgain(const std::wstring& path) {
    queueEvent({.type = CM_DEVICE_EVENT_ANSWERS_AGAIN, .devicePath = path});
}

bool CallManager::acceptButton(const CMDeviceEvent& event) {
    const bool onBase = event.type == CM_DEVICE_EVENT_BASE_BUTTON;
    const wchar_t* const path = event.devicePath.c_str();
    const auto isOnDevice = [&](const ptCall& call) {
        return call && call->m_device && call->m_device->m_path == path;
    };
    const bool mayAnswer = onBase || event.type == CM_DEVICE_EVENT_TALK;
    const bool rings = isOnDevice(GetRingingCall()) ||
                       (mayAnswer && GetPhoneCallBehindAnother(GetDeviceFromPath(path))) ||
                       std::ranges::any_of(m_deviceSet, [&](const auto& device) {
                           return device->m_toldToRing && device->m_path == path;
                       });
    // A held call counts only while none is active: a talk press would resume it beside the other.
    const ptCall active = TestAndGetActiveCall();
    const bool hasCall = active ? isOnDevice(active) : std::ranges::any_of(m_heldCalls.all(), isOnDevice);
    if (!isActiveDevice(path) && !rings && !hasCall && !IsMultiDeviceAllowed(path)) {
        LOG_INFO("Corvex::CallManager::%s: event was ignored because was recieved from non-primary device",
                 onBase ? "onBaseButtonPressed" : "onHeadsetButtonPressed");
        return false;
    }
    if (isForEndedCall(event)) {
        LOG_INFO("The press was meant for the call that has just ended");
        return false;
    }
    if (!onBase) LOG_INFO(find(&HeadsetButtonEvent::type, event.type).logText);
    return true;
}

bool CallManager::isForEndedCall(const CMDeviceEvent& event) {
    const bool isKey = event.type == CM_DEVICE_EVENT_BASE_BUTTON && event.args &&
                       event.args->baseButton == BASE_BUTTON_VOIP_TALK && m_lastLine == LINE_TYPE_VOIP;
    if (event.type != CM_DEVICE_EVENT_TALK && !isKey) return false;
    const ptCall ringing = GetRingingCall();
    if (ringing && ringing->isNewerThan(event.time)) return LastActiveOrHeldCall();
    if (event.time >= m_lastCallEnd + kLatePress || !IsIdle()) return false;
    const DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    return device && !device->m_mayBeOpen && device->m_dialBuffer.empty();
}

// --- The multi-device rule ---------------------------------------------------------------------------------

bool CallManager::isActiveDevice(const wchar_t* path) {
    const std::lock_guard lock(m_mutex);
    return path && GetDevice() && m_activeDevice->m_path == path;
}

bool CallManager::IsMultiDeviceAllowed(const wchar_t* path) {
    FUNCLOG;
    if (IsMultiDeviceSupportingSoftphoneCall(m_activeCall.get())) return true;
    if (IsMultiDeviceSupportingSoftphoneCall(GetRingingCall())) return true;
    if (IsSingleCallLeft() && IsMultiDeviceSupportingSoftphoneCall(PeekHeldCall())) return true;

    const std::lock_guard lock(m_mutex);
    return path && std::ranges::any_of(m_calls, [&](const auto& entry) {
               return entry.second->m_devicePath == path &&
                      IsMultiDeviceSupportingSoftphoneCall(entry.second);
           });
}

bool CallManager::IsMultiDeviceSupportingSoftphoneCall(const ptCall& call) {
    return call && std::ranges::any_of(kMultiDeviceSoftphones, [&](const wchar_t* name) {
               return IsSessionPluginSame(call->m_session.get(), name);
           });
}

bool CallManager::IsSessionPluginSame(ISession* session, const std::wstring& name) {
    return pluginNameOf(session) == name;
}

bool CallManager::IsSingleCallLeft() {
    const std::lock_guard lock(m_mutex);
    return m_calls.size() == 1;
}

} // namespace Corvex
