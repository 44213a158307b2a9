#pragma once

#include "Base/Guarded.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

/// Listeners that are told of one event after another, each event reaching all of them before the next
/// begins.
///
/// The thread that announces an event calls the listeners, in the order of their registration. While a thread
/// does that, it also delivers what others announce, who then do not wait; an event that a listener announces
/// follows the current one. No lock is held while a listener runs. All operations may be called from any
/// thread.
template <typename Listener>
class OrderedListeners {
public:
    /// The function that is called for every listener. What it has captured is destroyed when the event is
    /// over.
    using Event = std::function<void(Listener&)>;

    /// Returns false for null and for a listener that is there already.
    bool add(Listener* listener) {
        const std::lock_guard lock(m_mutex);
        if (!listener || contains(listener)) return false;
        m_listeners.push_back(listener);
        return true;
    }

    /// Returns false for a listener that is not there. Waits until the listener is not running any more, so
    /// that it may be destroyed; never call it under a lock that the listener takes. From inside a listener
    /// it returns at once.
    bool remove(Listener* listener) {
        std::unique_lock lock(m_mutex);
        if (std::erase(m_listeners, listener) == 0) return false;
        if (m_deliverer != std::this_thread::get_id())
            m_returned.wait(lock, [&] { return m_called != listener; });
        return true;
    }

    void announce(Event event) {
        std::unique_lock lock(m_mutex);
        m_events.push_back(std::move(event));
        if (m_deliverer != std::thread::id()) return;
        m_deliverer = std::this_thread::get_id();
        while (!m_events.empty()) {
            Event next = std::move(m_events.front());
            m_events.pop_front();
            for (Listener* const listener : std::vector(m_listeners))
                if (contains(listener)) call(next, listener, lock);
            lock.unlock();
            next = nullptr;
            lock.lock();
        }
        m_deliverer = {};
    }

private:
    bool contains(Listener* listener) const {
        return std::ranges::find(m_listeners, listener) != m_listeners.end();
    }

    /// One listener's failure must not keep the event from the others, nor end the thread that reports it.
    void call(const Event& event, Listener* listener, std::unique_lock<std::mutex>& lock) {
        m_called = listener;
        lock.unlock();
        guarded("a listener failed: ", [&] { event(*listener); });
        lock.lock();
        m_called = nullptr;
        m_returned.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_returned;
    std::vector<Listener*> m_listeners;
    std::deque<Event> m_events;
    std::thread::id m_deliverer;
    Listener* m_called = nullptr;
};
