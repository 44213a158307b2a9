#include "Base/SerialQueue.h"

#include "Base/Guarded.h"

#include <future>
#include <pthread.h>

namespace Platform {

void setThreadName(const std::string& name) {
    constexpr size_t kLongestName = 15;
    pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
}

void endQueue(std::unique_ptr<SerialQueue> queue) {
    if (!queue || !queue->isCurrent()) return;
    queue->stop();
    std::thread([ended = std::move(queue)] {}).detach(); // no thread can join itself
}

SerialQueue::SerialQueue(const std::string& name)
    : m_thread([this, name] {
          if (!name.empty()) setThreadName(name);
          run();
      }) {}

SerialQueue::~SerialQueue() {
    stop();
}

bool SerialQueue::post(Task task) {
    {
        const std::lock_guard lock(m_mutex);
        if (m_stopping) return false;
        m_tasks.push_back(std::move(task));
    }
    m_changed.notify_one();
    return true;
}

bool SerialQueue::runAndWait(const Task& task) {
    if (isCurrent()) {
        task();
        return true;
    }
    std::packaged_task<void()> waited(task);
    std::future<void> done = waited.get_future();
    if (!post([&waited] { waited(); })) return false;
    done.get();
    return true;
}

void SerialQueue::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_stopping = true;
    }
    m_changed.notify_one();
    if (isCurrent()) return;
    const std::lock_guard lock(m_joinMutex);
    if (m_thread.joinable()) m_thread.join();
}

void SerialQueue::run() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_changed.wait(lock, [this] { return m_stopping || !m_tasks.empty(); });
        if (m_tasks.empty()) return;
        Task task = std::move(m_tasks.front());
        m_tasks.pop_front();
        lock.unlock();
        guarded("a queued task failed: ", task);
        task = nullptr;
        lock.lock();
    }
}

} // namespace Platform
