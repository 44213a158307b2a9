#include "DeviceManager/Common/OutputReports.h"

#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/ReportCaps.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <algorithm>
#include <optional>
#include <span>

namespace {

/// One bit of the report that is being written: the mute or the audio link.
class StateBit {
public:
    StateBit(IDeviceUsage& report, uint8_t id, uint16_t usage) : m_report(report), m_usage(usage) {
        uint8_t its = 0;
        m_exists = report.GetReportID(kVendorPage, usage, its) == DM_RESULT_SUCCESS && its == id;
    }

    bool exists() const { return m_exists; }
    void set(std::optional<bool> on) {
        if (m_exists && on) m_report.SetOutputUsage(kVendorPage, m_usage, *on);
    }
    /// Returns false for an absent bit and for an empty report.
    bool isSetIn(const std::vector<uint8_t>& report) const {
        unsigned value = 0;
        return m_exists && !report.empty() &&
               m_report.GetData(kVendorPage, m_usage, report.data(), static_cast<int>(report.size()),
                                value) == DM_RESULT_SUCCESS &&
               value != 0;
    }

private:
    IDeviceUsage& m_report;
    const uint16_t m_usage;
    bool m_exists;
};

} // namespace

OutputReports::OutputReports(IDevice* device) : m_mute(sharedByDevice<DeviceMute>(device)) {}

DMResult OutputReports::write(IDeviceUsage& report, uint8_t id, bool keep, const Step& change,
                              const Step& send) {
    const std::lock_guard lock(m_mutex);
    uint8_t* bytes = nullptr;
    uint32_t length = 0;
    if (const DMResult result = report.GetReport(&bytes, &length)) return result;
    const std::span buffer(bytes, length);
    Report& last = m_reports[id];
    if (last.kept.size() == length)
        std::ranges::copy(last.kept, bytes);
    else
        bytes[0] = id;

    StateBit mute(report, id, VendorUsage::kMute);
    StateBit link(report, id, VendorUsage::kAudioLink);
    const uint64_t reportsBefore = m_mute->reports();
    const std::optional<bool> known = m_mute->known();
    mute.set(known);
    link.set(m_mute->link());
    const Bytes present(buffer.begin(), buffer.end());
    if (const DMResult result = change()) return result;
    const Bytes changed(buffer.begin(), buffer.end());

    const auto isChanged = [&](const StateBit& bit) { return bit.isSetIn(present) != bit.isSetIn(changed); };
    const auto looksUnchanged = [&](const StateBit& bit) {
        return isChanged(bit) && bit.isSetIn(changed) == bit.isSetIn(last.sent);
    };
    if (looksUnchanged(mute) || looksUnchanged(link)) {
        std::ranges::copy(present, bytes);
        send();
        std::ranges::copy(changed, bytes);
    }
    const bool repeatsMute = mute.exists() && !isChanged(mute);
    if (repeatsMute) m_mute->repeating(false);
    const DMResult result = send();
    if (repeatsMute) m_mute->repeating(true);
    last.sent = changed;
    last.kept = keep ? changed : present;
    if (result != DM_RESULT_SUCCESS) return result;
    if (isChanged(mute)) m_mute->written(mute.isSetIn(changed), reportsBefore);
    if (isChanged(link)) m_mute->linkChanged(link.isSetIn(changed));
    if (const uint64_t reports = m_mute->reports(); repeatsMute && reports != reportsBefore) {
        // The user has changed the mute meanwhile, and this report may have undone that. Where the device has
        // reported both states, the microphone is muted.
        const bool muted = known == false || m_mute->known().value_or(true);
        mute.set(muted);
        last.sent.assign(buffer.begin(), buffer.end());
        if (send() == DM_RESULT_SUCCESS) m_mute->written(muted, reports);
    }
    return result;
}

void OutputReports::forget() {
    const std::lock_guard lock(m_mutex);
    for (auto& [id, report] : m_reports)
        report.kept.clear();
}
