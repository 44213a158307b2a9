#pragma once

#include "DeviceManager/HID/HidAccess.h"

#include <cstdint>
#include <mutex>

/// Whether the headset of a base is away: switched off or out of range. The base reports that only when it
/// changes, so an object that attaches the device later learns it here. All objects of the device share it by
/// `sharedByDevice`. Any thread may use it.
class HeadsetRange {
public:
    /// To be called while the report is being decoded. Every object decodes every report, and one that is
    /// late does not bring an older state back.
    void reported(bool isAway) {
        const uint64_t report = hidal_current_report_number();
        const std::lock_guard lock(m_mutex);
        if (report < m_lastReport) return;
        m_lastReport = report;
        m_isAway = isAway;
    }
    bool isAway() const {
        const std::lock_guard lock(m_mutex);
        return m_isAway;
    }

private:
    mutable std::mutex m_mutex;
    uint64_t m_lastReport = 0;
    bool m_isAway = false;
};
