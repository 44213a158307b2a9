#include "CallManager/SoftphoneMute.h"

#include <algorithm>
#include <chrono>
#include <utility>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kAnswerTime = 1500ms; ///< a second for the softphone, and the rest for the way

} // namespace

void SoftphoneMute::beginCall() {
    if (m_answers == false) m_answers.reset();
}

void SoftphoneMute::endCalls() {
    // If it stays muted all the same, that is left to the user.
    if (std::exchange(m_isMutedHere, false)) shows = false;
    isMuted = false;
}

bool SoftphoneMute::mustBeTold(bool muted) const {
    const bool isBusy = m_unanswered && m_answers == true;
    return shows != muted && !isBusy;
}

void SoftphoneMute::told(bool muted, bool isHeld, Platform::TimePoint now) {
    if (shows) m_lastShown = *shows;
    shows.reset();
    const bool isAsBefore = m_lastShown == muted; // whether it has ignored what it was told or not
    if (!isHeld || isAsBefore) shows = muted;
    m_unanswered = muted;
    m_saidInstead.reset();
    m_toldAt[muted] = now;
    if (!muted) m_isMutedHere = false;
}

bool SoftphoneMute::isWish(bool muted, Platform::TimePoint arrival) {
    if (m_unanswered && arrival < *answerIsDue()) {
        if (muted == m_unanswered) {
            takeAnswer(arrival);
            return false;
        }
        const bool mayAnswerEarlierWord = arrival < m_toldAt[muted] + kAnswerTime;
        if (m_answers != false || mayAnswerEarlierWord) {
            m_saidInstead = muted;
            return false;
        }
    }
    m_unanswered.reset();
    if (shows == !muted) m_isMutedHere = muted; // otherwise it repeats what it was told
    shows = muted;
    // A click of the user can pass for its answer. Then it opens only after that.
    const bool opensLate = !muted && arrival < m_toldAt[false] + m_slowestAnswer * 3 / 2;
    return !opensLate;
}

void SoftphoneMute::takeAnswer(Platform::TimePoint arrival) {
    if (!m_saidInstead) m_answers = true; // otherwise these may be clicks of its user
    shows = m_unanswered;
    m_slowestAnswer = std::max(m_slowestAnswer, arrival - m_toldAt[*shows]);
    m_saidInstead.reset();
    m_unanswered.reset();
}

std::optional<Platform::TimePoint> SoftphoneMute::answerIsDue() const {
    if (!m_unanswered) return std::nullopt;
    return m_toldAt[*m_unanswered] + kAnswerTime;
}

bool SoftphoneMute::giveUpAnswer() {
    m_answers = false;
    m_unanswered.reset();
    if (m_saidInstead) shows = m_saidInstead;
    const bool hasUserMuted = m_saidInstead == true;
    if (hasUserMuted) isMuted = m_isMutedHere = true;
    return hasUserMuted;
}

} // namespace Corvex
