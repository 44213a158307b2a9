#pragma once

#include "Portico/Clock.h"

#include <cstdint>
#include <map>
#include <vector>

/// Keeps an attached device, and each device behind it, from holding up its callers again and again when it
/// leaves WQ questions unanswered. Devices are named by their route; that of the attached one is all zeros.
///
/// After the first such question, the next one waits only briefly: a device may lack an answer to one
/// question only. After a second one the device counts as silent. Questions then fail at once, except for a
/// brief one after each pause, until it sends anything. It has no lock.
class WQSilence {
public:
    using Route = std::vector<uint8_t>;

    /// Returns how long a question may wait for its answer: `full` as a rule, and nothing when it is not to
    /// be sent.
    Platform::Duration patience(const Route& route, Platform::Duration full) const;
    bool isSilent(const Route& route) const;

    void unanswered(const Route& route);
    void heard(const Route& route);

private:
    struct Target {
        int unanswered = 0; ///< questions since it was last heard
        Platform::TimePoint nextQuestion;
    };

    /// Returns null for a device that answers. One behind a silent device is as silent.
    const Target* find(const Route& route) const;

    std::map<Route, Target> m_targets;
};
