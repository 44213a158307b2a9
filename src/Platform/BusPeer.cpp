#include "Platform/BusPeer.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <system_error>
#include <systemd/sd-bus.h>
#include <thread>
#include <utility>

namespace Platform {
namespace {

constexpr char kBus[] = "org.freedesktop.DBus";
constexpr char kBusObject[] = "/org/freedesktop/DBus";
constexpr std::chrono::seconds kBusSearchInterval{5};

using Message = std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)>;

constexpr char kFailure[] = "the link on the session bus failed: ";

template <void (BusPeer::*handle)(sd_bus_message*)>
int handler(sd_bus_message* message, void* peer, sd_bus_error*) {
    guarded(kFailure, [&] { (static_cast<BusPeer*>(peer)->*handle)(message); });
    return 0;
}

/// The sender can be trusted, as the bus itself fills it in. The bus's match rules are not enough, because a
/// signal that is addressed to us bypasses them.
bool isFrom(sd_bus_message* message, const std::string& sender) {
    const char* const actual = sd_bus_message_get_sender(message);
    return actual && actual == sender;
}

/// Reads the message's next dictionary. Returns false when none comes next.
bool read(sd_bus_message* message, BusPeer::Dictionary& dictionary) {
    if (sd_bus_message_enter_container(message, 'a', "{sv}") <= 0) return false;
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
        const char *key = nullptr, *type = nullptr, *text = nullptr;
        int32_t number = 0;
        if (sd_bus_message_read(message, "s", &key) <= 0 ||
            sd_bus_message_peek_type(message, nullptr, &type) <= 0)
            return false;
        if (std::strcmp(type, "i") == 0 && sd_bus_message_read(message, "v", "i", &number) > 0)
            dictionary[key] = number;
        else if (std::strcmp(type, "s") == 0 && sd_bus_message_read(message, "v", "s", &text) > 0)
            dictionary[key] = text;
        else
            sd_bus_message_skip(message, "v");
        if (sd_bus_message_exit_container(message) < 0) return false;
    }
    return sd_bus_message_exit_container(message) >= 0;
}

int append(sd_bus_message* message, const BusPeer::Value& value) {
    if (const auto* const number = std::get_if<int32_t>(&value))
        return sd_bus_message_append(message, "i", *number);
    return sd_bus_message_append(message, "s", std::get<std::string>(value).c_str());
}

Message methodCall(sd_bus* bus, const std::string& owner, const BusPeer::Address& address,
                   const char* method) {
    sd_bus_message* call = nullptr;
    if (!owner.empty())
        sd_bus_message_new_method_call(bus, &call, owner.c_str(), address.object, address.interface, method);
    return {call, &sd_bus_message_unref};
}

} // namespace

BusPeer::BusPeer(const std::string& threadName, Address address, Listener listener)
    : m_address(address), m_listener(std::move(listener)), m_wake(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (m_wake.get() < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
    m_thread = std::thread([this, threadName] {
        setThreadName(threadName);
        run();
    });
}

void BusPeer::post(std::function<void()> task, Duration delay) {
    const std::lock_guard lock(m_mutex);
    m_tasks.emplace(now() + delay, std::move(task));
    wake();
}

void BusPeer::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    wake();
    if (m_thread.joinable()) m_thread.join();
}

void BusPeer::wake() {
    eventfd_write(m_wake.get(), 1);
}

// --- The thread --------------------------------------------------------------------------------------------

void BusPeer::run() {
    const auto isEnding = [this] {
        const std::lock_guard lock(m_mutex);
        return m_isEnding;
    };
    connect();
    while (!isEnding()) {
        const bool hasRunTask = runDueTask();
        const int processed = m_bus ? sd_bus_process(m_bus, nullptr) : 0;
        if (processed < 0) disconnect(processed);
        if (!hasRunTask && processed == 0) wait();
    }
    sd_bus_close_unref(m_bus);
}

bool BusPeer::runDueTask() {
    std::unique_lock lock(m_mutex);
    if (m_tasks.empty() || m_tasks.begin()->first > now()) return false;
    const auto task = m_tasks.extract(m_tasks.begin());
    lock.unlock();
    guarded(kFailure, task.mapped());
    return true;
}

