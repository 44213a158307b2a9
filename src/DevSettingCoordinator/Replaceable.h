#pragma once

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

namespace DeviceSettings {

/// A pointer to a service that is not owned, and that may be replaced and then destroyed while other threads
/// use it. It may be used from any thread, and no lock is held while the service runs.
template <typename Service>
class Replaceable {
public:
    /// Returns once no other thread is inside a call of an earlier service, however long that takes.
    void replace(Service* service) {
        std::unique_lock lock(m_mutex);
        m_service = service;
        const unsigned generation = ++m_generation;
        m_callEnded.wait(lock, [&] {
            return std::ranges::none_of(m_calls, [&](const Call& call) {
                return call.generation < generation && call.thread != std::this_thread::get_id();
            });
        });
    }

    /// Calls `action` with the service, if there is one.
    template <typename Action>
    void use(Action action) {
        std::unique_lock lock(m_mutex);
        Service* const service = m_service;
        if (!service) return;
        const EndOfCall end{*this, m_calls.insert(m_calls.end(), {m_generation, std::this_thread::get_id()})};
        lock.unlock();
        action(*service);
    }

private:
    struct Call {
        unsigned generation;
        std::thread::id thread;
    };

    struct EndOfCall {
        Replaceable& owner;
        typename std::list<Call>::iterator call;
        ~EndOfCall() {
            const std::lock_guard lock(owner.m_mutex);
            owner.m_calls.erase(call);
            owner.m_callEnded.notify_all();
        }
    };

    std::mutex m_mutex;
    std::condition_variable m_callEnded;
    Service* m_service = nullptr;
    unsigned m_generation = 0;
    std::list<Call> m_calls;
};

} // namespace DeviceSettings
