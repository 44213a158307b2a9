#pragma once

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <initializer_list>
#include <map>
#include <vector>

/// The input or output buttons of a device, which lie in one report as a rule. A device may as well have a
/// report of its own for each, as here when `isSpread` is set. The device itself always sees the one report.
class SpreadButtons {
public:
    using Report = HidSocketDevice::Report;

    /// Reports from `firstOwnId` on must be free.
    SpreadButtons(DescriptorBuilder::Kind kind, uint8_t id, uint8_t firstOwnId, bool isSpread)
        : m_kind(kind), m_id(id), m_firstOwnId(firstOwnId), m_isSpread(isSpread) {}

    void describe(DescriptorBuilder& builder, const std::vector<uint8_t>& usages) {
        m_last.assign(1 + (usages.size() + 7) / 8, 0);
        for (size_t i = 0; i < usages.size(); ++i)
            builder.buttons(m_kind, m_isSpread ? ownId(i) : m_id, {usages[i]});
        m_count = usages.size();
    }

    /// Returns what the device sends in place of this report: with buttons of their own, those that have
    /// changed.
    std::vector<Report> split(const Report& report) {
        if (!m_isSpread || report[0] != m_id) return {report};
        std::vector<Report> changed;
        for (size_t i = 0; i < m_count; ++i)
            if (bit(report, i) != bit(m_last, i)) changed.push_back({ownId(i), bit(report, i)});
        m_last = report;
        return changed;
    }

    /// Turns a report that has come into the one that the device knows.
    Report join(const Report& report) {
        const bool isOwn = m_isSpread && report.size() > 1 && report[0] >= m_firstOwnId &&
                           report[0] < m_firstOwnId + m_count;
        if (!isOwn) return report;
        const size_t i = report[0] - m_firstOwnId;
        const auto mask = static_cast<uint8_t>(1 << i % 8);
        uint8_t& byte = m_last[1 + i / 8];
        byte = static_cast<uint8_t>((report[1] & 1) != 0 ? byte | mask : byte & ~mask);
        m_last[0] = m_id;
        return m_last;
    }

private:
    uint8_t ownId(size_t i) const { return static_cast<uint8_t>(m_firstOwnId + i); }
    static uint8_t bit(const Report& report, size_t i) { return report[1 + i / 8] >> i % 8 & 1; }

    const DescriptorBuilder::Kind m_kind;
    const uint8_t m_id;
    const uint8_t m_firstOwnId;
    const bool m_isSpread;
    size_t m_count = 0;
    Report m_last; ///< as the device sees it
};
