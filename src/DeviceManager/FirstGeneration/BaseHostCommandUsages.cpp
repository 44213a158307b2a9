#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Common/VendorReports.h"

#include <optional>

bool BaseHostCommand::hasAttributes(const char* operation) const {
    if (!m_attributes) LogWriter_error("DeviceAttributes are not initialized", operation, "<>");
    return m_attributes != nullptr;
}

bool BaseHostCommand::hasButton(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasBtnUsage(kVendorPage, usage, kind);
}

bool BaseHostCommand::hasValue(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasValUsage(kVendorPage, usage, kind);
}

BaseHostCommand::UsagePtr BaseHostCommand::deviceUsage(ReportType kind) const {
    return UsagePtr(m_attributes ? m_attributes->GetDeviceUsage(kind) : nullptr);
}

void BaseHostCommand::initOutputReportBuffers() {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return;
    const std::lock_guard lock(m_outputMutex);
    if (!m_outputReports) m_outputReports = sharedByDevice<OutputReports>(m_device);
}

void BaseHostCommand::cleanupOutputReportUsages() {
    const std::lock_guard lock(m_outputMutex);
    m_outputReports.reset();
}

void BaseHostCommand::forgetOutputUsages() {
    const std::lock_guard lock(m_outputMutex);
    if (m_outputReports) m_outputReports->forget();
}

DMResult BaseHostCommand::writeOutputReport(uint16_t usage,
                                            const std::function<DMResult(IDeviceUsage&)>& change, bool keep) {
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_NOT_SUPPORTED;
    const UsagePtr report = deviceUsage(ReportTypeOutput);
    uint8_t id = 0;
    if (!report || report->GetReportID(kVendorPage, usage, id) != DM_RESULT_SUCCESS)
        return DM_RESULT_NOT_SUPPORTED;

    // The first report would open a headset that is muted.
    const uint64_t reports = m_mute->reports();
    bool muted = false;
    if (!m_mute->known() && hasButton(VendorUsage::kMute, ReportTypeOutput) &&
        readButton(VendorUsage::kMute, muted) == DM_RESULT_SUCCESS)
        m_mute->written(muted, reports);

    const std::lock_guard lock(m_outputMutex);
    if (!m_outputReports) return DM_RESULT_FAIL;
    return m_outputReports->write(
        *report, id, keep, [&] { return change(*report); }, [&] { return report->WriteReport(); });
}

DMResult BaseHostCommand::setOutputUsage(uint16_t usage, bool on) {
    return setOutputUsages({usage}, on);
}

DMResult BaseHostCommand::setOutputUsages(const std::vector<uint16_t>& usages, bool on) {
    if (usages.empty()) return DM_RESULT_ILLEGAL_ARGUMENT;
    const auto reportOf = [this](uint16_t usage) {
        uint8_t id = 0;
        const bool isFound = getReportIdForUsage(usage, ReportTypeOutput, id) == DM_RESULT_SUCCESS;
        return isFound ? std::optional(id) : std::nullopt;
    };
    // A device may have each usage in a report of its own. Set in the report of another usage, its bit would
    // mean something else there.
    std::vector<uint16_t> others;
    const std::optional<uint8_t> id = reportOf(usages.front());
    const DMResult result = writeOutputReport(usages.front(), [&](IDeviceUsage& report) {
        for (const uint16_t usage : usages) {
            const std::optional<uint8_t> own = reportOf(usage);
            if (own == id)
                report.SetOutputUsage(kVendorPage, usage, on);
            else if (own)
                others.push_back(usage);
        }
        return DM_RESULT_SUCCESS;
    });
    return result != DM_RESULT_SUCCESS || others.empty() ? result : setOutputUsages(others, on);
}

DMResult BaseHostCommand::setOutputValue(uint16_t usage, int32_t value) {
    return writeOutputReport(usage, [&](IDeviceUsage& report) {
        return report.SetOutputValue(kVendorPage, usage, static_cast<uint32_t>(value));
    });
}

DMResult BaseHostCommand::sendOnce(uint16_t usage) {
    const auto change = [&](IDeviceUsage& report) { return report.SetOutputUsage(kVendorPage, usage, true); };
    return writeOutputReport(usage, change, false);
}

