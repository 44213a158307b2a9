#pragma once

#include "Api/ICorvexAtriumAPI.h"
#include "TesselRuntime/SessionBatteryWatcher.h"

#include <future>
#include <memory>

/// Owns the battery watcher of the desktop program. Any of the managers may be null; they outlive this
/// object.
class CorvexAtriumAPI final : public ICorvexAtriumAPI {
public:
    CorvexAtriumAPI(IDeviceManager* deviceManager, std::weak_ptr<IUpdateNotifier> updateNotifier,
                    INotificationManagerInt* notificationManager, ISessionManagerInt* sessionManager,
                    IConfigurationManager* configurationManager);
    ~CorvexAtriumAPI() override { Exit(); }

    /// Starts the battery watcher on a thread of its own, because devices may be slow to answer. Call it
    /// once.
    void Init();
    /// Waits for that start, then stops the watcher.
    void Exit();

    bool IsAnyDFUOngoing() override;
    IBatteryWatcher* getBatteryWatcher() override { return &m_batteryWatcher; }
    IUpdateNotifier* getUpdateNotifier() override { return m_updateNotifier.lock().get(); }

private:
    SessionBatteryWatcher m_batteryWatcher;
    const std::weak_ptr<IUpdateNotifier> m_updateNotifier;
    std::future<void> m_start;
};
