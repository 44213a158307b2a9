#pragma once

#include <condition_variable>
#include <mutex>

namespace Corvex {

/// An event that lets every waiter through from `Set` until `Reset`. Waiting does not clear it.
class ManualResetEvent {
public:
    explicit ManualResetEvent(bool signalled) : m_signalled(signalled) {}
    ManualResetEvent(const ManualResetEvent&) = delete;
    ManualResetEvent& operator=(const ManualResetEvent&) = delete;

    void Set();
    void Reset();
    void WaitOne();
    /// Returns false when the event was not set in time.
    bool WaitOne(int milliseconds);

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_signalled;
};

} // namespace Corvex