DMResult BaseHostCommand::pulseOutput(uint16_t usage) {
    const DMResult result = sendOnce(usage);
    return result == DM_RESULT_SUCCESS ? setOutputUsage(usage, false) : result;
}

DMResult BaseHostCommand::getFeatureUsage(uint16_t usage, bool& on) const {
    return m_features.readButton(usage, on);
}

DMResult BaseHostCommand::setFeatureUsage(uint16_t usage, bool on) {
    return m_features.writeButton(usage, on);
}

DMResult BaseHostCommand::getFeatureValue(uint16_t usage, uint32_t& value) const {
    return m_features.readValue(usage, value);
}

DMResult BaseHostCommand::setFeatureValue(uint16_t usage, int32_t value) {
    return m_features.writeValue(usage, static_cast<uint32_t>(value));
}

DMResult BaseHostCommand::getInputUsage(uint16_t usage, bool& on) const {
    return VendorReports(m_attributes, kVendorPage).readInputButton(usage, on);
}

DMResult BaseHostCommand::getInputValue(uint16_t usage, uint32_t& value) const {
    return VendorReports(m_attributes, kVendorPage).readInputValue(usage, value);
}

DMResult BaseHostCommand::readButton(uint16_t usage, bool& on) const {
    return DM_xcptnet([&] { return getFeatureUsage(usage, on); });
}

DMResult BaseHostCommand::writeButton(uint16_t usage, bool on) {
    return DM_xcptnet([&] { return setFeatureUsage(usage, on); });
}

DMResult BaseHostCommand::writeValue(uint16_t usage, int32_t value) {
    return DM_xcptnet([&] { return setFeatureValue(usage, value); });
}

DMResult BaseHostCommand::checkButton(uint16_t usage, ReportType kind, const char* operation) const {
    if (!hasAttributes(operation)) return DM_RESULT_FAIL;
    return hasButton(usage, kind) ? DM_RESULT_SUCCESS : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::checkValue(uint16_t usage, const char* operation) const {
    if (!hasAttributes(operation)) return DM_RESULT_FAIL;
    return hasValue(usage, ReportTypeFeature) ? DM_RESULT_SUCCESS : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::readCheckedButton(uint16_t usage, bool& on, const char* operation) const {
    const DMResult result = checkButton(usage, ReportTypeFeature, operation);
    return result == DM_RESULT_SUCCESS ? readButton(usage, on) : result;
}

DMResult BaseHostCommand::writeCheckedButton(uint16_t usage, bool on, const char* operation) {
    const DMResult result = checkButton(usage, ReportTypeFeature, operation);
    return result == DM_RESULT_SUCCESS ? writeButton(usage, on) : result;
}

DMResult BaseHostCommand::readCheckedNumber(uint16_t usage, uint32_t& value, const char* operation) const {
    const DMResult result = checkValue(usage, operation);
    return result == DM_RESULT_SUCCESS ? DM_xcptnet([&] { return getFeatureValue(usage, value); }) : result;
}

DMResult BaseHostCommand::writeCheckedValue(uint16_t usage, int32_t value, const char* operation) {
    const DMResult result = checkValue(usage, operation);
    return result == DM_RESULT_SUCCESS ? writeValue(usage, value) : result;
}

DMResult BaseHostCommand::readInputData(uint16_t usage, uint32_t& value) const {
    return VendorReports(m_attributes, kVendorPage).readInputData(usage, value);
}

DMResult BaseHostCommand::getReportIdForUsage(uint16_t usage, ReportType kind, uint8_t& id) const {
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    return VendorReports(m_attributes, kVendorPage).getReportIdForUsage(usage, kind, id);
}

int32_t BaseHostCommand::getOutputReportSize() const {
    return VendorReports(m_attributes, kVendorPage).getOutputReportSize();
}

DMResult BaseHostCommand::writeOutput(const std::vector<uint8_t>& report) {
    const UsagePtr output = deviceUsage(ReportTypeOutput);
    return output ? output->WriteReport(report.data(), static_cast<int>(report.size())) : DM_RESULT_FAIL;
}
