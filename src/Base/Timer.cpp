#include "Base/Timer.h"

#include "Base/Alarm.h"
#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <thread>

namespace Corvex {

std::int64_t periodic_timer_function::identity(std::int64_t milliseconds) {
    return milliseconds;
}

namespace {

/// 100 years; much more would overflow the clock.
constexpr Timer::duration_int kLongestInterval = 100LL * 365 * 24 * 60 * 60 * 1000;

} // namespace

struct Timer::State {
    explicit State(std::string timerName) : name(std::move(timerName)) {}

    const std::string name;

    // Guards all that follows. Never held while the callback runs or a running thread is joined.
    std::mutex mutex;
    std::thread worker;
    bool running = false;  // from the start until the worker has nothing more to do
    bool stopping = false; // a thread joins the worker
    bool periodic = false;
    bool restart = false; // `Reset` was called in a one-shot callback
    duration_int interval = 0;
    std::function<void()> callback;
    std::function<duration_int(duration_int)> next;
    std::optional<Platform::Alarm> alarm;

    void arm() { alarm->set(std::chrono::milliseconds(std::min(interval, kLongestInterval))); }
    bool isWorker() const { return worker.get_id() == std::this_thread::get_id(); }
    /// Whether another thread is inside `Stop`; then the operation that asks has no effect.
    bool isBusy() const {
        if (stopping) LOG_DEBUG("Thread: " + name + ": unable to acquire lock");
        return stopping;
    }

    void run();
    void handleExpiry();
    void setNextInterval();
    bool armAgain();
};

void Timer::State::run() {
    FUNCLOG;
    Platform::setThreadName(name);
    LOG_DEBUG("Thread: " + name);
    do {
        alarm->wait();
        {
            const std::lock_guard lock(mutex);
            if (stopping) break;
        }
        handleExpiry();
    } while (armAgain());
    const std::lock_guard lock(mutex);
    running = false;
}

void Timer::State::handleExpiry() {
    FUNCLOG;
    guarded(("the callback of timer " + name + " failed: ").c_str(), [this] {
        callback();
        setNextInterval();
    });
}

void Timer::State::setNextInterval() {
    std::unique_lock lock(mutex);
    if (!periodic) return;
    const duration_int current = interval;
    lock.unlock();
    const duration_int following = next(current);
    lock.lock();
    interval = following;
}

bool Timer::State::armAgain() {
    const std::lock_guard lock(mutex);
    if (!periodic && !restart) return false;
    restart = false;
    arm();
    return true;
}

Timer::Timer(std::string name) : m_state(std::make_shared<State>(std::move(name))) {
    FUNCLOG;
}

Timer::~Timer() {
    FUNCLOG;
    Stop();
    // A worker is left only when the callback itself destroys the timer. It then ends on its own, and keeps
    // the shared state alive until then.
    if (m_state->worker.joinable()) m_state->worker.detach();
}

void Timer::StartOnce(std::function<void()> callback, duration_int milliseconds) {
    FUNCLOG;
    start(std::move(callback), milliseconds, false, periodic_timer_function::identity);
}

void Timer::StartPeriodically(std::function<void()> callback, duration_int milliseconds,
                              std::function<duration_int(duration_int)> next) {
    FUNCLOG;
    start(std::move(callback), milliseconds, true, std::move(next));
}

void Timer::start(std::function<void()> callback, duration_int milliseconds, bool periodic,
                  std::function<duration_int(duration_int)> next) {
    FUNCLOG;
    State& state = *m_state;
    const std::lock_guard lock(state.mutex);
    if (state.isBusy() || state.running || milliseconds < 0) return;
    if (state.worker.joinable()) state.worker.join(); // it has ended already
    if (!state.alarm) state.alarm.emplace();

    state.callback.swap(callback); // the old one is destroyed without the lock
    state.interval = milliseconds;
    state.periodic = periodic;
    state.restart = false;
    state.next.swap(next);
    state.arm();
    state.worker = std::thread([shared = m_state] { shared->run(); });
    state.running = true;
}

void Timer::Stop() {
    FUNCLOG;
    State& state = *m_state;
    std::unique_lock lock(state.mutex);
    if (state.isBusy()) return;
    state.interval = 0;
    state.restart = false;
    state.periodic = false;
    if (!state.worker.joinable() || state.isWorker()) return;

    state.stopping = true;
    state.alarm->set({});
    std::thread worker = std::move(state.worker);
    lock.unlock();
    LOG_DEBUG("joining...");
    worker.join();
    lock.lock();
    state.stopping = false;
}

bool Timer::IsRunning() const {
    FUNCLOG;
    const std::lock_guard lock(m_state->mutex);
    return m_state->isBusy() || m_state->running;
}

void Timer::Reset(duration_int milliseconds) {
    FUNCLOG;
    State& state = *m_state;
    const std::lock_guard lock(state.mutex);
    if (state.isBusy() || !state.isWorker() || state.restart || state.periodic || milliseconds < 0) return;
    if (milliseconds != 0) state.interval = milliseconds;
    state.restart = true;
}

} // namespace Corvex
