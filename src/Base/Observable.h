#pragma once

#include "Base/Trace.h"

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <tuple>
#include <type_traits>
#include <vector>

namespace detail {

/// The calls of one listener that run right now, on any thread.
class ListenerCalls {
public:
    /// Marks a call of this thread as running, or returns false when the subscription has been cancelled.
    bool begin(const std::atomic<bool>& cancelled);
    void end();
    bool anyRunning();
    /// Waits for the running calls after a cancellation, 2 seconds at most. Returns at once when one of them
    /// runs on this thread.
    void waitForEnd();

private:
    std::mutex m_mutex;
    std::condition_variable m_ended;
    std::vector<std::thread::id> m_threads;
};

/// One subscription. Copies share its state, so that a cancellation reaches the fires that already run.
template <typename PointerT>
class ObservableCallback;

template <typename T>
class ObservableCallback<T*> {
public:
    explicit ObservableCallback(T* listener) : m_listener(listener) {}
    bool names(T* listener) const { return m_listener == listener; }
    T* lock() const { return m_listener; }

    std::shared_ptr<std::atomic<bool>> cancelled = std::make_shared<std::atomic<bool>>(false);
    std::shared_ptr<ListenerCalls> calls = std::make_shared<ListenerCalls>();

private:
    T* m_listener;
};

template <typename T>
class ObservableCallback<std::shared_ptr<T>> {
public:
    explicit ObservableCallback(const std::shared_ptr<T>& listener) : m_listener(listener) {}
    bool names(const std::shared_ptr<T>& listener) const {
        return !m_listener.owner_before(listener) && !listener.owner_before(m_listener);
    }
    std::shared_ptr<T> lock() const { return m_listener.lock(); }

    std::shared_ptr<std::atomic<bool>> cancelled = std::make_shared<std::atomic<bool>>(false);
    std::shared_ptr<ListenerCalls> calls = std::make_shared<ListenerCalls>();

private:
    std::weak_ptr<T> m_listener;
};

/// The listeners of one event source, called in the order of their subscription.
///
/// `T` is the listener interface. `PointerT` is `T*` (use `Observable<T>`; whoever subscribes keeps the
/// listener alive until it has cancelled) or `std::shared_ptr<T>` (the list keeps a weak pointer and skips
/// dead listeners).
///
/// All operations may be called from any thread, also from inside a listener's operation. No lock is held
/// while a listener runs. The owner destroys the list when nobody uses it any more.
template <typename T, typename PointerT>
class ObservableBase {
public:
    enum Result {
        RESULT_NULL_LISTENER = 0,
        RESULT_NOT_SUBSCRIBED = 1,
        RESULT_ALREADY_SUBSCRIBED = 2,
        RESULT_DONE = 4,
    };

    ObservableBase() = default;
    ObservableBase(const ObservableBase&) = delete;
    ObservableBase& operator=(const ObservableBase&) = delete;

    /// The listener is called from the next fire on.
    Result subscribe(PointerT listener) {
        FUNCLOG;
        if (!listener) return RESULT_NULL_LISTENER;
        const std::lock_guard lock(m_mutex);
        Entry* const entry = find(listener);
        if (!entry) {
            m_callbacks.emplace_back(listener);
            return RESULT_DONE;
        }
        if (!*entry->cancelled) return RESULT_ALREADY_SUBSCRIBED;
        Entry revived(listener);
        revived.calls = entry->calls; // a call that still runs must hold up the next cancellation too
        *entry = std::move(revived);
        return RESULT_DONE;
    }

    /// No call of the listener begins after this. Waits for calls that run on other threads, 2 seconds at
    /// most, so that the listener can be destroyed afterwards; from inside the listener's own call it returns
    /// at once. Never call it holding a lock that the listener takes.
    Result cancel_subscription(PointerT listener) {
        FUNCLOG;
        if (!listener) return RESULT_NULL_LISTENER;
        std::unique_lock lock(m_mutex);
        const Entry* const found = find(listener);
        if (!found) return RESULT_NOT_SUBSCRIBED;
        const Entry entry = *found;
        const bool wasCancelled = entry.cancelled->exchange(true);
        lock.unlock();
        entry.calls->waitForEnd();
        return wasCancelled ? RESULT_NOT_SUBSCRIBED : RESULT_DONE;
    }

    /// Calls the operation on every live listener, on this thread, with one copy of the values; results are
    /// dropped. An exception of a listener ends the fire and reaches the caller.
    template <typename U, typename Interface, typename... Args, typename... Values>
    void fire(U (Interface::*operation)(Args...), Values&&... values) {
        FUNCLOG;
        const std::tuple<std::decay_t<Args>...> arguments(std::forward<Values>(values)...);
        visit([&](auto& listener) {
            std::apply([&](const auto&... argument) { (listener.*operation)(argument...); }, arguments);
        });
    }

    /// Works like `fire`, but a listener that throws is logged and the next one is called.
    template <typename U, typename Interface, typename... Args, typename... Values>
    void fire_to_all(U (Interface::*operation)(Args...), Values&&... values) {
        FUNCLOG;
        const std::tuple<std::decay_t<Args>...> arguments(std::forward<Values>(values)...);
        visit([&](auto& listener) {
            try {
                std::apply([&](const auto&... argument) { (listener.*operation)(argument...); }, arguments);
            } catch (const std::exception& exception) {
                LOG_ERROR("a listener failed: %s", exception.what());
            } catch (...) {
                LOG_ERROR("a listener failed");
            }
        });
    }

    /// Works like `fire`, with a trace line of its own.
    template <typename U, typename Interface, typename... Args, typename... Values>
    void stable_fire(U (Interface::*operation)(Args...), Values&&... values) {
        FUNCLOG;
        fire(operation, std::forward<Values>(values)...);
    }

    /// Removes the cancelled entries; every fire ends with it. One whose listener still runs stays, so that a
    /// further cancellation finds it and waits.
    void cleanup() {
        FUNCLOG;
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_callbacks,
                      [](const Entry& entry) { return *entry.cancelled && !entry.calls->anyRunning(); });
    }

private:
    using Entry = ObservableCallback<PointerT>;

    struct EndOfCall {
        ListenerCalls& calls;
        ~EndOfCall() { calls.end(); }
    };

    template <typename Call>
    void visit(Call call) {
        for (const Entry& entry : snapshot()) {
            const auto listener = entry.lock();
            if (!listener || !entry.calls->begin(*entry.cancelled)) continue;
            const EndOfCall end{*entry.calls};
            call(*listener);
        }
        cleanup();
    }

    Entry* find(const PointerT& listener) {
        for (Entry& entry : m_callbacks)
            if (entry.names(listener)) return &entry;
        return nullptr;
    }
    std::vector<Entry> snapshot() const {
        const std::lock_guard lock(m_mutex);
        return m_callbacks;
    }

    std::vector<Entry> m_callbacks;
    mutable std::mutex m_mutex;
};

} // namespace detail

template <typename T>
class Observable : public detail::ObservableBase<T, T*> {};
