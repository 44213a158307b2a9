#include "Updates/CvxCloudConnector/SignIn/StepTimer.h"

#include <algorithm>
#include <functional>
#include <mutex>

namespace Cloud {

void StepTimer::open() {
    const std::lock_guard lock(m_mutex);
    m_open = true;
}

void StepTimer::close() {
    {
        const std::lock_guard lock(m_mutex);
        m_open = false;
    }
    stop();
}

void StepTimer::arm(std::chrono::milliseconds wait, std::function<void()> step) {
    const std::lock_guard lock(m_mutex);
    if (!m_open || m_waiting) return;
    m_timer.Stop(); // A timer that has just fired would ignore the start until its callback has ended.
    m_waiting = true;
    m_task = [this, step = std::move(step), stops = m_stops.load()] {
        if (stops == m_stops) step();
    };
    m_timer.StartOnce(
        [this, task = m_task] {
            if (m_waiting.exchange(false)) m_tasks.post(task);
        },
        std::clamp<int64_t>(wait.count(), 0, std::numeric_limits<int32_t>::max()));
}

bool StepTimer::skipWait() {
    const std::lock_guard lock(m_mutex);
    if (!m_waiting.exchange(false)) return false;
    m_timer.Stop();
    return m_tasks.post(m_task);
}

void StepTimer::stop() {
    const std::lock_guard lock(m_mutex);
    ++m_stops;
    m_timer.Stop();
    m_waiting = false;
}

} // namespace Cloud
