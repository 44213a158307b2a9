#include "DeviceManager/Common/FeatureUsages.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"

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
    : m_page(page), m_mute(sharedByDevice<DeviceMute>(device)) {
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

DMResult FeatureUsages::write(uint16_t usage, const std::function<DMResult(IDeviceUsage&)>& change) const {
    const DeviceMute::Report isWritten(*m_mute, liesBesideMute(usage));
    const FeatureReport report(m_attributes, {m_page, usage});
    if (report.result != DM_RESULT_SUCCESS) return report.result;
    if (const DMResult result = change(*report)) return result;
    return report->WriteReportWithDelay();
}

bool FeatureUsages::liesBesideMute(uint16_t usage) const {
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> reports(
        m_attributes ? m_attributes->GetDeviceUsage(ReportTypeFeature) : nullptr);
    uint8_t own = 0, itsOwn = 0;
    return reports && reports->GetReportID(m_page, usage, own) == DM_RESULT_SUCCESS &&
           reports->GetReportID(m_page, SharedUsage::kMute, itsOwn) == DM_RESULT_SUCCESS && own == itsOwn;
}
