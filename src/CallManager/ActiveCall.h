#pragma once

#include "CallManager/Call.h"

#include <memory>
#include <mutex>

namespace Corvex {

/// The call on which the user talks, if there is one. May be used from any thread; its lock is held only
/// while the pointer is read or replaced.
class ActiveCall {
public:
    /// Forgets a call that has ended.
    ptCall get() {
        const std::lock_guard lock(m_mutex);
        if (m_call && m_call->m_state == INTERNAL_CALL_STATE_IDLE) m_call.reset();
        return m_call;
    }
    void set(const ptCall& call) {
        const std::lock_guard lock(m_mutex);
        m_call = call;
    }
    /// Returns the call that is active afterwards.
    ptCall setIfNone(const ptCall& call) {
        const std::lock_guard lock(m_mutex);
        if (!m_call) m_call = call;
        return m_call;
    }
    /// Does nothing when another call is active.
    void clear(const ptCall& call) {
        const std::lock_guard lock(m_mutex);
        if (m_call == call) m_call.reset();
    }

private:
    std::mutex m_mutex;
    ptCall m_call;
};

} // namespace Corvex
