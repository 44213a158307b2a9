#pragma once

#include "Base/BlockingQueue.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

/// One worker of an executor: a thread that takes tasks from the queue until one of them returns true.
class ExecutorTask {
public:
    /// Queue and flag outlive the thread.
    ExecutorTask(Corvex::BlockingQueue<std::function<bool()>>& queue, const std::atomic<bool>& paused);
    /// Waits for the thread's end.
    void Stop();

private:
    static void Run(Corvex::BlockingQueue<std::function<bool()>>& queue, const std::atomic<bool>& paused);

    std::thread m_thread;
};

/// A pool with a fixed number of threads that take tasks from one queue. A task that throws is logged.
/// `Start` and `Stop` are called by one thread at a time; the rest may be called from any thread.
class Executor {
public:
    explicit Executor(int workerCount);
    ~Executor() { Stop(); }
    Executor(const Executor&) = delete;
    Executor& operator=(const Executor&) = delete;

    /// Starts the workers, which also run the tasks that were queued before. A running executor is stopped
    /// first.
    void Start();
    /// Waits until everything queued so far has run and all workers have ended. Never call it from a task.
    void Stop();
    void AddTask(std::function<void()> task);
    /// Drops the queued tasks and holds the workers back until `Continue`. A worker that already waits for
    /// work still runs one new task. Has no effect during `Stop`.
    void Pause();
    void Continue();

private:
    static std::function<bool()> funcWrap(std::function<void()> function, bool result);

    const int m_workerCount;
    Corvex::BlockingQueue<std::function<bool()>> m_queue;
    std::vector<ExecutorTask> m_workers;
    std::atomic<bool> m_paused{false};
    std::mutex m_stateMutex; // guards m_stopping, and keeps Pause and the stop tasks apart
    bool m_stopping = false;
};
