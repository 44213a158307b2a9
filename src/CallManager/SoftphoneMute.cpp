#include "CallManager/SoftphoneMute.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kAnswerTime = 1500ms; ///< a second for the softphone, and the rest for the way

} // namespace

void SoftphoneMute::beginCall() {
    if (m_answers == false) m_answers.reset();
}

bool SoftphoneMute::mustBeTold(bool muted) const {
    const bool isBusy = m_unanswered && m_answers == true;
    return isMuted != muted && !isBusy;
}

void SoftphoneMute::told(bool muted, Platform::TimePoint now) {
    m_unanswered = {muted, now};
    m_saidInstead.reset();
    if (!muted) m_toldToOpen = now;
}

bool SoftphoneMute::isWish(bool muted, Platform::TimePoint arrival) {
    if (m_unanswered && arrival < *answerIsDue()) {
        if (muted == m_unanswered->muted) {
            takeAnswer(arrival);
            return false;
        }
        if (m_answers != false) {
            m_saidInstead = muted;
            return false;
        }
    }
    m_unanswered.reset();
    isMuted = muted;
    // A click of the user can pass for its answer. Then it opens only after that.
    const bool opensLate = !muted && arrival < m_toldToOpen + m_slowestAnswer * 3 / 2;
    return !opensLate;
}

void SoftphoneMute::takeAnswer(Platform::TimePoint arrival) {
    if (!m_saidInstead) m_answers = true; // otherwise these may be clicks of its user
    m_slowestAnswer = std::max(m_slowestAnswer, arrival - m_unanswered->time);
    isMuted = m_unanswered->muted;
    m_saidInstead.reset();
    m_unanswered.reset();
}

std::optional<Platform::TimePoint> SoftphoneMute::answerIsDue() const {
    if (!m_unanswered) return std::nullopt;
    return m_unanswered->time + kAnswerTime;
}

bool SoftphoneMute::giveUpAnswer() {
    m_answers = false;
    m_unanswered.reset();
    if (m_saidInstead) isMuted = *m_saidInstead;
    return m_saidInstead == true;
}

} // namespace Corvex
