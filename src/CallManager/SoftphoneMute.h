#pragma once

#include "Portico/Clock.h"

#include <optional>

namespace Corvex {

/// What a softphone shows as its mute, and what it was told and has not answered yet.
///
/// Many softphones answer by saying the new state, up to a second later, and in the same words they report a
/// click of their user. So such a softphone is told one thing at a time: what it says until its answer is due
/// is its answer. Other softphones answer nothing. Whether this one does shows with the first mute. The call
/// manager's main lock guards the object.
class SoftphoneMute {
public:
    std::optional<bool> shows = false; ///< unknown when it may have ignored what it was told
    bool isMuted = false;              ///< by its user, here or at the headset, until its last call ends

    /// It may report its own state with a new call, even if it answers nothing.
    void beginCall();
    /// Its last call has ended. Most softphones open their microphone then.
    void endCalls();
    /// Returns false when it knows, or when it is told later, since it has not answered yet.
    bool mustBeTold(bool muted) const;
    /// Some softphones ignore what concerns a held call.
    void told(bool muted, bool isHeld, Platform::TimePoint now);
    /// It says that it is muted or open. Returns whether that is a wish of its user.
    bool isWish(bool muted, Platform::TimePoint arrival);

    std::optional<Platform::TimePoint> answerIsDue() const;
    /// Runs when the answer is due. Returns whether its user has muted it since it was told to open.
    bool giveUpAnswer();

private:
    void takeAnswer(Platform::TimePoint arrival);

    bool m_lastShown = false;          ///< before it was told what it may have ignored
    std::optional<bool> m_unanswered;  ///< what it was told last
    std::optional<bool> m_saidInstead; ///< its last word since then, if that was no answer
    std::optional<bool> m_answers;     ///< unknown at first
    bool m_isMutedHere = false;        ///< by a click of its user, not by the headset
    Platform::TimePoint m_toldAt[2]{}; ///< when it was last told to open, and to mute
    Platform::Duration m_slowestAnswer{};
};

} // namespace Corvex
