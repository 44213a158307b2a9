#include "CallManager/SoftphoneMute.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kLateAnswers = 1500ms; ///< a second for the softphone, and the rest for the way

} // namespace

void SoftphoneMute::told(bool muted, Platform::TimePoint now) {
    forgetUntil(now);
    m_lastTold = muted;
    (muted ? m_mutesUntil : m_opensUntil) = now + kLateAnswers;
    if (!m_unconfirmed.empty() && m_unconfirmed.back().muted == muted) return;
    m_unconfirmed.push_back({muted, now + kLateAnswers});
    m_doubtsEnd.reset();
}

bool SoftphoneMute::knows(bool muted, Platform::TimePoint now) const {
    const bool mayStillChange = m_lastTold != muted && now < (muted ? m_opensUntil : m_mutesUntil);
    return isMuted == muted && !mayStillChange;
}

bool SoftphoneMute::isWish(bool muted, Platform::TimePoint arrival) {
    forgetUntil(arrival);
    m_doubtsEnd.reset();
    const bool isWish = muted ? !confirmsMute(arrival) : !confirmsOpen(arrival);
    if (isWish || !muted || m_lastTold) isMuted = muted; // otherwise it opens in a moment
    return isWish;
}

bool SoftphoneMute::confirmsMute(Platform::TimePoint arrival) {
    const auto confirmed = std::ranges::find(m_unconfirmed, true, &Told::muted);
    if (confirmed != m_unconfirmed.end()) {
        m_unconfirmed.erase(m_unconfirmed.begin(), confirmed + 1);
        if (m_unconfirmed.empty()) m_opensUntil = {}; // That is done too.
    }
    return arrival < m_mutesUntil && (m_lastTold || !m_unconfirmed.empty());
}

bool SoftphoneMute::confirmsOpen(Platform::TimePoint arrival) {
    const bool confirms = !m_unconfirmed.empty() || arrival < m_opensUntil;
    if (!m_unconfirmed.empty() && !m_unconfirmed.front().muted) m_unconfirmed.pop_front();
    return confirms;
}

Platform::Duration SoftphoneMute::beginDoubt(Platform::TimePoint now) {
    m_doubtsEnd = now + kLateAnswers;
    return kLateAnswers;
}

bool SoftphoneMute::endDoubt(Platform::TimePoint now) {
    if (!m_doubtsEnd || now < *m_doubtsEnd) return false;
    m_doubtsEnd.reset();
    return true;
}

void SoftphoneMute::forgetUntil(Platform::TimePoint now) {
    std::erase_if(m_unconfirmed, [now](const Told& each) { return each.until <= now; });
}

} // namespace Corvex