void BusPeer::wait() {
    int milliseconds = -1;
    if (const std::lock_guard lock(m_mutex); !m_tasks.empty()) {
        const Duration left = realDuration(std::max(m_tasks.begin()->first - now(), Duration{}));
        milliseconds = static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(left).count());
    }
    pollfd files[2] = {};
    files[0] = {m_wake.get(), POLLIN, 0};
    if (m_bus) files[1] = {sd_bus_get_fd(m_bus), static_cast<short>(sd_bus_get_events(m_bus)), 0};
    ::poll(files, m_bus ? 2 : 1, milliseconds);
    eventfd_t wakes = 0;
    eventfd_read(m_wake.get(), &wakes);
}

/// Waits for no answer, so a silent bus holds nobody up. The bus takes the requests in order, so no change of
/// the owner is missed.
void BusPeer::connect() {
    const std::string ownerChanges = std::string("type='signal',sender='").append(kBus) +
                                     "',member='NameOwnerChanged',arg0='" + m_address.name + "'";
    int result = sd_bus_open_user(&m_bus);
    if (result >= 0)
        result = sd_bus_add_match_async(m_bus, nullptr, ownerChanges.c_str(),
                                        &handler<&BusPeer::onOwnerChanged>, nullptr, this);
    if (result >= 0)
        result = sd_bus_match_signal_async(m_bus, nullptr, nullptr, m_address.object, m_address.interface,
                                           nullptr, &handler<&BusPeer::onSignal>, nullptr, this);
    if (result >= 0)
        result = sd_bus_call_method_async(m_bus, nullptr, kBus, kBusObject, kBus, "GetNameOwner",
                                          &handler<&BusPeer::onOwnerAnswer>, this, "s", m_address.name);
    if (result < 0) disconnect(result);
}

void BusPeer::disconnect(int error) {
    if (!std::exchange(m_isFailureLogged, true))
        LOG_WARN("no session bus on which to look for %s: %s", m_address.name, std::strerror(-error));
    guarded(kFailure, [this] { setOwner({}); });
    m_bus = sd_bus_close_unref(m_bus);
    post([this] { connect(); }, kBusSearchInterval);
}

// --- The peer ----------------------------------------------------------------------------------------------

void BusPeer::setOwner(const std::string& owner) {
    if (owner == m_owner) return;
    if (!std::exchange(m_owner, {}).empty()) m_listener.lost();
    m_owner = owner;
    if (!owner.empty()) m_listener.found();
}

void BusPeer::onOwnerAnswer(sd_bus_message* message) {
    const char* owner = nullptr;
    if (!sd_bus_message_is_method_error(message, nullptr) && sd_bus_message_read(message, "s", &owner) > 0)
        setOwner(owner);
}

void BusPeer::onOwnerChanged(sd_bus_message* message) {
    const char *name = nullptr, *before = nullptr, *owner = nullptr;
    if (isFrom(message, kBus) && sd_bus_message_read(message, "sss", &name, &before, &owner) > 0)
        setOwner(owner);
}

void BusPeer::onSignal(sd_bus_message* message) {
    if (!isFrom(message, m_owner)) return;
    Dictionary dictionary;
    read(message, dictionary);
    m_listener.signalled(sd_bus_message_get_member(message), dictionary);
}

void BusPeer::send(const char* method, const std::vector<Value>& arguments) {
    const Message call = methodCall(m_bus, m_owner, m_address, method);
    if (!call) return;
    int result = sd_bus_message_set_expect_reply(call.get(), false);
    for (const Value& argument : arguments)
        if (result >= 0) result = append(call.get(), argument);
    if (result >= 0) result = sd_bus_send(m_bus, call.get(), nullptr);
    if (result < 0) LOG_ERROR("%s was not sent to %s: %s", method, m_address.name, std::strerror(-result));
}

std::vector<BusPeer::Dictionary> BusPeer::ask(const char* method, Duration limit) {
    const Message call = methodCall(m_bus, m_owner, m_address, method);
    if (!call) return {};
    const auto microseconds = std::chrono::ceil<std::chrono::microseconds>(realDuration(limit)).count();
    sd_bus_message* answer = nullptr;
    const int result = sd_bus_call(m_bus, call.get(), static_cast<uint64_t>(microseconds), nullptr, &answer);
    const Message owned(answer, &sd_bus_message_unref);
    if (result < 0) LOG_WARN("%s did not answer %s: %s", m_address.name, method, std::strerror(-result));
    if (result < 0 || sd_bus_message_enter_container(answer, 'a', "a{sv}") <= 0) return {};
    std::vector<Dictionary> dictionaries;
    for (Dictionary next; read(answer, next); next.clear())
        dictionaries.push_back(next);
    return dictionaries;
}

} // namespace Platform
