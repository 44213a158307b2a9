#include "Base/Executor.h"

#include "Base/Guarded.h"
#include "Portico/Clock.h"

#include <chrono>

ExecutorTask::ExecutorTask(Corvex::BlockingQueue<std::function<bool()>>& queue,
                           const std::atomic<bool>& paused)
    : m_thread([&queue, &paused] { Run(queue, paused); }) {
    FUNCLOG;
}

void ExecutorTask::Stop() {
    FUNCLOG;
    if (m_thread.joinable()) m_thread.join();
}

void ExecutorTask::Run(Corvex::BlockingQueue<std::function<bool()>>& queue, const std::atomic<bool>& paused) {
    FUNCLOG;
    for (bool isLast = false; !isLast;) {
        while (paused)
            Platform::sleepFor(std::chrono::milliseconds(500));
        std::function<bool()> task;
        queue.Dequeue(task);
        isLast = guarded("a task failed: ", false, task);
    }
}

Executor::Executor(int workerCount) : m_workerCount(workerCount) {
    FUNCLOG;
}

void Executor::Start() {
    FUNCLOG;
    Stop();
    for (int worker = 0; worker < m_workerCount; ++worker)
        m_workers.emplace_back(m_queue, m_paused);
}

void Executor::Stop() {
    FUNCLOG;
    {
        // From here on no pause can drop the stop tasks, which would keep the workers waiting for ever.
        const std::lock_guard lock(m_stateMutex);
        m_stopping = true;
        m_paused = false;
        const std::function<bool()> stop = funcWrap([] {}, true);
        for (size_t worker = 0; worker < m_workers.size(); ++worker)
            m_queue.Enqueue(stop);
    }
    for (ExecutorTask& worker : m_workers)
        worker.Stop();
    m_workers.clear();
    const std::lock_guard lock(m_stateMutex);
    m_stopping = false;
}

void Executor::AddTask(std::function<void()> task) {
    FUNCLOG;
    m_queue.Enqueue(funcWrap(std::move(task), false));
}

void Executor::Pause() {
    const std::lock_guard lock(m_stateMutex);
    if (m_stopping) return;
    m_paused = true;
    m_queue.Clear();
}

void Executor::Continue() {
    m_paused = false;
}

std::function<bool()> Executor::funcWrap(std::function<void()> function, bool result) {
    return [function = std::move(function), result] {
        function();
        return result;
    };
}
