#include "CallManager/HeldCalls.h"

#include <algorithm>

namespace Corvex {

void HeldCalls::add(const ptCall& call) {
    const std::lock_guard lock(m_mutex);
    if (std::ranges::find(m_calls, call) == m_calls.end()) m_calls.push_back(call);
}

void HeldCalls::remove(const ptCall& call) {
    const std::lock_guard lock(m_mutex);
    std::erase(m_calls, call);
}

int32_t HeldCalls::count() const {
    const std::lock_guard lock(m_mutex);
    return static_cast<int32_t>(m_calls.size());
}

std::vector<ptCall> HeldCalls::all() const {
    const std::lock_guard lock(m_mutex);
    return m_calls;
}

ptCall HeldCalls::oldest() const {
    const std::lock_guard lock(m_mutex);
    return m_calls.empty() ? nullptr : m_calls.front();
}

ptCall HeldCalls::takeOldest() {
    const std::lock_guard lock(m_mutex);
    if (m_calls.empty()) return nullptr;
    ptCall call = std::move(m_calls.front());
    m_calls.erase(m_calls.begin());
    return call;
}

} // namespace Corvex
