#pragma once

#include "Base/SerialQueue.h"
#include "Base/Timer.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>

namespace Cloud {

/// Runs one step later, as a task of a queue, so that the step may arm or stop its own timer. It is closed at
/// first. May be used from any thread. The owner stops the queue before it destroys the timer.
class StepTimer {
public:
    StepTimer(std::string name, Platform::SerialQueue& tasks) : m_tasks(tasks), m_timer(std::move(name)) {}

    void open();
    /// Stops the timer, and ignores `arm` until the next `open`.
    void close();

    /// Has no effect while an earlier step waits for its time. A wait is cut to 24 days.
    void arm(std::chrono::milliseconds wait, std::function<void()> step);
    bool isWaiting() const { return m_waiting; }
    /// Runs the waiting step at once. Returns false when there is none.
    bool skipWait();
    /// Drops a step that has not begun. Does not wait for one that runs.
    void stop();

private:
    Platform::SerialQueue& m_tasks;
    std::mutex m_mutex; ///< orders the calls of `m_timer`, whose callback does not take it
    bool m_open = false;
    std::atomic<bool> m_waiting = false;
    std::atomic<unsigned> m_stops = 0;
    Platform::SerialQueue::Task m_task; ///< the last step that was armed
    Corvex::Timer m_timer;
};

} // namespace Cloud
