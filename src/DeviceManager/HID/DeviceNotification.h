#pragma once

#include "DeviceManager/HID/HIDAL_DeviceNotification.h"

#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// One listener of the watcher's events of one kind, with a queue and a thread of its own.
class DeviceNotification : public IDeviceNotification {
public:
    /// `watcher` may be empty; then nothing ever arrives.
    DeviceNotification(std::string name, DeviceType type,
                       const std::shared_ptr<HIDAL_DeviceNotification>& watcher);
    ~DeviceNotification() override;

    int Init() override;
    bool HasArrived(const wchar_t* path) const override;
    int Register(DeviceNotificationCallback callback) override;
    int Unregister(DeviceNotificationCallback callback) override;
    void Deinit() override;

    /// Only queues the event.
    void OnNotificationReceived(const std::shared_ptr<const DeviceNotificationData>& data);

private:
    using Pending = std::deque<std::shared_ptr<const DeviceNotificationData>>;

    void deliverPending();
    void deliver(const DeviceNotificationData& data);
    DeviceNotificationCallback nextCallback(const std::vector<DeviceNotificationCallback>& called) const;

    const std::string m_name;
    const DeviceType m_type;
    const std::weak_ptr<HIDAL_DeviceNotification> m_watcher;

    std::mutex m_pendingMutex;
    Pending m_pending;
    std::unique_ptr<Platform::SerialQueue> m_thread;

    mutable std::mutex m_callbacksMutex;
    std::vector<DeviceNotificationCallback> m_callbacks;
};
