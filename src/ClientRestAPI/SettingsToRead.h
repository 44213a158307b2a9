#pragma once

#include "Api/Settings/DeviceSettingDefs.h"

#include <deque>
#include <map>
#include <optional>
#include <set>

namespace LocalApi {

/// The settings of one device that are still to be read, in their order. A question without an answer may
/// mean that the device is silent or that it never answers this one, so it is asked again after the others.
/// When it goes unanswered once more although the device has answered others, the setting is left out for
/// good. For one thread.
class SettingsToRead {
public:
    SettingsToRead() { restart(); }

    void restart() {
        m_ids.clear();
        for (int number = 0; number < SETTING_NONE; ++number)
            if (const auto id = static_cast<NDevSettingId>(number); !m_leftOut.contains(id))
                m_ids.push_back(id);
    }

    /// Returns nothing once all have been read.
    std::optional<NDevSettingId> next() const {
        return m_ids.empty() ? std::nullopt : std::optional(m_ids.front());
    }

    /// These tell what became of the question for `next`.
    void answered() {
        ++m_answers;
        m_unanswered.erase(m_ids.front());
        m_ids.pop_front();
    }
    void unanswered() {
        const NDevSettingId id = m_ids.front();
        m_ids.pop_front();
        const auto [earlier, isFirstTime] = m_unanswered.try_emplace(id, m_answers);
        if (isFirstTime || earlier->second == m_answers)
            m_ids.push_back(id);
        else
            m_leftOut.insert(id);
    }

private:
    std::deque<NDevSettingId> m_ids;
    int m_answers = 0;
    std::map<NDevSettingId, int> m_unanswered; ///< with the number of answers at that time
    std::set<NDevSettingId> m_leftOut;
};

} // namespace LocalApi
