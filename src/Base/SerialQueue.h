#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace Platform {

/// One thread that runs posted tasks one at a time, in the order of their posting.
/// All operations but the destructor may be called from any thread, also from inside a task.
class SerialQueue {
public:
    using Task = std::function<void()>;

    /// `name` is the thread's name; Linux shows its first 15 characters. Without one it keeps the program's.
    explicit SerialQueue(const std::string& name);
    /// Runs what is queued already, then ends the thread. Never call it under a lock that a task takes.
    ~SerialQueue();
    SerialQueue(const SerialQueue&) = delete;
    SerialQueue& operator=(const SerialQueue&) = delete;

    /// Queues the task and returns at once. A task that throws is logged and the next one runs.
    /// Returns false, and drops the task, once the queue is ending.
    bool post(Task task);
    /// Runs the task after all earlier ones and waits for its end; exceptions reach the caller.
    /// On the queue's own thread it runs at once. Returns false when the queue is ending.
    bool runAndWait(const Task& task);
    /// Ends the queue after the tasks queued so far and joins its thread; later posts are refused.
    /// From inside a task it only marks the end.
    void stop();
    bool isCurrent() const { return std::this_thread::get_id() == m_thread.get_id(); }

private:
    void run();

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<Task> m_tasks;
    bool m_stopping = false;
    std::mutex m_joinMutex;
    std::thread m_thread;
};

/// Destroys a queue, and may be called from one of that queue's own tasks. In that case it returns at once,
/// and the queue is destroyed after its remaining tasks.
void endQueue(std::unique_ptr<SerialQueue> queue);

/// Names the calling thread, cut to what Linux takes.
void setThreadName(const std::string& name);

} // namespace Platform
