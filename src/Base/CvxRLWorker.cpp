#include "Base/CvxRLWorker.h"

bool CvxRLWorker::scheduleBlock(CvxRLThread::Block block) {
    State expected = State::Idle;
    if (!m_state.compare_exchange_strong(expected, State::Busy)) return false;
    const auto run = [this, block = std::move(block)] {
        // The worker becomes idle again even when the block throws. One that was stopped meanwhile stays
        // stopped.
        struct End {
            ~End() {
                State busy = State::Busy;
                state.compare_exchange_strong(busy, State::Idle);
            }
            std::atomic<State>& state;
        } const end{m_state};
        block();
    };
    CvxRLThread::asyncRunBlock(run, *m_thread.getRunLoop());
    return true;
}

void CvxRLWorker::join() {
    m_state = State::Stopped;
    m_thread.join();
}
