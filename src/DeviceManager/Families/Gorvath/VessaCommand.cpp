#include "DeviceManager/Families/Gorvath/VessaCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <utility>

VessaCommand::VessaCommand(IDevice* device)
    : m_device(device), m_features(device), m_outputReports(sharedByDevice<OutputReports>(device)),
      m_lastMOCMute(Platform::now()) {
    FUNCLOG;
    m_device->getDeviceAttributes(&m_attributes);
}

VessaCommand::~VessaCommand() = default;

// ---- Usages

VessaCommand::UsagePtr VessaCommand::deviceUsage(ReportType kind) const {
    return UsagePtr(m_attributes ? m_attributes->GetDeviceUsage(kind) : nullptr);
}

DMResult VessaCommand::getFeatureUsage(int16_t usage, bool& on) const {
    FUNCLOG;
    return m_features.readButton(static_cast<uint16_t>(usage), on);
}

DMResult VessaCommand::setFeatureUsage(int16_t usage, bool on) {
    FUNCLOG;
    return m_features.writeButton(static_cast<uint16_t>(usage), on);
}

DMResult VessaCommand::getFeatureValue(int16_t usage, uint32_t& value) const {
    FUNCLOG;
    return m_features.readValue(static_cast<uint16_t>(usage), value);
}

DMResult VessaCommand::setFeatureValue(int16_t usage, uint32_t value) {
    FUNCLOG;
    return m_features.writeValue(static_cast<uint16_t>(usage), value);
}

DMResult VessaCommand::getInputUsage(uint16_t usage, bool& on) const {
    FUNCLOG;
    const UsagePtr input = deviceUsage(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(kVendorPage, usage);
    if (const DMResult result = input->ReadInput())
        return result == DM_RESULT_USAGE_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : result;
    input->GetUsage();
    const Usage* const found = input->FindUsage(usage);
    on = found && found->value != 0;
    return DM_RESULT_SUCCESS;
}

DMResult VessaCommand::setOutputUsage(uint16_t usage, bool on, bool keep) {
    FUNCLOG;
    const std::lock_guard lock(m_outputMutex);
    if (m_attributes && !std::exchange(m_outputWritten, true)) InitSignOnExclusive(true);
    return writeOutputUsage(usage, on, keep);
}

DMResult VessaCommand::setOutputValue(uint16_t usage, int32_t value) {
    FUNCLOG;
    const std::lock_guard lock(m_outputMutex);
    m_outputWritten = true;
    return writeOutputUsage(usage, value != 0, true);
}

DMResult VessaCommand::writeOutputUsage(uint16_t usage, bool on, bool keep) {
    const UsagePtr report = deviceUsage(ReportTypeOutput);
    uint8_t id = 0;
    if (!report || report->GetReportID(kVendorPage, usage, id) != DM_RESULT_SUCCESS) return DM_RESULT_FAIL;
    const auto change = [&] {
        report->SetOutputUsage(kVendorPage, usage, on);
        return DM_RESULT_SUCCESS;
    };
    return m_outputReports->write(*report, id, keep, change, [&] { return report->WriteReportWithDelay(); });
}

DMResult VessaCommand::pulse(uint16_t usage) {
    FUNCLOG;
    const std::lock_guard lock(m_outputMutex);
    const DMResult result = setOutputUsage(usage, true, false);
    return result == DM_RESULT_SUCCESS ? setOutputUsage(usage, false) : result;
}

DMResult VessaCommand::readButton(uint16_t usage, bool& on) const {
    return DM_xcptnet([&] { return m_features.readButton(usage, on); });
}

bool VessaCommand::readFlag(uint16_t usage) const {
    bool on = false;
    readButton(usage, on);
    return on;
}

DMResult VessaCommand::writeButton(uint16_t usage, bool on) {
    return DM_xcptnet([&] { return m_features.writeButton(usage, on); });
}

DMResult VessaCommand::readBits(uint16_t usage, uint32_t& bits) const {
    bits = 0;
    return DM_xcptnet([&] { return m_features.readValue(usage, bits); });
}

DMResult VessaCommand::changeBits(uint16_t usage, const std::function<uint32_t(uint32_t)>& change) {
    return DM_xcptnet([&] { return m_features.changeValue(usage, change); });
}

DMResult VessaCommand::writeSetting(uint16_t usage, int32_t value) {
    return DM_xcptnet([&] { return m_features.writeValue(usage, static_cast<uint32_t>(value)); });
}

// ---- Whole reports

int32_t VessaCommand::GetOutputReportSize() const {
    return m_attributes ? m_attributes->GetDeviceCaps()->OutputReportByteLength : 0;
}

DMResult VessaCommand::WriteOutput(std::vector<uint8_t> report) {
    FUNCLOG;
    const auto size = static_cast<size_t>(GetOutputReportSize());
    const UsagePtr output = deviceUsage(ReportTypeOutput);
    if (!output || size == 0 || report.size() > size) return DM_RESULT_FAIL;
    report.resize(size);
    return output->WriteReport(report.data(), static_cast<int>(report.size()));
}

DMResult VessaCommand::WriteRawOutput(const uint8_t* report, int32_t length) {
    FUNCLOG;
    const UsagePtr output = deviceUsage(ReportTypeOutput);
    return output ? output->WriteReportRaw(report, length) : DM_RESULT_FAIL;
}

DMResult VessaCommand::ReadInputCT(uint8_t* report, int32_t length) {
    FUNCLOG;
    const UsagePtr input = deviceUsage(ReportTypeInput);
    return input ? input->ReadInput(report, length) : DM_RESULT_FAIL;
}

DMResult VessaCommand::GetInputReport(uint8_t* buffer, int32_t length) {
    FUNCLOG;
    return !buffer || length < 1 ? DM_RESULT_ILLEGAL_ARGUMENT : ReadInputCT(buffer, length);
}

DMResult VessaCommand::SetOutputReport(uint8_t* buffer, int32_t length) {
    FUNCLOG;
    if (!buffer || length < 1) return DM_RESULT_ILLEGAL_ARGUMENT;
    const UsagePtr output = deviceUsage(ReportTypeOutput);
    return output ? output->WriteReportCT(buffer, length) : DM_RESULT_FAIL;
}
