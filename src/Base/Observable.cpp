#include "Base/Observable.h"

#include <algorithm>
#include <chrono>

namespace detail {

bool ListenerCalls::begin(const std::atomic<bool>& cancelled) {
    const std::lock_guard lock(m_mutex);
    if (cancelled) return false;
    m_threads.push_back(std::this_thread::get_id());
    return true;
}

void ListenerCalls::end() {
    {
        const std::lock_guard lock(m_mutex);
        m_threads.erase(std::ranges::find(m_threads, std::this_thread::get_id()));
    }
    m_ended.notify_all();
}

bool ListenerCalls::anyRunning() {
    const std::lock_guard lock(m_mutex);
    return !m_threads.empty();
}

void ListenerCalls::waitForEnd() {
    // The limit only guards against a deadlock, so it is in real time even when a test lets the clock run
    // faster.
    constexpr std::chrono::seconds kLongestWait{2};

    std::unique_lock lock(m_mutex);
    if (std::ranges::find(m_threads, std::this_thread::get_id()) != m_threads.end()) return;
    if (m_ended.wait_for(lock, kLongestWait, [this] { return m_threads.empty(); })) return;
    lock.unlock();
    LOG_ERROR("the cancelled listener is still running after 2 seconds");
}

} // namespace detail
