#include "DeviceManager/Common/FeatureUsages.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <span>

using namespace std::chrono_literals;

/// What was written just now. A device that takes a change only after a moment still shows the bytes from
/// before, and the next write would send them back.
class FeatureUsages::RecentWrites {
public:
    using Bytes = std::vector<uint8_t>;

    /// Turns a report that was just read into the last one that was written, if the device is about to show
    /// that. Any other bytes are a change of its own.
    void bringUpToDate(std::span<uint8_t> report) {
        const std::vector<Bytes>& recent = recentReports(report[0]);
        if (std::ranges::find(recent, Bytes(report.begin(), report.end())) != recent.end())
            std::ranges::copy(recent.back(), report.begin());
    }
    /// The device has taken `report`. When it was read, it showed `before`.
    void add(const Bytes& before, std::span<const uint8_t> report) {
        std::vector<Bytes>& recent = recentReports(report[0]);
        recent.push_back(before);
        recent.emplace_back(report.begin(), report.end());
        m_writes[report[0]].time = Platform::now();
    }

private:
    static constexpr auto kTakesEffect = 100ms;
    struct Writes {
        Platform::TimePoint time; ///< of the last one
        std::vector<Bytes> reports;
    };
    std::vector<Bytes>& recentReports(uint8_t id) {
        auto& [time, reports] = m_writes[id];
        if (Platform::now() >= time + kTakesEffect) reports.clear();
        return reports;
    }

    std::map<uint8_t, Writes> m_writes; ///< by report id
};

namespace {

/// The feature report that carries one usage, as the device has it now.
class FeatureReport {
public:
    FeatureReport(IDeviceAttributes* attributes, const Usage& usage)
        : m_usage(attributes ? attributes->GetDeviceUsage(ReportTypeFeature) : nullptr) {
        if (!m_usage) return;
        m_usage->AddUsage(usage);
        result = m_usage->ReadFeature();
        if (result == DM_RESULT_USAGE_NOT_FOUND) result = DM_RESULT_NOT_SUPPORTED;
    }
    IDeviceUsage* operator->() const { return m_usage.get(); }
    IDeviceUsage& operator*() const { return *m_usage; }

    DMResult result = DM_RESULT_FAIL; ///< the result of the read; use the report only after a success

private:
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> m_usage;
};

} // namespace

FeatureUsages::FeatureUsages(IDevice* device, uint16_t page)
    : m_page(page), m_mute(sharedByDevice<DeviceMute>(device)),
      m_recentWrites(sharedByDevice<RecentWrites>(device)) {
    if (device) device->getDeviceAttributes(&m_attributes);
}

DMResult FeatureUsages::readButton(uint16_t usage, bool& on) const {
    const FeatureReport report(m_attributes, {m_page, usage});
    if (report.result != DM_RESULT_SUCCESS) return report.result;
    report->GetUsage();
    const Usage* const found = report->FindUsage(usage);
    on = found && found->value != 0;
    return DM_RESULT_SUCCESS;
}

DMResult FeatureUsages::writeButton(uint16_t usage, bool on) const {
    return write(usage, [&](IDeviceUsage& report) {
        report.SetOutputUsage(m_page, usage, on);
        return DM_RESULT_SUCCESS;
    });
}

DMResult FeatureUsages::readValue(uint16_t usage, uint32_t& value) const {
    const FeatureReport report(m_attributes, {m_page, usage});
    return report.result == DM_RESULT_SUCCESS ? report->GetValue(m_page, usage, value) : report.result;
}

DMResult FeatureUsages::writeValue(uint16_t usage, uint32_t value) const {
    return changeValue(usage, [value](uint32_t) { return value; });
}

DMResult FeatureUsages::readArray(uint16_t usage, std::vector<uint8_t>& bytes) const {
    const FeatureReport report(m_attributes, {m_page, usage});
    if (report.result != DM_RESULT_SUCCESS) return report.result;
    std::vector<uint8_t> found(report->GetValueArraySize());
    const DMResult result = report->GetValueArray(found.data(), static_cast<uint16_t>(found.size()));
    if (result == DM_RESULT_SUCCESS) bytes = std::move(found);
    return result;
}

DMResult FeatureUsages::changeValue(uint16_t usage, const std::function<uint32_t(uint32_t)>& change) const {
    return write(usage, [&](IDeviceUsage& report) {
        uint32_t value = 0;
        const DMResult result = report.GetValue(m_page, usage, value);
        return result == DM_RESULT_SUCCESS ? report.SetValue(static_cast<int>(change(value))) : result;
    });
}

DMResult FeatureUsages::repeat(uint16_t usage) const {
    return write(usage, [](IDeviceUsage&) { return DM_RESULT_SUCCESS; });
}

DMResult FeatureUsages::write(uint16_t usage, const std::function<DMResult(IDeviceUsage&)>& change) const {
    const DeviceMute::Report isWritten(*m_mute, liesBesideMute(usage));
    const FeatureReport report(m_attributes, {m_page, usage});
    if (report.result != DM_RESULT_SUCCESS) return report.result;
    uint8_t* bytes = nullptr;
    uint32_t length = 0;
    if (const DMResult result = report->GetReport(&bytes, &length)) return result;
    const std::span buffer(bytes, length);
    const std::vector<uint8_t> before(buffer.begin(), buffer.end());
    m_recentWrites->bringUpToDate(buffer);
    if (const DMResult result = change(*report)) return result;
    const DMResult result = report->WriteReportWithDelay();
    if (result == DM_RESULT_SUCCESS) m_recentWrites->add(before, buffer);
    return result;
}

bool FeatureUsages::liesBesideMute(uint16_t usage) const {
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> reports(
        m_attributes ? m_attributes->GetDeviceUsage(ReportTypeFeature) : nullptr);
    uint8_t own = 0, itsOwn = 0;
    return reports && reports->GetReportID(m_page, usage, own) == DM_RESULT_SUCCESS &&
           reports->GetReportID(m_page, SharedUsage::kMute, itsOwn) == DM_RESULT_SUCCESS && own == itsOwn;
}
