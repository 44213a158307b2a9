#pragma once

#include "CallManager/Call.h"

#include <utility>

namespace Corvex {

/// Remembers a call's state before a transition, so that the call can go back to it when the softphone
/// refuses. The constructor sets an inserted call to Idle, because nobody reported its earlier states.
class TransitionOrigin {
public:
    explicit TransitionOrigin(Call& call)
        : m_call(call), m_state(call.m_state), m_inserted(std::exchange(call.m_inserted, false)) {
        if (m_inserted) call.m_state = INTERNAL_CALL_STATE_IDLE;
    }

    eInternalCallState state() const { return m_state; }
    /// Puts the call back into its earlier state. Returns false instead when the softphone has ended the call
    /// meanwhile.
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
