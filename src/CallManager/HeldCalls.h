#pragma once

#include "CallManager/Call.h"

#include <mutex>
#include <vector>

namespace Corvex {

/// The calls on hold, in the order in which they were held. May be used from any thread.
class HeldCalls {
public:
    void add(const ptCall& call); ///< does nothing when the call is there already
    void remove(const ptCall& call);
    int32_t count() const;
    std::vector<ptCall> all() const; ///< a copy, oldest first
    ptCall oldest() const;           ///< null when there is none
    ptCall takeOldest();

private:
    mutable std::mutex m_mutex;
    std::vector<ptCall> m_calls;
};

} // namespace Corvex
