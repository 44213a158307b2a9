#pragma once

#include "Portico/Clock.h"

#include <deque>
#include <optional>

namespace Corvex {

/// What a softphone last said of its mute or was told, and what it may still answer to that.
///
/// Many softphones confirm what they were told, in order, but up to a second later. The user may have decided
/// anew since, so a confirmation is no wish. Other softphones confirm nothing. The call manager's main lock
/// guards the object.
class SoftphoneMute {
public:
    bool isMuted = false;
    bool wantsMute = false; ///< It said "muted" while the user talked on another softphone.

    void told(bool muted, Platform::TimePoint now);
    /// Whether it need not be told. It may still do late what it was told before its user decided.
    bool knows(bool muted, Platform::TimePoint now) const;
    /// It says that it is muted or open. Returns false when it may only confirm what it was told.
    bool isWish(bool muted, Platform::TimePoint arrival);

    /// It said "muted" while its headset is open. Either it confirms an earlier mute late and opens in a
    /// moment, or its user has muted it. Only time tells. Returns how long.
    Platform::Duration beginDoubt(Platform::TimePoint now);
    /// Returns true when the time is up, and it has neither opened nor been told anything new.
    bool endDoubt(Platform::TimePoint now);

private:
    struct Told {
        bool muted;
        Platform::TimePoint until; ///< It confirms this until then, or never.
    };
    bool confirmsMute(Platform::TimePoint arrival);
    bool confirmsOpen(Platform::TimePoint arrival);
    void forgetUntil(Platform::TimePoint now);

    bool m_lastTold = false;
    /// Until then it may still do what it was told last of each. A click of its user can look like a
    /// confirmation, so this holds even when nothing is unconfirmed.
    Platform::TimePoint m_mutesUntil{}, m_opensUntil{};
    std::deque<Told> m_unconfirmed; ///< oldest first; no two neighbours are equal
    std::optional<Platform::TimePoint> m_doubtsEnd;
};

} // namespace Corvex
