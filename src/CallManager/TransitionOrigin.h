#pragma once

#include "CallManager/Call.h"

#include <utility>

namespace Corvex {

/// Where a call was before a transition, to go back there when the softphone refuses. Begins the transition:
/// an inserted call, whose earlier states nobody reported, leaves Idle.
class TransitionOrigin {
public:
    explicit TransitionOrigin(Call& call)
        : m_call(call), m_state(call.m_state), m_inserted(std::exchange(call.m_inserted, false)) {
        if (m_inserted) call.m_state = INTERNAL_CALL_STATE_IDLE;
    }

    eInternalCallState state() const { return m_state; }
    /// False when the call is over: the softphone ended it when it was asked.
    bool restore() const {
        if (m_call.m_state == INTERNAL_CALL_STATE_IDLE) return false;
        m_call.m_inserted = m_inserted;
        m_call.m_state = m_state;
        return true;
    }

private:
    Call& m_call;
    const eInternalCallState m_state;
    const bool m_inserted;
};

} // namespace Corvex
