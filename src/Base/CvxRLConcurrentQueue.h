#pragma once

#include "Base/CvxRLWorker.h"

#include <memory>
#include <mutex>
#include <vector>

/// Runs every block at once: on the first worker that is idle, or on a new one. The workers stay until
/// `waitTillComplete`. All operations may be called from any thread, but never call `waitTillComplete` or the
/// destructor from inside a block.
class CvxRLConcurrentQueue {
public:
    ~CvxRLConcurrentQueue() { waitTillComplete(); }

    void scheduleBlock(const CvxRLThread::Block& block);
    /// Waits for all blocks and ends the workers; the queue can be used again.
    void waitTillComplete();

private:
    std::mutex m_mutex;
    std::vector<std::unique_ptr<CvxRLWorker>> m_workers;
};
