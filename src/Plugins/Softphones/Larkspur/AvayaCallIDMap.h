#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>

/// Call control names calls by numbers, the Avaya client by texts. May be used from any thread.
class AvayaCallIDMap {
public:
    struct Translation {
        int32_t id;
        bool inserted; ///< the call was not known yet
    };
    /// The number depends on the text alone.
    Translation translateAndInsertAvayaCallID(const std::string& callId) {
        const auto id = static_cast<int32_t>(std::hash<std::string>()(callId) & INT32_MAX);
        const std::lock_guard lock(m_mutex);
        return {id, m_callIds.try_emplace(id, callId).second};
    }
    /// Returns an empty text for an unknown call.
    std::string getAvayaCallID(int32_t id) const {
        const std::lock_guard lock(m_mutex);
        const auto found = m_callIds.find(id);
        return found == m_callIds.end() ? std::string() : found->second;
    }
    void removeCallID(int32_t id) {
        const std::lock_guard lock(m_mutex);
        m_callIds.erase(id);
    }
    void clear() {
        const std::lock_guard lock(m_mutex);
        m_callIds.clear();
    }

private:
    mutable std::mutex m_mutex;
    std::map<int32_t, std::string> m_callIds;
};
