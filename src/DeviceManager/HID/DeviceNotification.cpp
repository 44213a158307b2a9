#include "DeviceManager/HID/DeviceNotification.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace {

constexpr size_t kLongestQueue = 64;

constexpr int kNotRegistered = 2;
constexpr int kAlreadyRegistered = 3;
constexpr int kNoCallback = 4;

} // namespace

DeviceNotification::DeviceNotification(std::string name, DeviceType type,
                                       const std::shared_ptr<HIDAL_DeviceNotification>& watcher)
    : m_name(std::move(name)), m_type(type), m_watcher(watcher) {
    if (watcher) watcher->RegisterListener(this);
}

DeviceNotification::~DeviceNotification() {
    if (const auto watcher = m_watcher.lock()) watcher->UnregisterListener(this);
    DeviceNotification::Deinit();
}

int DeviceNotification::Init() {
    const std::lock_guard lock(m_pendingMutex);
    if (m_thread) return 0;
    try {
        m_thread = std::make_unique<Platform::SerialQueue>("DeviceNotification_Thread");
    } catch (const std::exception& error) {
        LOG_ERROR("%s cannot start: %s", m_name.c_str(), error.what());
        return -1;
    }
    m_thread->post([this] { deliverPending(); });
    return 0;
}

void DeviceNotification::Deinit() {
    {
        const std::lock_guard lock(m_callbacksMutex);
        m_callbacks.clear();
    }
    std::unique_ptr<Platform::SerialQueue> ended;
    {
        const std::lock_guard lock(m_pendingMutex);
        ended = std::move(m_thread);
        m_pending.clear();
    }
    endQueue(std::move(ended));
}

bool DeviceNotification::HasArrived(const wchar_t* path) const {
    const auto watcher = m_watcher.lock();
    return path && watcher && watcher->IsDeviceAttached(path);
}

int DeviceNotification::Register(DeviceNotificationCallback callback) {
    if (!callback) return kNoCallback;
    const std::lock_guard lock(m_callbacksMutex);
    if (std::ranges::find(m_callbacks, callback) != m_callbacks.end()) return kAlreadyRegistered;
    m_callbacks.push_back(callback);
    return 0;
}

int DeviceNotification::Unregister(DeviceNotificationCallback callback) {
    if (!callback) return kNoCallback;
    const std::lock_guard lock(m_callbacksMutex);
    return std::erase(m_callbacks, callback) == 0 ? kNotRegistered : 0;
}

void DeviceNotification::OnNotificationReceived(const std::shared_ptr<const DeviceNotificationData>& data) {
    if (data->type != m_type) return;
    const std::lock_guard lock(m_pendingMutex);
    m_pending.push_back(data);
    if (m_pending.size() > kLongestQueue) m_pending.pop_front();
    if (m_thread) m_thread->post([this] { deliverPending(); });
}

void DeviceNotification::deliverPending() {
    Pending pending;
    {
        const std::lock_guard lock(m_pendingMutex);
        pending.swap(m_pending);
    }
    for (const auto& data : pending)
        deliver(*data);
}

/// A callback that is registered during the delivery gets this event too, and one that is removed does not.
void DeviceNotification::deliver(const DeviceNotificationData& data) {
    std::vector<DeviceNotificationCallback> called;
    while (const DeviceNotificationCallback callback = nextCallback(called)) {
        called.push_back(callback);
        guarded((m_name + ": a callback failed: ").c_str(), [&] { callback(data.event, data.path.c_str()); });
    }
}

DeviceNotificationCallback
DeviceNotification::nextCallback(const std::vector<DeviceNotificationCallback>& called) const {
    const std::lock_guard lock(m_callbacksMutex);
    const auto next = std::ranges::find_if(
        m_callbacks, [&](auto callback) { return std::ranges::find(called, callback) == called.end(); });
    return next == m_callbacks.end() ? nullptr : *next;
}
