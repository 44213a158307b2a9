#pragma once

#include "Utility/Processes/SystemUtils.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

class IDeviceManager;

/// Ends the desktop program for a scheduled update. Its thread waits for Vigilo's event. When a due update's
/// device is there, and neither a call nor another update is under way, it notes "serviceExited" in the
/// schedule and sends the close event. Otherwise it waits for the next event. A device in its loader counts
/// for the update that was cut there.
class ScheduledUpdateTrigger {
public:
    /// `deviceManager` may be null. `hasPendingJobs` is called on the trigger's thread.
    ScheduledUpdateTrigger(IDeviceManager* deviceManager, std::function<bool()> hasPendingJobs);
    ~ScheduledUpdateTrigger() { stop(); }

    /// Returns when the thread has ended. The thread uses the runtime's accessors, so never call this under
    /// their lock.
    void stop();

private:
    void ScheduledUpdateListener();
    bool awaitEvent();
    bool isReadyForUpdate(const std::string& schedulePath) const;
    bool isAnyRequiredDeviceConnected(const std::string& schedulePath) const;
    bool isAttached(uint16_t pid) const;
    bool isAnyUpdateOngoing() const;

    IDeviceManager* const m_deviceManager;
    const std::function<bool()> m_hasPendingJobs;
    const Corvex::SystemUtils::Owned<Corvex::SystemUtils::NamedEvent> m_event;
    std::atomic<bool> m_exiting = false;
    std::once_flag m_stopped;
    std::thread m_thread;
};
