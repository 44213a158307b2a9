#include "Base/ManualResetEvent.h"

#include "Portico/Clock.h"

#include <chrono>

namespace Corvex {

void ManualResetEvent::Set() {
    // Notified under the lock: the waiter may destroy the event as soon as it is let through.
    const std::lock_guard lock(m_mutex);
    m_signalled = true;
    m_changed.notify_all();
}

void ManualResetEvent::Reset() {
    const std::lock_guard lock(m_mutex);
    m_signalled = false;
}

void ManualResetEvent::WaitOne() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_signalled; });
}

bool ManualResetEvent::WaitOne(int milliseconds) {
    std::unique_lock lock(m_mutex);
    return Platform::waitFor(m_changed, lock, std::chrono::milliseconds(milliseconds),
                             [this] { return m_signalled; });
}

} // namespace Corvex
