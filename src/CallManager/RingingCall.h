#pragma once

#include "CallManager/Call.h"

#include <condition_variable>
#include <mutex>

namespace Corvex {

/// The call that rings on the devices, if there is one. Calls ring one after another: the ringing thread
/// waits here until it may ring the next. May be used from any thread.
class RingingCall {
public:
    ptCall get() const;
    void set(const ptCall& call);
    /// Clears it if it is this call. Then the next call may ring.
    void clear(const ptCall& call);
    /// Clears it and returns what it was. Then the next call may ring.
    ptCall take();
    /// Works like `take`, but the ringing thread waits on until `letNextRing`.
    ptCall takeForNow();
    void letNextRing();
    void waitUntilNone();

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_cleared;
    ptCall m_call;
};

} // namespace Corvex
