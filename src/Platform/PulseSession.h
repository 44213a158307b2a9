#pragma once

#include <chrono>
#include <functional>
#include <pulse/pulseaudio.h>

namespace Platform {

/// One connection to the sound server, used on one thread at a time. Included by Platform's sound sources
/// only.
class PulseSession {
public:
    /// Waits for the connection, 3 seconds at most.
    PulseSession();
    ~PulseSession();
    PulseSession(const PulseSession&) = delete;
    PulseSession& operator=(const PulseSession&) = delete;

    bool isConnected() const { return pa_context_get_state(m_context) == PA_CONTEXT_READY; }
    pa_context* context() const { return m_context; }

    /// Lets the callbacks of the question run until it is answered, 3 seconds at most.
    void wait(pa_operation* question);
    /// Lets callbacks run until `isDone`, which is asked after each of them, returns true. It also ends when
    /// the loop itself fails, and when `limit`, if given, has passed.
    void runUntil(const std::function<bool()>& isDone);
    void runUntil(const std::function<bool()>& isDone, std::chrono::microseconds limit);
    /// Makes `runUntil` ask `isDone` again. It may be called from any thread.
    void wake() { pa_mainloop_wakeup(m_loop); }

private:
    bool runOnce(const std::function<bool()>& isDone, std::chrono::microseconds timeout);

    pa_mainloop* const m_loop;
    pa_context* const m_context;
};

} // namespace Platform
