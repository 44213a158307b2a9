#include "Base/FairRecursiveMutex.h"

bool FairRecursiveMutex::takeNow() {
    const std::thread::id self = std::this_thread::get_id();
    if (m_depth > 0 && m_owner != self) return false;
    m_owner = self;
    ++m_depth;
    return true;
}

void FairRecursiveMutex::lock() {
    std::unique_lock lock(m_mutex);
    if (takeNow()) return;
    Waiter waiter;
    m_waiters.push_back(&waiter);
    waiter.served.wait(lock, [&] { return m_owner == waiter.thread; });
}

bool FairRecursiveMutex::try_lock() {
    const std::lock_guard lock(m_mutex);
    return takeNow();
}

void FairRecursiveMutex::unlock() {
    const std::lock_guard lock(m_mutex);
    if (--m_depth > 0) return;
    m_owner = {};
    if (m_waiters.empty()) return;
    Waiter& next = *m_waiters.front();
    m_waiters.pop_front();
    m_owner = next.thread;
    m_depth = 1;
    // It is notified before `m_mutex` is unlocked, because the Waiter is destroyed as soon as its thread gets
    // that mutex.
    next.served.notify_one();
}
