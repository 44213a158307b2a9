#include "DeviceManager/Common/VendorReports.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"

#include <algorithm>
#include <vector>

VendorReports::Report VendorReports::make(ReportType kind) const {
    return Report(m_attributes ? m_attributes->GetDeviceUsage(kind) : nullptr);
}

DMResult VendorReports::getReportIdForUsage(uint16_t usage, ReportType kind, uint8_t& id) const {
    const Report report = make(kind);
    return report ? report->GetReportID(m_page, usage, id) : DM_RESULT_FAIL;
}

int32_t VendorReports::getOutputReportSize() const {
    const DeviceCaps* const caps = m_attributes ? m_attributes->GetDeviceCaps() : nullptr;
    return caps ? caps->OutputReportByteLength : 0;
}

DMResult VendorReports::writeOutput(std::initializer_list<uint8_t> head, const uint8_t* data,
                                    int32_t length) const {
    const int32_t size = getOutputReportSize();
    const Report output = make(ReportTypeOutput);
    if (!output || size == 0 || length > size - static_cast<int32_t>(head.size())) return DM_RESULT_FAIL;
    std::vector<uint8_t> bytes(size);
    std::copy_n(data, length, std::copy(head.begin(), head.end(), bytes.begin()));
    return output->WriteReport(bytes.data(), size);
}

DMResult VendorReports::findAnswerReport(uint8_t& id) const {
    const DMResult result = getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeInput, id);
    return result == DM_RESULT_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : result;
}

DMResult VendorReports::sendCommand(uint8_t code) const {
    uint8_t id = 0;
    const DMResult result = findAnswerReport(id);
    return result == DM_RESULT_SUCCESS ? writeOutput({id, code}) : result;
}

DMResult VendorReports::sendCommand(uint8_t code, const uint8_t* data, int32_t length) const {
    uint8_t id = 0;
    if (const DMResult result = findAnswerReport(id)) return result;
    const int32_t room = getOutputReportSize() - 3;
    if (length > room) {
        LOG_ERROR("Password buffer too large. Max allowed is %d", room);
        return DM_RESULT_FAIL;
    }
    return writeOutput({id, code, static_cast<uint8_t>(length)}, data, length);
}

DMResult VendorReports::writeRawData(const uint8_t* data, int32_t length) const {
    const int32_t size = getOutputReportSize();
    if (length > size) {
        LOG_ERROR("DataBuffer too large: %d", size);
        return DM_RESULT_FAIL;
    }
    return writeOutput({}, data, length);
}

DMResult VendorReports::readRawData(const uint8_t* request, int32_t length) const {
    if (length <= 1) {
        LOG_ERROR("Data buffer length not provided: %d", length);
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    if (request[1] == 0) {
        LOG_ERROR("Invalid Buffer Length: %d", request[1]);
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    const Report input = make(ReportTypeInput);
    std::vector<uint8_t> bytes(request[1]);
    bytes[0] = request[0];
    return input ? input->ReadInput(bytes.data(), request[1]) : DM_RESULT_FAIL;
}

DMResult VendorReports::readInputButton(uint16_t usage, bool& on) const {
    const Report input = make(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(m_page, usage);
    if (const DMResult result = input->ReadInput()) return result;
    input->GetUsage();
    const Usage* const found = input->FindUsage(usage);
    on = found && found->value != 0;
    return DM_RESULT_SUCCESS;
}

DMResult VendorReports::readInputValue(uint16_t usage, uint32_t& value) const {
    const Report input = make(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(m_page, usage);
    if (const DMResult result = input->ReadInput())
        return result == DM_RESULT_USAGE_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_FAIL;
    return input->GetValue(m_page, usage, value);
}

DMResult VendorReports::readInputData(uint16_t usage, uint32_t& value) const {
    const Report input = make(ReportTypeInput);
    if (!input) return DM_RESULT_FAIL;
    input->AddUsage(m_page, usage);
    uint8_t* report = nullptr;
    uint32_t length = 0;
    if (const DMResult result = input->GetReport(&report, &length)) {
        if (result == DM_RESULT_USAGE_NOT_FOUND) return DM_RESULT_NOT_SUPPORTED;
        LOG_ERROR("GetReport() failed");
        return DM_RESULT_FAIL;
    }
    if (input->ReadInput() != DM_RESULT_SUCCESS) return DM_RESULT_DATA_NOT_AVAILABLE;
    if (input->GetData(m_page, usage, report, static_cast<int>(length), value) != DM_RESULT_SUCCESS) {
        LOG_ERROR("GetData() failed");
        return DM_RESULT_NOT_SUPPORTED;
    }
    return DM_RESULT_SUCCESS;
}
