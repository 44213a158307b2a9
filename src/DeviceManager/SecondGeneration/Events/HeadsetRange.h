#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>

/// Whether the headset of a base is away: switched off or out of range. The base reports that only when it
/// changes, so an object that attaches the device later learns it here. All objects of the device share it by
/// `sharedByDevice`. Any thread may use it.
///
/// Some devices declare the usage but never set it. Their headset counts as away until something is heard
/// from it.
///
/// It also keeps whether the headset charges, because only the headset tells that, and not the base.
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
        if (isAway) m_charging = BT_CHARGING_STATUS_UNKNOWN; // another headset may come
        if (!isAway) m_isUsageSet = true;
    }
    /// To be called while the report is being decoded, as `reported`.
    void chargingReported(BTChargingStatus status) {
        const uint64_t report = hidal_current_report_number();
        const std::lock_guard lock(m_mutex);
        if (report < m_chargingReport) return;
        m_chargingReport = report;
        m_charging = status;
    }
    BTChargingStatus charging() const {
        const std::lock_guard lock(m_mutex);
        return m_charging;
    }
    /// To be called while a report is being decoded that only a present headset can cause. Returns whether
    /// the headset counted as away before this report.
    bool heard() {
        const uint64_t report = hidal_current_report_number();
        const std::lock_guard lock(m_mutex);
        if (m_isUsageSet) return false;
        m_isHeard = true;
        if (std::exchange(m_isAway, false)) m_returnedWith = report;
        return m_returnedWith == report;
    }
    bool isAway() const {
        const std::lock_guard lock(m_mutex);
        return m_isAway;
    }
    /// Whether the headset has been heard although the device has never reported that it is in range.
    bool isNeverReported() const {
        const std::lock_guard lock(m_mutex);
        return m_isHeard && !m_isUsageSet;
    }
    /// Whether the headset should be asked for a sign of life. Only the first caller gets true: all objects
    /// hear the answer.
    bool takeQuestion() { return !m_isAsked.exchange(true); }

private:
    mutable std::mutex m_mutex;
    uint64_t m_lastReport = 0;
    bool m_isAway = false;
    uint64_t m_chargingReport = 0;
    BTChargingStatus m_charging = BT_CHARGING_STATUS_UNKNOWN;
    bool m_isUsageSet = false; ///< has been at least once
    bool m_isHeard = false;
    std::optional<uint64_t> m_returnedWith; ///< the report that ended the absence without the usage
    std::atomic<bool> m_isAsked = false;
};
