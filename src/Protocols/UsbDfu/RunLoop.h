#pragma once

#include "Base/SerialQueue.h"
#include "Base/Timer.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>

namespace xj {

/// Calls that run on a queue, in their order. Without a queue, and on the queue's own thread, they run at
/// once. Any thread may call. The queue must outlive the object, whose destructor waits for the pending
/// calls.
class RunLoopCall {
public:
    explicit RunLoopCall(Platform::SerialQueue* runLoop) : m_runLoop(runLoop) {}
    virtual ~RunLoopCall() { wait(); }

    Platform::SerialQueue* runLoop() const { return m_runLoop; }
    /// `setRunLoop` and `clearRunLoop` first wait for the pending calls.
    void setRunLoop(Platform::SerialQueue* runLoop);
    void clearRunLoop() { setRunLoop(nullptr); }

    void async(std::function<void()> function);
    /// Waits for the result.
    template <typename Function>
    auto call(Function function) {
        const auto task = std::make_shared<std::packaged_task<decltype(function())()>>(std::move(function));
        auto result = task->get_future();
        async([task] { (*task)(); });
        wait();
        return result.get();
    }
    /// Waits until the calls made so far have ended.
    void wait() const;
    bool hasPendingCalls() const { return m_pending != 0; }

private:
    std::atomic<Platform::SerialQueue*> m_runLoop;
    std::atomic<int> m_pending = 0;
};

/// A RunLoopCall with a thread of its own. Destroy it from another thread.
class RunLoopThread : public RunLoopCall {
public:
    explicit RunLoopThread(const std::string& name) : RunLoopCall(nullptr), m_queue(name) {
        setRunLoop(&m_queue);
    }
    ~RunLoopThread() override { clearRunLoop(); }

private:
    Platform::SerialQueue m_queue;
};

/// Posts calls to a queue for an owner that may end before they run. Nobody waits for the queue, so that its
/// thread may join the one that posts. The queue must outlive the object.
class PostedCalls {
public:
    explicit PostedCalls(Platform::SerialQueue& runLoop) : m_runLoop(runLoop) {}
    ~PostedCalls() { end(); }

    void post(std::function<void()> function);
    /// No call begins afterwards. It waits for one that runs on another thread.
    void end();

private:
    struct Gate {
        std::recursive_mutex mutex; ///< held during a call
        bool isOpen = true;
    };

    Platform::SerialQueue& m_runLoop;
    const std::shared_ptr<Gate> m_gate = std::make_shared<Gate>();
};

/// Calls a function on a queue later, or again and again. Each start replaces the last one. Only one thread
/// may use it at a time.
class RunLoopTimer {
public:
    using Callback = std::function<void()>;

    explicit RunLoopTimer(Platform::SerialQueue& runLoop) : m_runLoop(runLoop) {}
    ~RunLoopTimer() { cancel(); }

    void schedule(Callback callback, std::chrono::system_clock::time_point date);
    void delay(Callback callback, double seconds) { start(std::move(callback), seconds, false); }
    void repeat(Callback callback, double seconds) { start(std::move(callback), seconds, seconds > 0); }
    void cancel();

private:
    void start(Callback callback, double seconds, bool repeats);

    Platform::SerialQueue& m_runLoop;
    std::unique_ptr<PostedCalls> m_calls;
    Corvex::Timer m_timer{"RunLoopTimer"};
};

} // namespace xj
