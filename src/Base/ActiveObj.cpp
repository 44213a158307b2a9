#include "Base/ActiveObj.h"

#include "Base/BlockingQueue.h"
#include "Base/Guarded.h"

#include <mutex>

namespace {

using WorkQueue = Corvex::BlockingQueue<std::function<void()>>;

/// A worker cannot wait for itself; it then ends after the function that destroys its owner.
void joinOrLeave(std::thread& worker) {
    if (worker.get_id() == std::this_thread::get_id())
        worker.detach();
    else
        worker.join();
}

} // namespace

struct ActiveObj::State {
    WorkQueue queue;
    bool done = false; // touched by the worker only
};

ActiveObj::ActiveObj()
    : m_state(std::make_shared<State>()), m_worker([state = m_state] { Worker(*state); }) {}

ActiveObj::~ActiveObj() {
    if (m_worker.get_id() == std::this_thread::get_id())
        m_state->done = true;
    else
        m_state->queue.Enqueue([&done = m_state->done] { done = true; });
    joinOrLeave(m_worker);
}

void ActiveObj::Enqueue(const std::function<void()>& work) {
    m_state->queue.Enqueue(work);
}

void ActiveObj::Worker(State& state) {
    while (!state.done) {
        std::function<void()> work;
        state.queue.Dequeue(work);
        guarded("posted work failed: ", work);
    }
}

struct ActiveObjExt::State {
    WorkQueue queue;
    std::mutex mutex; // guards the flags; never held while work runs
    bool exit = false;
    bool flushing = false;
    bool busy = false;
};

ActiveObjExt::ActiveObjExt()
    : m_state(std::make_shared<State>()), m_worker([state = m_state] { Worker(*state); }) {}

ActiveObjExt::~ActiveObjExt() {
    Exit();
    joinOrLeave(m_worker);
}

void ActiveObjExt::Enqueue(const std::function<void()>& work) {
    m_state->queue.Enqueue(work);
}

void ActiveObjExt::Exit() {
    const std::lock_guard lock(m_state->mutex);
    m_state->exit = true;
    m_state->queue.Enqueue([] {}); // wakes a worker that waits
}

void ActiveObjExt::Flush(bool flush) {
    {
        const std::lock_guard lock(m_state->mutex);
        m_state->flushing = flush;
    }
    if (flush) m_state->queue.Clear();
}

bool ActiveObjExt::IsBusy() const {
    const std::lock_guard lock(m_state->mutex);
    return m_state->busy;
}

void ActiveObjExt::Worker(State& state) {
    std::unique_lock lock(state.mutex);
    while (!state.exit) {
        state.busy = false;
        lock.unlock();
        std::function<void()> work;
        state.queue.Dequeue(work);
        lock.lock();
        if (state.exit || state.flushing) {
            lock.unlock();
            work = nullptr; // what it holds is destroyed without the lock
            lock.lock();
            continue;
        }
        state.busy = true;
        lock.unlock();
        guarded("posted work failed: ", work);
        work = nullptr;
        lock.lock();
    }
}
