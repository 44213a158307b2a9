#pragma once

#include "Base/SerialQueue.h"

#include <atomic>
#include <memory>
#include <string>

/// A thread that runs blocks, one at a time in the order in which they came, until it is joined.
class CvxRLThread {
public:
    using Block = Platform::SerialQueue::Task;
    using RunLoop = Platform::SerialQueue;

    /// With an empty name the thread keeps the name of its program.
    explicit CvxRLThread(const std::string& name) : m_runLoop(std::make_unique<RunLoop>(name)) {}
    ~CvxRLThread() { join(); }
    CvxRLThread(const CvxRLThread&) = delete;
    CvxRLThread& operator=(const CvxRLThread&) = delete;

    /// Returns null once `join` has returned. The blocks that `join` waits for still get the run loop.
    RunLoop* getRunLoop() const { return m_runLoop.get(); }
    /// Ends the thread after the blocks that it was given. From inside a block it returns at once. Nobody may
    /// use the run loop any more.
    void join() {
        if (m_joining.exchange(true)) return;
        m_runLoop->stop();
        Platform::endQueue(std::move(m_runLoop));
    }

    /// Hands the block over and returns; on the run loop's own thread the block runs at once.
    static void asyncRunBlock(const Block& block, RunLoop& runLoop) {
        if (runLoop.isCurrent())
            block();
        else
            runLoop.post(block);
    }
    /// Returns when the block has run.
    static void syncRunBlock(const Block& block, RunLoop& runLoop) { runLoop.runAndWait(block); }

private:
    std::unique_ptr<RunLoop> m_runLoop;
    std::atomic<bool> m_joining = false;
};
