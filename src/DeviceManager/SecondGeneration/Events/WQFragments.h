#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

/// Joins the input reports that carry one WQ packet: report id, index from 1, count, then packet bytes. After
/// a fragment that is out of order, it drops fragments until the next packet begins.
class WQFragments {
public:
    /// Returns the packet, padding included, when this report completes it.
    std::optional<std::vector<uint8_t>> add(const uint8_t* report, int32_t length) {
        if (length < kHeader) return std::nullopt;
        const int index = report[1];
        const int count = report[2];
        if (index == 1) {
            m_bytes.clear();
            m_count = count;
        } else if (index != m_last + 1 || count != m_count) {
            m_count = m_last = 0;
            return std::nullopt;
        }
        m_last = index < count ? index : 0;
        m_bytes.insert(m_bytes.end(), report + kHeader, report + length);
        if (index != count) return std::nullopt;
        return std::exchange(m_bytes, {});
    }

private:
    static constexpr int32_t kHeader = 3;

    std::vector<uint8_t> m_bytes;
    int m_last = 0; ///< 0 while no packet is under way
    int m_count = 0;
};
