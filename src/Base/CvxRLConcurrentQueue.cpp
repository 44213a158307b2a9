#include "Base/CvxRLConcurrentQueue.h"

#include <memory>

void CvxRLConcurrentQueue::scheduleBlock(const CvxRLThread::Block& block) {
    const std::lock_guard lock(m_mutex);
    for (const std::unique_ptr<CvxRLWorker>& worker : m_workers)
        if (worker->scheduleBlock(block)) return;
    m_workers.push_back(std::make_unique<CvxRLWorker>());
    m_workers.back()->scheduleBlock(block);
}

void CvxRLConcurrentQueue::waitTillComplete() {
    std::vector<std::unique_ptr<CvxRLWorker>> ended;
    {
        const std::lock_guard lock(m_mutex);
        ended.swap(m_workers);
    }
    for (const std::unique_ptr<CvxRLWorker>& worker : ended)
        worker->join();
}
