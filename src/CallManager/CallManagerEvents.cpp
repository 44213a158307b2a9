// Telling the world about a change. Delivery is synchronous, on the thread that made the change.
#include "CallManager/CallManager.h"

#include "Api/Calls/ICallManagerCallback.h"
#include "Api/Devices/IDevice.h"
#include "Base/Guarded.h"
#include "Base/TypeConverter.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/Session.h"

#include <boost/algorithm/string/trim.hpp>

#include <sstream>

namespace Corvex {

namespace {

/// A base reports its desk-phone line under this name, which belongs to no softphone.
constexpr wchar_t kDeskPhonePlugin[] = L"Marivo";

template <size_t N>
void copyText(wchar_t (&target)[N], const std::wstring& text) {
    target[text.copy(target, N - 1)] = L'\0';
}

/// Appends options in the next free slots.
class OptionList {
public:
    explicit OptionList(CallStateEventArgs& args) : m_args(args) {}
    void add(const char* key, const std::string& value) {
        setEventArgsOption(m_args, static_cast<size_t>(m_args.optionCount), key, value);
        ++m_args.optionCount;
    }

private:
    CallStateEventArgs& m_args;
};

/// Builds an event that belongs to no call.
CallStateEventArgs makeEvent(eCallState state, const std::wstring& devicePath) {
    CallStateEventArgs args;
    args.callId = -1;
    args.callState = state;
    args.actionSource = ACTION_SOURCE_SOFTPHONE;
    copyText(args.devicePath, devicePath);
    return args;
}

std::wstring contactNameOf(const Call& call) {
    return call.m_contact ? call.m_contact->getName() : L"";
}

const char* lineTypeText(::LineType line) {
    switch (line) {
    case LINE_TYPE_PSTN:
        return LineTypeText::PSTN;
    case LINE_TYPE_VOIP:
        return LineTypeText::VOIP;
    case LINE_TYPE_MOBILE:
        return LineTypeText::MOBILE;
    }
    return "";
}

/// Sets the duration of an ended call to the time since it was answered, or to 0 if it never was.
void computeDuration(Call& call) {
    if (isUnanswered(call.m_prevState))
        call.m_duration = 0;
    else if (call.m_prevState != INTERNAL_CALL_STATE_IDLE)
        call.m_duration = wholeSeconds(Platform::now() - call.m_startTime);
}

std::string secondsText(double seconds) {
    std::ostringstream text;
    text << seconds;
    return text.str();
}

std::string keyText(int32_t key) {
    if (key == 10) return "#";
    if (key == 11) return "*";
    return std::to_string(key);
}

/// Adds the call's details. Only the listeners get them, because a session knows its own calls.
void addCallOptions(CallStateEventArgs& args, const Call& call) {
    OptionList options(args);
    options.add(Options::LINETYPE, lineTypeText(call.m_lineType));
    options.add(Options::DIRECTION, call.m_incoming ? Direction::INBOUND : Direction::OUTBOUND);
    options.add(Options::ANSWERED_IN_SOFTPHONE, call.m_answeredInSoftphone ? "YES" : "NO");
    if (int32_t pluginId = 0; call.m_session->getPluginId(&pluginId) == SM_RESULT_SUCCESS)
        options.add(Options::PLUGIN_ID, std::to_string(pluginId));
    options.add(Options::SESSION_GUID, call.m_session->getGuidString());
    if (Contact* const contact = call.m_contact.get()) {
        options.add(Options::CONTACT_FRIENDLY_NAME, utf8(contact->getFriendlyName()));
        options.add(Options::CONTACT_NAME, utf8(contact->getName()));
        options.add(Options::CONTACT_PHONE, boost::trim_copy(utf8(contact->getPhone())));
    }
    options.add(Options::DURATION, secondsText(call.m_duration));
}

CallStateEventArgs makeDeskPhoneEvent(eCallState state, const std::wstring& devicePath) {
    CallStateEventArgs args = makeEvent(state, devicePath);
    OptionList options(args);
    options.add(Options::LINETYPE, LineTypeText::PSTN);
    options.add(Options::DIRECTION, Direction::UNKNOWN);
    return args;
}

bool consumedByHandler(const ptCall& call, eCallState state) {
    return call->m_device && call->m_device->m_callHandler &&
           call->m_device->m_callHandler->FireCallStateChanged(call, state);
}

int32_t actionSourceOf(eCallState state) {
    switch (state) {
    case TALK_PRESS:
        return ACTION_SOURCE_TALK_BUTTON;
    case IDLE_AUDIO_ON:
        return ACTION_SOURCE_IDLE_TALK_BUTTON;
    case DOCKED:
        return ACTION_SOURCE_DOCKED;
    case UNDOCKED:
        return ACTION_SOURCE_UNDOCKED;
    case BASE_EVENT:
        return ACTION_SOURCE_BASE_BUTTON;
    default:
        return ACTION_SOURCE_SOFTPHONE;
    }
}

} // namespace

bool CallManager::devicePresent() {
    const std::lock_guard lock(m_mutex);
    return !m_deviceSet.empty();
}

void CallManager::tellListeners(const char* event, const std::function<void(ICallManagerCallback&)>& tell) {
    std::vector<ICallManagerCallback*> callbacks;
    {
        const std::lock_guard lock(m_callbacksMutex);
        callbacks = m_callbacks;
    }
    const std::string failure = "A listener failed on a " + std::string(event) + " event: ";
    for (ICallManagerCallback* const callback : callbacks)
        guarded(failure.c_str(), [&] { tell(*callback); });
}

void CallManager::OnCallStateChanged(const CallStateEventArgs& args) {
    LOG_INFO("Fire session manager event OnCallStateChanged");
    tellListeners("call-state", [&](ICallManagerCallback& callback) { callback.OnCallStateChanged(args); });
}

bool CallManager::OnCallStateChanged(ptCall call, const CallStateEventArgs& args) {
    LOG_INFO("Fire session event OnCallStateChanged");
    return call->m_session->fireCallStateChanged(args);
}

// --- Events of calls ---------------------------------------------------------------------------------------

std::optional<CallStateEventArgs> CallManager::makeCallEvent(const ptCall& call, eCallState state,
                                                             const char* operation) {
    Session* const session = call->m_session.get();
    const std::optional<std::wstring> pluginName = pluginNameOf(session);
    if (!pluginName) {
        LOG_INFO("%s: Plugin Name not set", operation);
        return std::nullopt;
    }
    ICall& id = *call->m_callId;
    CallStateEventArgs args = makeEvent(state, call->m_devicePath);
    args.callId = GetSoftphoneCallId(session, id.getID());
    args.conferenceId = id.getConferenceID();
    args.inConference = id.getInConference();
    args.actionSource = call->m_actionSource;
    if (*pluginName != kDeskPhonePlugin) copyText(args.pluginName, *pluginName);
    return args;
}

bool CallManager::FireCallStateChangedEvent(ptCall call, eCallState state, bool withoutSession) {
    FUNCLOG;
    LOG_DEBUG("FireCallStateChangedEvent: state=" + CallState2String(state));
    if (consumedByHandler(call, state)) return true;
    std::optional<CallStateEventArgs> args = makeCallEvent(call, state, "FireCallStateChangedEvent");
    if (!args) return false;

    copyText(args->contactName, contactNameOf(*call));
    if (state == CALL_ENDED) computeDuration(*call);
    args->duration = call->m_duration;
    if (!devicePresent()) args->actionSource = ACTION_SOURCE_NO_DEVICE;
    if (!withoutSession && !OnCallStateChanged(call, *args)) return false;

    addCallOptions(*args, *call);
    args->callId = call->m_callId->getID();
    OnCallStateChanged(*args);
    return true;
}

void CallManager::FireCallStateChangedEventDTMF(ptCall call, eCallState state, int32_t key) {
    FUNCLOG;
    if (consumedByHandler(call, state)) return;
    std::optional<CallStateEventArgs> args = makeCallEvent(call, state, "FireCallStateChangedEventDTMF");
    if (!args) return;
    copyText(args->contactName, contactNameOf(*call));
    OptionList(*args).add(Options::DTMF_KEY, keyText(key));
    OnCallStateChanged(call, *args);
    args->callId = call->m_callId->getID();
    OnCallStateChanged(*args);
}

bool CallManager::FireDeviceChangedEvent(ptCall call, DeviceInfo* device) {
    FUNCLOG;
    std::optional<CallStateEventArgs> args = makeCallEvent(call, DEVICE_CHANGED, "FireDeviceChangedEvent");
    if (!args) return false;
    copyText(args->contactName, contactNameOf(*call));
    if (!device || !device->m_iDevice ||
        device->m_iDevice->getDevicePath(args->devicePath, std::size(args->devicePath)) !=
            DM_RESULT_SUCCESS) {
        LOG_ERROR("FireDeviceChangedEvent: Unable to get Device path");
        return false;
    }
    if (!OnCallStateChanged(call, *args)) {
        LOG_ERROR("FireDeviceChangedEvent: OnCallStateChanged failed");
        return false;
    }
    args->callId = call->m_callId->getID();
    OnCallStateChanged(*args);
    return true;
}

void CallManager::FireCallNotificationOnSessionRemoved(ptCall call, eCallState state) {
    FUNCLOG;
    std::optional<CallStateEventArgs> args =
        makeCallEvent(call, state, "FireCallNotificationOnSessionRemoved");
    if (!args) return;
    if (!devicePresent()) args->actionSource = ACTION_SOURCE_NO_DEVICE;
    if (state == CALL_ENDED) {
        computeDuration(*call);
        args->duration = call->m_duration;
    }
    args->callId = call->m_callId->getID();
    OnCallStateChanged(*args);
}

// --- Events that belong to no softphone's call -------------------------------------------------------------

void CallManager::FireSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) {
    FUNCLOG;
    CallStateEventArgs args = makeEvent(state, devicePath);
    args.actionSource = devicePresent() ? actionSourceOf(state) : ACTION_SOURCE_NO_DEVICE;
    OnCallStateChanged(args);
}

void CallManager::FireMobileSMCallStateChangedEventWithCallerId(eCallState state, const std::string& callerId,
                                                                const std::wstring& devicePath) {
    FUNCLOG;
    CallStateEventArgs args = makeEvent(state, devicePath);
    OptionList options(args);
    options.add(Options::CONTACT_PHONE, callerId);
    options.add(Options::LINETYPE, LineTypeText::MOBILE);
    OnCallStateChanged(args);
}

void CallManager::FirePSTNSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) {
    FUNCLOG;
    OnCallStateChanged(makeDeskPhoneEvent(state, devicePath));
}

void CallManager::FirePSTNSMCallStateChangedEvent(eCallState state, ICall* call,
                                                  const std::wstring& devicePath, ISession* session) {
    FUNCLOG;
    if (!session) return;
    CallStateEventArgs args = makeDeskPhoneEvent(state, devicePath);
    args.conferenceId = call->getConferenceID();
    args.inConference = call->getInConference();
    {
        const std::lock_guard lock(m_mutex);
        args.callId = m_callIdMap.getMappedId(dynamic_cast<Session&>(*session).getGuid(), call->getID());
    }
    OnCallStateChanged(args);
}

} // namespace Corvex
