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

/// One bit of the report that is being written, which says what the device has now: the mute or a line. On
/// the page of the second generation it is a command, which other reports leave out.
class StateBit {
public:
    StateBit(IDeviceUsage& report, uint8_t id, uint16_t usage, uint16_t page = kVendorPage)
        : m_report(report), m_usage(usage), m_page(page) {
        uint8_t its = 0;
        m_exists = report.GetReportID(page, usage, its) == DM_RESULT_SUCCESS && its == id;
    }

    bool exists() const { return m_exists; }
    void set(std::optional<bool> on) {
        if (m_exists && on) m_report.SetOutputUsage(m_page, m_usage, *on);
    }
    /// Returns 0 for an absent bit and for an empty report.
    unsigned valueIn(const std::vector<uint8_t>& report) const {
        unsigned value = 0;
        const bool isThere = m_exists && !report.empty() &&
                             m_report.GetData(m_page, m_usage, report.data(), static_cast<int>(report.size()),
                                              value) == DM_RESULT_SUCCESS;
        return isThere ? value : 0;
    }
    bool isSetIn(const std::vector<uint8_t>& report) const { return valueIn(report) != 0; }

private:
    IDeviceUsage& m_report;
    const uint16_t m_usage, m_page;
    bool m_exists;
};

} // namespace

OutputReports::OutputReports(IDevice* device) : m_mute(sharedByDevice<DeviceMute>(device)) {}

DMResult OutputReports::write(IDeviceUsage& report, uint8_t id, bool keep, const Step& change,
                              const Step& send) {
    StateBit mute(report, id, VendorUsage::kMute);
    const StateBit muteCommand(report, id, VendorUsage::kMute, kSecondGenerationPage);
    struct {
        LineType type;
        StateBit bit;
    } lines[] = {{LINE_TYPE_VOIP, {report, id, VendorUsage::kAudioLink}},
                 {LINE_TYPE_PSTN, {report, id, VendorUsage::kPSTNAudio}}};
    const DeviceMute::Report isWritten(*m_mute, mute.exists());
    uint8_t* bytes = nullptr;
    uint32_t length = 0;
    if (const DMResult result = report.GetReport(&bytes, &length)) return result;
    const std::span buffer(bytes, length);
    Report& last = m_reports[id];
    if (last.kept.size() == length)
        std::ranges::copy(last.kept, bytes);
    else
        bytes[0] = id;

    const uint64_t reportsBefore = m_mute->reports();
    mute.set(m_mute->known());
    for (auto& line : lines)
        line.bit.set(m_mute->isOpen(line.type));
    const Bytes present(buffer.begin(), buffer.end());
    if (const DMResult result = change()) return result;
    const Bytes changed(buffer.begin(), buffer.end());

    const auto isChanged = [&](const StateBit& bit) { return bit.valueIn(present) != bit.valueIn(changed); };
    const auto looksUnchanged = [&](const StateBit& bit) {
        return isChanged(bit) && bit.valueIn(changed) == bit.valueIn(last.sent);
    };
    if (looksUnchanged(mute) || looksUnchanged(muteCommand) ||
        std::ranges::any_of(lines, [&](const auto& line) { return looksUnchanged(line.bit); })) {
        std::ranges::copy(present, bytes);
        send();
        std::ranges::copy(changed, bytes);
    }
    const DMResult result = send();
    last.sent = changed;
    last.kept = keep ? changed : present;
    if (result != DM_RESULT_SUCCESS) return result;
    if (isChanged(mute)) m_mute->written(mute.isSetIn(changed), reportsBefore);
    for (const auto& line : lines)
        if (isChanged(line.bit)) m_mute->lineChanged(line.type, line.bit.isSetIn(changed));
    return result;
}

void OutputReports::forget() {
    const DeviceMute::Report isChanged(*m_mute, false);
    for (auto& [id, report] : m_reports)
        report.kept.clear();
}
