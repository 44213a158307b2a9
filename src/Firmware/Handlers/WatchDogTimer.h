#pragma once

#include "Base/Timer.h"
#include "Portico/Clock.h"

#include <atomic>
#include <cstdint>
#include <functional>

/// Calls back when nothing has postponed it for longer than a time-out. It ends the update of a device that
/// has fallen silent.
class WatchDogTimer {
public:
    /// The watchdog checks for the time-out every `tickMilliseconds`.
    explicit WatchDogTimer(int32_t tickMilliseconds) : m_tickMilliseconds(tickMilliseconds) {}

    /// Starts anew. The callback runs at most once, on the timer's thread and without a lock. Like `Stop`,
    /// this waits for a running callback, so never call either under a lock that the callback takes.
    void Start(std::function<void()> callback, int32_t timeoutMilliseconds);
    /// Restarts the time-out, and may be called from any thread. It does not restart a watchdog that has
    /// stopped.
    void Postpone() { m_lastActivity = Platform::now(); }
    void Stop() { m_timer.Stop(); }

private:
    const int32_t m_tickMilliseconds;
    std::atomic<Platform::TimePoint> m_lastActivity;
    Corvex::Timer m_timer{"Timer_CommonDFU_WatchDog"}; ///< last, so that it stops first
};
