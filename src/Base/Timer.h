#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace Corvex {

namespace periodic_timer_function {
/// Keeps the period as it is.
std::int64_t identity(std::int64_t milliseconds);
} // namespace periodic_timer_function

/// Calls a function once after a delay, or periodically, on a thread of its own that exists only while the
/// timer runs. The delay goes on while the computer sleeps.
///
/// Operations may be called from any thread and from the callback. While another thread is inside `Stop`,
/// they only log that the timer is busy. Starting a running timer has no effect: stop it first.
class Timer {
public:
    using duration_int = std::int64_t;

    explicit Timer(std::string name);
    /// Stops the timer. No other thread may be inside one of its operations.
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    /// Does nothing when `milliseconds` is negative. Throws std::system_error when the system has no thread
    /// or timer left.
    void StartOnce(std::function<void()> callback, duration_int milliseconds);
    /// Each period is measured from the callback's return. `next` gets the current period and returns the
    /// next one.
    void
    StartPeriodically(std::function<void()> callback, duration_int milliseconds,
                      std::function<duration_int(duration_int)> next = periodic_timer_function::identity);
    /// Stops the timer and waits for a running callback, unless it is called from that callback. No call of
    /// the callback begins afterwards. Never call it under a lock that the callback takes.
    void Stop();
    /// True until the last callback has returned; also while another thread is inside `Stop`.
    bool IsRunning() const;
    /// When a one-shot callback calls this, it is called once more, after `milliseconds` or, for 0, after the
    /// old delay. Has no effect anywhere else.
    void Reset(duration_int milliseconds);

private:
    struct State;
    void start(std::function<void()> callback, duration_int milliseconds, bool periodic,
               std::function<duration_int(duration_int)> next);

    // Shared with the worker, so that the callback may destroy the timer.
    const std::shared_ptr<State> m_state;
};

} // namespace Corvex
