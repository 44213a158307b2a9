// Telling the world about a change. Delivery is synchronous, on the thread that made the change.
#include "CallManager/CallManager.h"

#include "CallManager/ICallHandler.h"
#include "CallManager/ICallManagerCallback.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/Session.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "Utility/TypeConverter.h"

#include <boost/algorithm/string/trim.hpp>

namespace Corvex {

namespace {

/// The base reports its line of desk phones under this name, which is no softphone's.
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

std::wstring contactNameOf(const Call& call) {
    return call.m_contact ? call.m_contact->getName() : L"";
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

CallStateEventArgs CallManager::makeCallStateEventArgs(ISession* session, int32_t callId,
                                                       int32_t conferenceId, bool inConference, void* context,
                                                       eCallState state, const std::wstring& pluginName,
                                                       const std::wstring& contactName) {
    FUNCLOG;
    CallStateEventArgs args;
    args.callId = session ? GetSoftphoneCallId(session, callId) : -1;
    args.conferenceId = conferenceId;
    args.inConference = inConference;
    args.context = context;
    args.callState = state;
    args.actionSource = ACTION_SOURCE_SOFTPHONE;
    copyText(args.pluginName, pluginName == kDeskPhonePlugin ? L"" : pluginName);
    copyText(args.contactName, contactName);
    return args;
}

CallStateEventArgs CallManager::makeCallStateEventArgs(ISession* session, ICall* call, eCallState state,
                                                       const std::wstring& pluginName,
                                                       const std::wstring& contactName) {
    return makeCallStateEventArgs(session, call->getID(), call->getConferenceID(), call->getInConference(),
                                  nullptr, state, pluginName, contactName);
}

CallStateEventArgs CallManager::makeCallStateEventArgs(eCallState state, const std::wstring& pluginName) {
    return makeCallStateEventArgs(nullptr, -1, 0, false, nullptr, state, pluginName, {});
}

void CallManager::UpdateDevicePathInCallState(CallStateEventArgs& args, const std::wstring& path) {
    copyText(args.devicePath, path);
}

std::string CallManager::getLineType(::LineType line) {
    switch (line) {
    case LINE_TYPE_PSTN:
        return LineTypeText::PSTN;
    case LINE_TYPE_VOIP:
        return LineTypeText::VOIP;
    case LINE_TYPE_MOBILE:
        return LineTypeText::MOBILE;
    }
    return {};
}

bool CallManager::devicePresent() {
    const std::lock_guard lock(m_mutex);
    return !m_deviceSet.empty();
}

void CallManager::ComputeDuration(ptCall call) {
    switch (call->m_prevState) {
    case INTERNAL_CALL_STATE_WAIT_RINGING:
    case INTERNAL_CALL_STATE_RINGING:
        call->m_duration = 0;
        break;
    case INTERNAL_CALL_STATE_CONNECTED:
    case INTERNAL_CALL_STATE_HOLD:
        call->m_endTime = Platform::now();
        call->m_duration = wholeSeconds(call->m_endTime - call->m_startTime);
        break;
    case INTERNAL_CALL_STATE_IDLE:
        break;
    }
}

bool CallManager::OnCallStateChanged(const CallStateEventArgs& args) {
    LOG_INFO("Fire session manager event OnCallStateChanged");
    std::vector<ICallManagerCallback*> callbacks;
    {
        const std::lock_guard lock(m_callbacksMutex);
        callbacks = m_callbacks;
    }
    for (ICallManagerCallback* callback : callbacks) {
        try {
            callback->OnCallStateChanged(args);
        } catch (const std::exception& error) {
            LOG_ERROR("A listener failed on a call-state event: %s", error.what());
        } catch (...) {
            LOG_ERROR("A listener failed on a call-state event");
        }
    }
    return true;
}

bool CallManager::OnCallStateChanged(ptCall call, const CallStateEventArgs& args) {
    LOG_INFO("Fire session event OnCallStateChanged");
    return call->m_session->fireCallStateChanged(args);
}

bool CallManager::FireCallStateChangedEvent(ptCall call, eCallState state, bool withoutSession) {
    FUNCLOG;
    LOG_DEBUG("FireCallStateChangedEvent: state=" + CallState2String(state));
    if (consumedByHandler(call, state)) return true;

    Session* const session = call->m_session.get();
    const std::optional<std::wstring> pluginName = pluginNameOf(session);
    if (!pluginName) {
        LOG_INFO("FireCallStateChangedEvent: Plugin Name not set");
        return false;
    }

    CallStateEventArgs args =
        makeCallStateEventArgs(session, call->m_callId.get(), state, *pluginName, contactNameOf(*call));
    if (state == CALL_ENDED) ComputeDuration(call);
    args.duration = call->m_duration;
    args.actionSource = devicePresent() ? call->m_actionSource : ACTION_SOURCE_NO_DEVICE;
    UpdateDevicePathInCallState(args, call->m_devicePath);
    if (!withoutSession && !OnCallStateChanged(call, args)) return false;

    OptionList options(args);
    options.add(Options::LINETYPE, getLineType(call->m_lineType));
    options.add(Options::DIRECTION, call->m_incoming ? Direction::INBOUND : Direction::OUTBOUND);
    options.add(Options::ANSWERED_IN_SOFTPHONE, call->m_answeredInSoftphone ? "YES" : "NO");
    if (int32_t pluginId = 0; session->getPluginId(&pluginId) == SM_RESULT_SUCCESS)
        options.add(Options::PLUGIN_ID, std::to_string(pluginId));
    options.add(Options::SESSION_GUID, session->getGuidString());
    if (Contact* const contact = call->m_contact.get()) {
        options.add(Options::CONTACT_FRIENDLY_NAME, Converter::ConvertToString(contact->getFriendlyName()));
        options.add(Options::CONTACT_NAME, Converter::ConvertToString(contact->getName()));
        options.add(Options::CONTACT_PHONE,
                    boost::trim_copy(Converter::ConvertToString(contact->getPhone())));
    }
    options.add(Options::DURATION, secondsText(call->m_duration));

    args.callId = call->m_callId->getID();
    OnCallStateChanged(args);
    return true;
}

void CallManager::FireCallStateChangedEventDTMF(ptCall call, eCallState state, int32_t key) {
    FUNCLOG;
    if (consumedByHandler(call, state)) return;
    const std::optional<std::wstring> pluginName = pluginNameOf(call->m_session.get());
    if (!pluginName) {
        LOG_INFO("FireCallStateChangedEventDTMF: Plugin Name not set");
        return;
    }

    CallStateEventArgs args = makeCallStateEventArgs(call->m_session.get(), call->m_callId.get(), state,
                                                     *pluginName, contactNameOf(*call));
    args.actionSource = call->m_actionSource;
    OptionList(args).add(Options::DTMF_KEY, keyText(key));
    UpdateDevicePathInCallState(args, call->m_devicePath);
    OnCallStateChanged(call, args);
    args.callId = call->m_callId->getID();
    OnCallStateChanged(args);
}

bool CallManager::FireDeviceChangedEvent(ptCall call, DeviceInfo* device) {
    FUNCLOG;
    const std::optional<std::wstring> pluginName = pluginNameOf(call->m_session.get());
    if (!pluginName) {
        LOG_INFO("FireDeviceChangedEvent: Plugin Name not set");
        return false;
    }

    CallStateEventArgs args = makeCallStateEventArgs(call->m_session.get(), call->m_callId.get(),
                                                     DEVICE_CHANGED, *pluginName, contactNameOf(*call));
    args.actionSource = call->m_actionSource;
    if (!device || !device->m_iDevice ||
        device->m_iDevice->getDevicePath(args.devicePath, std::size(args.devicePath)) != DM_RESULT_SUCCESS) {
        LOG_ERROR("FireDeviceChangedEvent: Unable to get Device path");
        return false;
    }
    if (!OnCallStateChanged(call, args)) {
        LOG_ERROR("FireDeviceChangedEvent: OnCallStateChanged failed");
        return false;
    }
    args.callId = call->m_callId->getID();
    OnCallStateChanged(args);
    return true;
}

void CallManager::FireSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) {
    FUNCLOG;
    CallStateEventArgs args = makeCallStateEventArgs(state, {});
    args.actionSource = devicePresent() ? actionSourceOf(state) : ACTION_SOURCE_NO_DEVICE;
    UpdateDevicePathInCallState(args, devicePath);
    OnCallStateChanged(args);
}

void CallManager::FireMobileSMCallStateChangedEventWithCallerId(eCallState state, const std::string& callerId,
                                                                const std::wstring& devicePath) {
    FUNCLOG;
    CallStateEventArgs args = makeCallStateEventArgs(state, {});
    OptionList options(args);
    options.add(Options::CONTACT_PHONE, callerId);
    options.add(Options::LINETYPE, LineTypeText::MOBILE);
    UpdateDevicePathInCallState(args, devicePath);
    OnCallStateChanged(args);
}

void CallManager::FirePSTNSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) {
    FUNCLOG;
    CallStateEventArgs args = makeCallStateEventArgs(state, {});
    OptionList options(args);
    options.add(Options::LINETYPE, LineTypeText::PSTN);
    options.add(Options::DIRECTION, Direction::UNKNOWN);
    UpdateDevicePathInCallState(args, devicePath);
    OnCallStateChanged(args);
}

void CallManager::FirePSTNSMCallStateChangedEvent(eCallState state, ICall* call,
                                                  const std::wstring& devicePath, ISession* session) {
    FUNCLOG;
    if (!session) return;
    CallStateEventArgs args = makeCallStateEventArgs(session, call, state, {});
    OptionList options(args);
    options.add(Options::LINETYPE, LineTypeText::PSTN);
    options.add(Options::DIRECTION, Direction::UNKNOWN);
    UpdateDevicePathInCallState(args, devicePath);
    {
        const std::lock_guard lock(m_mutex);
        args.callId = m_callIdMap.getMappedId(dynamic_cast<Session&>(*session).getGuid(), call->getID());
    }
    OnCallStateChanged(args);
}

void CallManager::FireCallNotificationOnSessionRemoved(ptCall call, eCallState state) {
    FUNCLOG;
    const std::optional<std::wstring> pluginName = pluginNameOf(call->m_session.get());
    if (!pluginName) {
        LOG_INFO("FireCallNotificationOnSessionRemoved: Plugin Name not set");
        return;
    }

    CallStateEventArgs args =
        makeCallStateEventArgs(call->m_session.get(), call->m_callId.get(), state, *pluginName);
    args.actionSource = devicePresent() ? call->m_actionSource : ACTION_SOURCE_NO_DEVICE;
    if (state == CALL_ENDED) {
        ComputeDuration(call);
        args.duration = call->m_duration;
    }
    UpdateDevicePathInCallState(args, call->m_devicePath);
    args.callId = call->m_callId->getID();
    OnCallStateChanged(args);
}

} // namespace Corvex
