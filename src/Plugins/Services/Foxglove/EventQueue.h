#pragma once

#include <cstddef>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

/// Events that wait until a client polls for them. When nobody polls, the oldest are dropped. May be used
/// from any thread.
template <typename T>
class EventQueue {
public:
    void push(T event) {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(std::move(event));
        if (m_events.size() > kMost) m_events.pop_front();
    }

    /// Returns all events in the order of their arrival, and empties the queue.
    std::vector<T> takeAll() {
        const std::lock_guard lock(m_mutex);
        std::vector<T> events(std::make_move_iterator(m_events.begin()),
                              std::make_move_iterator(m_events.end()));
        m_events.clear();
        return events;
    }

private:
    static constexpr size_t kMost = 4096;

    std::mutex m_mutex;
    std::deque<T> m_events;
};
