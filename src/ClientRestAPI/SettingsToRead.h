#pragma once

#include "DevSettingCoordinator/DeviceSettingSetter.h"

#include <deque>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace LocalApi {

/// The settings of one device that are still to be read, in their order. For one thread.
///
/// A question may bring no value because the device lacks the setting, or because the device has just fallen
/// silent. So a setting counts as absent only when the device has given a later value, or when all have been
/// asked for. After a silence, the doubtful questions are asked again behind the others. When the same one
/// silences the device a second time, it is not asked any more.
class SettingsToRead {
public:
    SettingsToRead() { restart(); }

    void restart() {
        m_doubtful.clear();
        m_ids.clear();
        for (int number = 0; number < SETTING_NONE; ++number)
            if (const auto id = static_cast<NDevSettingId>(number); !m_leftOut.contains(id))
                m_ids.push_back(id);
    }

    /// Returns nothing once all have been read.
    std::optional<NDevSettingId> next() const {
        return m_ids.empty() ? std::nullopt : std::optional(m_ids.front());
    }

    /// Notes the answer to the question for `next`, and whether the device was silent already when it was
    /// asked. Returns the settings that now count as absent.
    std::vector<NDevSettingId> note(SettingAnswer answer, bool wasSilent) {
        const NDevSettingId id = m_ids.front();
        m_ids.pop_front();
        if (answer != SettingAnswer::Value) m_doubtful.push_back(id);
        if (answer == SettingAnswer::Silence) return postponeDoubtful(wasSilent);
        if (answer == SettingAnswer::NoValue && !m_ids.empty()) return {};
        m_silencing.erase(id);
        for (const NDevSettingId absent : m_doubtful)
            m_silencing.erase(absent);
        return std::exchange(m_doubtful, {});
    }

private:
    std::vector<NDevSettingId> postponeDoubtful(bool wasSilent) {
        std::vector<NDevSettingId> absent;
        for (const NDevSettingId id : std::exchange(m_doubtful, {})) {
            if (wasSilent || m_silencing.insert(id).second) {
                m_ids.push_back(id);
            } else {
                m_leftOut.insert(id);
                absent.push_back(id);
            }
        }
        return absent;
    }

    std::deque<NDevSettingId> m_ids;
    std::vector<NDevSettingId> m_doubtful; ///< asked for without a value since the last value
    std::set<NDevSettingId> m_silencing;   ///< the device fell silent once when it was asked for them
    std::set<NDevSettingId> m_leftOut;
};

} // namespace LocalApi
