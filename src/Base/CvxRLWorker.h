#pragma once

#include "Base/CvxRLThread.h"

#include <atomic>

/// A thread that takes one block at a time. `scheduleBlock` may be called from any thread, but not while
/// another is inside `join`.
class CvxRLWorker {
public:
    ~CvxRLWorker() { join(); }

    /// Returns false and runs nothing while the last block has not finished, and after `join`.
    bool scheduleBlock(CvxRLThread::Block block);
    /// Waits for the running block and ends the worker for good.
    void join();

private:
    enum class State { Idle, Busy, Stopped };

    std::atomic<State> m_state = State::Idle;
    CvxRLThread m_thread{"CvxRLWorkerThread"};
};
