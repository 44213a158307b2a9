#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

/// A recursive mutex that serves the waiting threads in the order in which they came. Of a
/// std::recursive_mutex a thread that takes it again and again can keep all others out for seconds.
///
/// For locks that are held long or asked for often from many sides; when threads wait, each change of hands
/// costs a switch of threads.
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

    bool takeNow(); ///< with `m_mutex` held

    std::mutex m_mutex; ///< guards the others, for moments only
    std::thread::id m_owner;
    int m_depth = 0;
    std::deque<Waiter*> m_waiters; ///< on their threads' stacks; empty while nobody owns the mutex
};
