#include "Firmware/Handlers/WatchDogTimer.h"

#include <chrono>

void WatchDogTimer::Start(std::function<void()> callback, int32_t timeoutMilliseconds) {
    m_timer.Stop();
    Postpone();
    const auto tick = [this, callback = std::move(callback),
                       timeout = std::chrono::milliseconds(timeoutMilliseconds)] {
        if (Platform::now() - m_lastActivity.load() <= timeout) return;
        callback();
        m_timer.Stop();
    };
    m_timer.StartPeriodically(tick, m_tickMilliseconds);
}
