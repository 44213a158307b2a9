#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "DeviceManager/Interfaces/DevMgrExc.h"
#include "DeviceManager/Interfaces/IDeviceAttributes.h"

#include <algorithm>

namespace {

constexpr uint16_t kPage = 0xFFA0;

} // namespace

bool BaseHostCommand::hasAttributes(const char* operation) const {
    if (!m_attributes) LogWriter_error("DeviceAttributes are not initialized", operation, "<>");
    return m_attributes != nullptr;
}

bool BaseHostCommand::hasButton(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasBtnUsage(kPage, usage, kind);
}

bool BaseHostCommand::hasValue(uint16_t usage, ReportType kind) const {
    return m_attributes && m_attributes->HasValUsage(kPage, usage, kind);
}

BaseHostCommand::UsagePtr BaseHostCommand::deviceUsage(ReportType kind) const {
    return UsagePtr(m_attributes ? m_attributes->GetDeviceUsage(kind) : nullptr);
}

void BaseHostCommand::initOutputReportBuffers() {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return;

    std::lock_guard lock(m_outputMutex);
    const auto add = [&](uint8_t id) {
        const auto same = [&](const OutputReport& report) { return report.id == id; };
        if (std::any_of(m_outputReports.begin(), m_outputReports.end(), same)) return;
        if (UsagePtr usage = deviceUsage(ReportTypeOutput)) m_outputReports.push_back({id, std::move(usage)});
    };
    ICapabilities* const output = m_attributes->GetOutputCaps();
    if (!output) return;
    unsigned count = 0;
    const ButtonCap* buttons = nullptr;
    if (output->GetButtonCaps(&buttons, &count) == DM_RESULT_SUCCESS)
        std::for_each(buttons, buttons + count, [&](const ButtonCap& cap) { add(cap.ReportID); });
    const ValueCap* values = nullptr;
    if (output->GetValueCaps(&values, &count) == DM_RESULT_SUCCESS)
        std::for_each(values, values + count, [&](const ValueCap& cap) { add(cap.ReportID); });
}

void BaseHostCommand::cleanupOutputReportUsages() {
    std::lock_guard lock(m_outputMutex);
    m_outputReports.clear();
}

DMResult BaseHostCommand::findOutputReport(uint16_t usage, OutputReport*& report) {
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_NOT_SUPPORTED;
    ICapabilities* const output = m_attributes->GetOutputCaps();
    const ButtonCap* const button = output->GetButtonUsage(kPage, usage);
    const ValueCap* const value = button ? nullptr : output->GetValueUsage(kPage, usage);
    if (!button && !value) return DM_RESULT_NOT_SUPPORTED;

    const uint8_t id = button ? button->ReportID : value->ReportID;
    for (OutputReport& each : m_outputReports) {
        if (each.id != id) continue;
        report = &each;
        return DM_RESULT_SUCCESS;
    }
    return DM_RESULT_FAIL;
}

DMResult BaseHostCommand::setOutputUsage(uint16_t usage, bool on) {
    return setOutputUsages({usage}, on);
}

DMResult BaseHostCommand::setOutputUsages(const std::vector<uint16_t>& usages, bool on) {
    if (usages.empty()) return DM_RESULT_ILLEGAL_ARGUMENT;

    std::lock_guard lock(m_outputMutex);
    OutputReport* report = nullptr;
    if (const DMResult result = findOutputReport(usages.front(), report)) return result;
    for (const uint16_t usage : usages)
        report->usage->SetOutputUsage(report->id, kPage, usage, on);
    return report->usage->WriteReport();
}

DMResult BaseHostCommand::setOutputValue(uint16_t usage, int32_t value) {
    std::lock_guard lock(m_outputMutex);
    OutputReport* report = nullptr;
    if (const DMResult result = findOutputReport(usage, report)) return result;
    if (const DMResult result = report->usage->SetOutputValue(kPage, usage, static_cast<uint32_t>(value)))
        return result;
    return report->usage->WriteReport();
}

DMResult BaseHostCommand::pulseOutput(uint16_t usage) {
    const DMResult result = setOutputUsage(usage, true);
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
    const UsagePtr input = deviceUsage(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(kPage, usage);
    if (const DMResult result = input->ReadInput()) return result;
    input->GetUsage();
    const Usage* const found = input->FindUsage(usage);
    on = found && found->value != 0;
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand::getInputValue(uint16_t usage, uint32_t& value) const {
    const UsagePtr input = deviceUsage(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(kPage, usage);
    if (const DMResult result = input->ReadInput())
        return result == DM_RESULT_USAGE_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_FAIL;
    return input->GetValue(kPage, usage, value);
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
    const UsagePtr input = deviceUsage(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(kPage, usage);
    uint8_t* report = nullptr;
    uint32_t length = 0;
    if (const DMResult result = input->GetReport(&report, &length)) {
        if (result == DM_RESULT_USAGE_NOT_FOUND) return DM_RESULT_NOT_SUPPORTED;
        LOG_ERROR("GetReport() failed");
        return DM_RESULT_FAIL;
    }
    if (input->ReadInput() != DM_RESULT_SUCCESS) return DM_RESULT_DATA_NOT_AVAILABLE;
    if (input->GetData(kPage, usage, report, static_cast<int>(length), value) != DM_RESULT_SUCCESS) {
        LOG_ERROR("GetData() failed");
        return DM_RESULT_NOT_SUPPORTED;
    }
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand::getReportIdForUsage(uint16_t usage, ReportType kind, uint8_t& id) const {
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    const UsagePtr reports = deviceUsage(kind);
    return reports ? reports->GetReportID(kPage, usage, id) : DM_RESULT_FAIL;
}

int32_t BaseHostCommand::getOutputReportSize() const {
    const DeviceCaps* const caps = m_attributes ? m_attributes->GetDeviceCaps() : nullptr;
    return caps ? caps->OutputReportByteLength : 0;
}

DMResult BaseHostCommand::writeOutput(const std::vector<uint8_t>& report) {
    const UsagePtr output = deviceUsage(ReportTypeOutput);
    return output ? output->WriteReport(report.data(), static_cast<int>(report.size())) : DM_RESULT_FAIL;
}
