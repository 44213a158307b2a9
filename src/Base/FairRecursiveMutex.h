#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

/// A recursive mutex that serves the waiting threads in the order in which they came. With a
/// std::recursive_mutex, a thread that takes it again and again can keep all others out for seconds.
///
/// Use it for locks that are held long or that many threads ask for often. While threads are waiting, each
/// change of owner costs a thread switch.
class FairRecursiveMutex {
public:
    FairRecursiveMutex() = default;
    FairRecursiveMutex(const FairRecursiveMutex&) = delete;
    FairRecursiveMutex& operator=(const FairRecursiveMutex&) = delete;

    void lock();
    bool try_lock();
    void unlock();

private:
    struct Waiter {
        const std::thread::id thread = std::this_thread::get_id();
        std::condition_variable served;
    };

    bool takeNow(); ///< is called with `m_mutex` held

    std::mutex m_mutex; ///< guards the members below, and is held only briefly
    std::thread::id m_owner;
    int m_depth = 0;
    std::deque<Waiter*> m_waiters; ///< on their threads' stacks; empty while nobody owns the mutex
};
