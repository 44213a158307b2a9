#include "CallManager/RingingCall.h"

#include <utility>

namespace Corvex {

ptCall RingingCall::get() const {
    const std::lock_guard lock(m_mutex);
    return m_call;
}

void RingingCall::set(const ptCall& call) {
    const std::lock_guard lock(m_mutex);
    m_call = call;
}

void RingingCall::clear(const ptCall& call) {
    {
        const std::lock_guard lock(m_mutex);
        if (!m_call || m_call != call) return;
        m_call.reset();
    }
    letNextRing();
}

ptCall RingingCall::take() {
    ptCall call = takeForNow();
    if (call) letNextRing();
    return call;
}

ptCall RingingCall::takeForNow() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_call, nullptr);
}

void RingingCall::letNextRing() {
    m_cleared.notify_all();
}

void RingingCall::waitUntilNone() {
    std::unique_lock lock(m_mutex);
    m_cleared.wait(lock, [this] { return !m_call; });
}

} // namespace Corvex
