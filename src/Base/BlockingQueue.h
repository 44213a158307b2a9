#pragma once

#include "Base/Trace.h"

#include <condition_variable>
#include <list>
#include <mutex>

namespace Corvex {

/// An unbounded first-in-first-out queue between threads. Any number of threads may add and take.
/// It has no closed state: to end a consumer, enqueue an item that it recognises, join it, then destroy the
/// queue.
template <typename T>
class BlockingQueue {
public:
    BlockingQueue() { FUNCLOG; }
    BlockingQueue(const BlockingQueue&) = delete;
    BlockingQueue& operator=(const BlockingQueue&) = delete;

    void Enqueue(const T& item) {
        FUNCLOG;
        std::list<T> added{item};
        {
            const std::lock_guard lock(m_mutex);
            m_items.splice(m_items.end(), added);
        }
        m_notEmpty.notify_all();
    }

    /// Takes the oldest item; waits, without limit, while there is none.
    void Dequeue(T& out) {
        FUNCLOG;
        std::unique_lock lock(m_mutex);
        m_notEmpty.wait(lock, [this] { return !m_items.empty(); });
        takeFront(lock, out);
    }

    /// Waits, without limit, until there is an item, and leaves it there. Another consumer may take it first.
    void WaitForItem() {
        std::unique_lock lock(m_mutex);
        m_notEmpty.wait(lock, [this] { return !m_items.empty(); });
    }

    /// Returns false at once, and leaves `out` alone, when the queue is empty.
    bool DequeueNonblocking(T& out) {
        FUNCLOG;
        std::unique_lock lock(m_mutex);
        if (m_items.empty()) return false;
        takeFront(lock, out);
        return true;
    }

    /// A copy of all queued items, oldest first.
    std::list<T> GetItems() const {
        FUNCLOG;
        const std::lock_guard lock(m_mutex);
        return m_items;
    }

    int getCount() const {
        FUNCLOG;
        const std::lock_guard lock(m_mutex);
        return static_cast<int>(m_items.size());
    }

    /// Removes every queued item that equals `item`.
    void Remove(const T& item) {
        FUNCLOG;
        std::list<T> removed;
        const std::lock_guard lock(m_mutex);
        for (auto next = m_items.begin(); next != m_items.end();) {
            const auto current = next++;
            if (*current == item) removed.splice(removed.end(), m_items, current);
        }
    }

    void Clear() {
        FUNCLOG;
        std::list<T> removed;
        const std::lock_guard lock(m_mutex);
        removed.swap(m_items);
    }

private:
    // Items are destroyed and assigned outside the lock everywhere: that may run code of the caller.
    void takeFront(std::unique_lock<std::mutex>& lock, T& out) {
        std::list<T> taken;
        taken.splice(taken.end(), m_items, m_items.begin());
        lock.unlock();
        out = std::move(taken.front());
    }

    std::list<T> m_items;
    mutable std::mutex m_mutex;
    std::condition_variable m_notEmpty;
};

} // namespace Corvex
