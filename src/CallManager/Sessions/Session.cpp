#include "CallManager/Sessions/Session.h"

#include "Api/Calls/ICallManager.h"
#include "Api/Calls/IContact.h"
#include "Api/Sessions/ICallEvents.h"
#include "Base/Guarded.h"
#include "Base/Observable.h"
#include "Base/TypeConverter.h"
#include "CallManager/IDeviceSource.h"
#include "CallManager/Sessions/ActiveDeviceProxy.h"
#include "CallManager/Sessions/CallCommand.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <atomic>
#include <string_view>

namespace {

/// Copies at most N - 2 characters into a zeroed array. A null text leaves it empty.
template <size_t N>
void copyText(wchar_t (&target)[N], const wchar_t* text) {
    if (text) std::wstring_view(text).copy(target, N - 2);
}

SMResult writeText(const std::wstring& text, wchar_t* buffer, uint32_t length) {
    if (!buffer) return SM_RESULT_INVALID_ARGUMENT;
    if (text.size() >= length) return SM_RESULT_FAIL;
    buffer[text.copy(buffer, text.size())] = L'\0';
    return SM_RESULT_SUCCESS;
}

} // namespace

CallRequestEventArgs makeCallRequestEventArgs(IContact* contact) {
    FUNCLOG;
    CallRequestEventArgs args{};
    copyText(args.name, contact->getName());
    copyText(args.friendlyName, contact->getFriendlyName());
    args.id = contact->getID();
    copyText(args.sipUri, contact->getSipUri());
    copyText(args.phone, contact->getPhone());
    copyText(args.workPhone, contact->getWorkPhone());
    copyText(args.mobilePhone, contact->getMobilePhone());
    copyText(args.homePhone, contact->getHomePhone());
    copyText(args.email, contact->getEmail());
    return args;
}

/// One subscription, shared by a session and its copies. No lock of the session is held while the subscriber
/// is called, or two threads could deadlock: call changes are delivered under the call manager's lock, while
/// a call request comes without it and the subscriber may take it by reporting a new call.
struct Session::Subscriber {
    explicit Subscriber(ICallEvents* callEvents) : events(callEvents) {}

    /// Returns the subscriber's answer. Returns true when it has unsubscribed or throws, so that the delivery
    /// goes on.
    template <typename Args>
    bool tell(bool (ICallEvents::*operation)(const Args&), const Args& args) {
        if (!calls.begin(cancelled)) return true;
        const bool goOn = guarded("A session's client failed on an event: ", true,
                                  [&] { return (events->*operation)(args); });
        calls.end();
        return goOn;
    }

    ICallEvents* const events;
    std::atomic<bool> cancelled = false;
    detail::ListenerCalls calls;
};

Session::Session(const std::wstring& name, int32_t pluginId, ICallManager* callManager)
    : m_pluginId(pluginId), m_name(name), m_guid(boost::uuids::random_generator()()),
      m_callManager(callManager) {
    FUNCLOG;
}

Session::Session(const Session& other)
    : m_pluginId(other.m_pluginId), m_name(other.m_name), m_guid(other.m_guid),
      m_subscribers(other.subscribers()), m_callManager(other.m_callManager) {}

Session::~Session() = default;

void Session::Release() {
    FUNCLOG;
    delete this;
}

SMResult Session::getSessionId(wchar_t* buffer, uint32_t length) {
    return writeText(boost::uuids::to_wstring(m_guid), buffer, length);
}

SMResult Session::getPluginId(int32_t* id) {
    if (!id) return SM_RESULT_INVALID_ARGUMENT;
    *id = m_pluginId;
    return SM_RESULT_SUCCESS;
}

SMResult Session::getPluginName(wchar_t* buffer, uint32_t length) {
    return writeText(m_name, buffer, length);
}

SMResult Session::registerCallback(ICallEvents* events) {
    FUNCLOG;
    if (!events) return SM_RESULT_INVALID_ARGUMENT;
    const std::lock_guard lock(m_mutex);
    for (const auto& subscriber : m_subscribers)
        if (subscriber->events == events && !subscriber->cancelled) return SM_RESULT_ALREADY_REGISTERED;
    m_subscribers.push_back(std::make_shared<Subscriber>(events));
    return SM_RESULT_SUCCESS;
}

SMResult Session::unregisterCallback(ICallEvents* events) {
    FUNCLOG;
    if (!events) return SM_RESULT_INVALID_ARGUMENT;
    SMResult result = SM_RESULT_NOT_FOUND;
    for (const auto& subscriber : subscribers()) {
        if (subscriber->events != events) continue;
        if (!subscriber->cancelled.exchange(true)) result = SM_RESULT_SUCCESS;
        subscriber->calls.waitForEnd();
    }
    // A subscriber that is still being called stays in the list, so that another cancellation finds it and
    // waits too.
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_subscribers, [](const auto& subscriber) {
        return subscriber->cancelled && !subscriber->calls.anyRunning();
    });
    return result;
}

SMResult Session::getCallCommand(ICallCommand** command) {
    FUNCLOG;
    if (!command) return SM_RESULT_INVALID_ARGUMENT;
    *command = new CallCommand(m_callManager, this);
    return SM_RESULT_SUCCESS;
}

SMResult Session::getCallEvents(ICallEvents**) {
    return SM_RESULT_NOT_SUPPORTED;
}

SMResult Session::getActiveDevice(IDevice** device) {
    FUNCLOG;
    if (!device) return SM_RESULT_INVALID_ARGUMENT;
    *device = new ActiveDeviceProxy(m_callManager, L"");
    return SM_RESULT_SUCCESS;
}

SMResult Session::getActiveDeviceName(wchar_t* buffer, int32_t length) {
    FUNCLOG;
    if (!m_callManager) {
        LOG_ERROR("Session currentActiveDevice: Unable to get Call manager");
        return SM_RESULT_FAIL;
    }
    auto* const source = dynamic_cast<IDeviceSource*>(m_callManager);
    const std::shared_ptr<IDevice> device = source ? source->shareDevice({}) : nullptr;
    if (!device || device->getProductName(buffer, length) != DM_RESULT_SUCCESS) return SM_RESULT_FAIL;
    return SM_RESULT_SUCCESS;
}

SMResult Session::enableAudio(bool enable) {
    FUNCLOG;
    if (!m_callManager) {
        LOG_ERROR("Session EnableAudio: Unable to get Call manager");
        return SM_RESULT_FAIL;
    }
    m_callManager->enableAudio(this, enable);
    return SM_RESULT_SUCCESS;
}

std::string Session::getGuidString() const {
    return boost::uuids::to_string(m_guid);
}

std::string Session::toString() const {
    return "Session : (" + utf8(m_name) + "," + getGuidString() + ")";
}

bool Session::operator==(const Session& other) const {
    return m_guid == other.m_guid && m_name == other.m_name;
}

bool Session::fireCallStateChanged(const CallStateEventArgs& args) {
    FUNCLOG;
    for (const auto& subscriber : subscribers())
        if (!subscriber->tell(&ICallEvents::OnCallStateChanged, args)) return false;
    return true;
}

bool Session::fireCallRequest(const CallRequestEventArgs& args) {
    FUNCLOG;
    for (const auto& subscriber : subscribers())
        if (!subscriber->tell(&ICallEvents::OnCallRequest, args)) return false;
    return true;
}

std::vector<std::shared_ptr<Session::Subscriber>> Session::subscribers() const {
    const std::lock_guard lock(m_mutex);
    return m_subscribers;
}
