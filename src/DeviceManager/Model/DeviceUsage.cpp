#include "DeviceManager/Model/DeviceUsage.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Base/Trace.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>

namespace {

uint16_t reportLength(const DeviceCaps& caps, ReportType type) {
    switch (type) {
    case ReportTypeInput:
        return caps.InputReportByteLength;
    case ReportTypeOutput:
        return caps.OutputReportByteLength;
    case ReportTypeFeature:
        return caps.FeatureReportByteLength;
    default:
        return 0;
    }
}

uint32_t size(int length) {
    return static_cast<uint32_t>(std::max(length, 0));
}

/// Fills `make` and `brk` as far as they are asked for; unused entries become 0.
DMResult compare(const USAGE* previous, const USAGE* current, USAGE* make, USAGE* brk, uint32_t count) {
    return DM_xcptnet([&] {
        std::vector<USAGE> on(count), off(count);
        const HIDAL_res result =
            hidal_get_usage_list_difference(current, previous, on.data(), off.data(), count);
        if (make) std::ranges::copy(on, make);
        if (brk) std::ranges::copy(off, brk);
        return toDMResult(result);
    });
}

} // namespace

DMResult toDMResult(HIDAL_res result) {
    LOG_DEBUG(std::string("HIDAL_res: ") + hidal_result_text(result));
    switch (result) {
    case HIDAL_OK:
        return DM_RESULT_SUCCESS;
    case HIDAL_BUFFER_TOO_SMALL:
        return DM_RESULT_BUFFER_TOO_SMALL;
    case HIDAL_INVALID_PARSER:
    case HIDAL_INVALID_REPORT_LENGTH:
    case HIDAL_INCOMPATIBLE_REPORT_ID:
    case HIDAL_INVALID_PARAMETER:
        return DM_RESULT_ILLEGAL_ARGUMENT;
    case HIDAL_USAGE_NOT_FOUND:
    case HIDAL_DATA_INDEX_NOT_FOUND:
    case HIDAL_DATA_INDEX_OUT_OF_RANGE:
    case HIDAL_REPORT_DOES_NOT_EXIST:
    case HIDAL_NO_SUCH_DEVICE:
    case HIDAL_NO_SUCH_DEVICE_ATTRIBUTE:
        return DM_RESULT_NOT_FOUND;
    case HIDAL_NOT_IMPLEMENTED:
        return DM_RESULT_NOT_SUPPORTED;
    default:
        return DM_RESULT_FAIL;
    }
}

DeviceUsage::DeviceUsage(IDeviceAttributes& attributes, ReportType type, std::shared_ptr<HIDAL_Parser> parser,
                         int delayTime)
    : m_attributes(attributes), m_type(type), m_parser(std::move(parser)), m_delayTime(delayTime),
      m_report(reportLength(*attributes.GetDeviceCaps(), type)) {}

// ---- The usage list

DMResult DeviceUsage::AddUsage(const Usage& usage) {
    FUNCLOG;
    return DM_xcptnet([&] {
        m_usages.push_back(usage);
        return DM_RESULT_SUCCESS;
    });
}

DMResult DeviceUsage::AddUsage(uint16_t page, uint16_t usage) {
    return AddUsage(page, usage, 0);
}

DMResult DeviceUsage::AddUsage(uint16_t page, uint16_t usage, unsigned long value) {
    return AddUsage(Usage{page, usage, value});
}

const Usage* DeviceUsage::FindUsage(uint16_t usage) {
    FUNCLOG;
    const auto found = std::ranges::find(m_usages, usage, &Usage::Usage);
    return found == m_usages.end() ? nullptr : &*found;
}

// ---- Changing the buffer

DMResult DeviceUsage::prepare() {
    if (m_usages.empty() || m_prepared) return DM_RESULT_SUCCESS;
    if (!m_parser) return DM_RESULT_FAIL;
    unsigned char id = 0;
    if (GetReportID(m_usages.front().UsagePage, m_usages.front().Usage, id) != DM_RESULT_SUCCESS)
        return DM_RESULT_USAGE_NOT_FOUND;
    // This fails only for an empty buffer, which the operations that change or send it refuse anyway.
    hidal_init_report_buffer_for_id(m_parser.get(), m_type, id, m_report.data(), m_report.size());
    m_prepared = true;
    return DM_RESULT_SUCCESS;
}

DMResult DeviceUsage::GetReport(uint8_t** report, uint32_t* length) {
    FUNCLOG;
    if (!report || !length) return DM_RESULT_ILLEGAL_ARGUMENT;
    const DMResult result = prepare();
    if (result != DM_RESULT_SUCCESS) return result;
    *report = m_report.data();
    *length = static_cast<uint32_t>(m_report.size());
    return DM_RESULT_SUCCESS;
}

DMResult DeviceUsage::prepareForChange() {
    if (prepare() != DM_RESULT_SUCCESS) {
        LOG_ERROR("GetReport failed");
        return DM_RESULT_FAIL;
    }
    if (m_report.empty()) {
        LOG_ERROR("Invalid Report Buffer");
        return DM_RESULT_FAIL;
    }
    return DM_RESULT_SUCCESS;
}

DMResult DeviceUsage::change(const Usage& usage) {
    if (!m_parser) return DM_RESULT_FAIL;
    const auto operation = usage.value != 0 ? hidal_set_usages : hidal_unset_usages;
    return toDMResult(operation(m_parser.get(), m_type, usage.UsagePage, &usage.Usage, 1, m_report.data(),
                                m_report.size()));
}

DMResult DeviceUsage::SetUsage() {
    FUNCLOG;
    DMResult result = prepareForChange();
    if (result != DM_RESULT_SUCCESS || m_usages.empty()) return DM_RESULT_FAIL;
    for (const Usage& usage : m_usages)
        result = change(usage);
    return result;
}

DMResult DeviceUsage::SetOutputUsage(const Usage& usage) {
    FUNCLOG;
    const DMResult result = prepareForChange();
    return result == DM_RESULT_SUCCESS ? change(usage) : result;
}

DMResult DeviceUsage::SetOutputUsage(uint16_t page, uint16_t usage) {
    return SetOutputUsage(page, usage, 0);
}

DMResult DeviceUsage::SetOutputUsage(uint16_t page, uint16_t usage, unsigned long value) {
    return SetOutputUsage(Usage{page, usage, value});
}

DMResult DeviceUsage::SetOutputUsage(unsigned char reportId, uint16_t page, uint16_t usage,
                                     unsigned long value) {
    if (!m_report.empty() && m_report.front() == 0)
        hidal_init_report_buffer_for_id(m_parser.get(), m_type, reportId, m_report.data(), m_report.size());
    return SetOutputUsage(page, usage, value);
}

DMResult DeviceUsage::SetValue(int value) {
    FUNCLOG;
    if (m_usages.empty()) return DM_RESULT_FAIL;
    return SetValue(Usage{m_usages.front().UsagePage, m_usages.front().Usage, static_cast<uint32_t>(value)});
}

DMResult DeviceUsage::SetValue(const Usage& usage) {
    FUNCLOG;
    if (!m_parser) return DM_RESULT_FAIL;
    return toDMResult(hidal_set_value(m_parser.get(), m_type, usage.UsagePage, usage.Usage,
                                      static_cast<uint32_t>(usage.value), m_report.data(),
                                      static_cast<uint32_t>(m_report.size())));
}

DMResult DeviceUsage::SetOutputValue(const Usage& usage) {
    FUNCLOG;
    const DMResult result = prepareForChange();
    return result == DM_RESULT_SUCCESS ? SetValue(usage) : result;
}

DMResult DeviceUsage::SetOutputValue(uint16_t page, uint16_t usage) {
    return SetOutputValue(page, usage, 0);
}

DMResult DeviceUsage::SetOutputValue(uint16_t page, uint16_t usage, unsigned long value) {
    return SetOutputValue(Usage{page, usage, value});
}

// ---- Reading reports

const ICapabilities* DeviceUsage::capabilities() const {
    switch (m_type) {
    case ReportTypeInput:
        return m_attributes.GetInputCaps();
    case ReportTypeOutput:
        return m_attributes.GetOutputCaps();
    case ReportTypeFeature:
        return m_attributes.GetFeatureCaps();
    default:
        return nullptr;
    }
}

template <typename Answer>
bool DeviceUsage::describe(uint16_t page, uint16_t usage, Answer answer) const {
    const ICapabilities* const caps = capabilities();
    if (!caps) return false;
    if (const ButtonCap* const button = caps->GetButtonUsage(page, usage)) {
        answer(button->ReportID, button->DataIndex);
        return true;
    }
    const ValueCap* const value = caps->GetValueUsage(page, usage);
    if (value) answer(value->ReportID, value->DataIndex);
    return value;
}

DMResult DeviceUsage::GetReportID(uint16_t page, uint16_t usage, unsigned char& id) {
    const bool found = describe(page, usage, [&](uint8_t reportId, uint16_t) { id = reportId; });
    return found ? DM_RESULT_SUCCESS : DM_RESULT_NOT_FOUND;
}

DMResult DeviceUsage::GetReportID(uint16_t usage, unsigned char& id) {
    return GetReportID(kVendorPage, usage, id);
}

unsigned DeviceUsage::GetMaxUsageListLength(uint16_t page) {
    return hidal_get_max_usage_list_len(m_parser.get(), m_type, page);
}

DMResult DeviceUsage::GetUsages(uint16_t page, USAGE* usages, unsigned& count) {
    return GetUsages(page, usages, count, m_report.data(), length());
}

DMResult DeviceUsage::GetUsages(uint16_t page, USAGE* usages, unsigned& count, const uint8_t* report,
                                int length) {
    FUNCLOG;
    if (!m_parser) return DM_RESULT_FAIL;
    return toDMResult(hidal_get_usages(m_parser.get(), m_type, page, usages, count, report, size(length)));
}

DMResult DeviceUsage::GetUsage() {
    FUNCLOG;
    if (m_usages.empty() || !m_parser) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        std::vector<USAGE> on(hidal_get_max_data_index(m_parser.get(), m_type));
        unsigned count = static_cast<unsigned>(on.size());
        const DMResult result = GetUsages(m_usages.front().UsagePage, on.data(), count);
        on.resize(result == DM_RESULT_SUCCESS ? std::min<size_t>(count, on.size()) : 0);
        for (Usage& usage : m_usages)
            usage.value = std::ranges::find(on, usage.Usage) != on.end();
        return result;
    });
}

uint32_t DeviceUsage::GetValue() {
    FUNCLOG;
    unsigned value = 0;
    if (m_usages.empty()) return 0;
    const DMResult result = GetValue(m_usages.front().UsagePage, m_usages.front().Usage, value);
    return result == DM_RESULT_SUCCESS ? value : 0;
}

DMResult DeviceUsage::GetValue(uint16_t page, uint16_t usage, unsigned& value) {
    return GetValue(page, usage, m_report.data(), length(), value);
}

DMResult DeviceUsage::GetValue(uint16_t page, uint16_t usage, uint8_t* report, int length, unsigned& value) {
    FUNCLOG;
    if (!m_parser) return DM_RESULT_FAIL;
    return toDMResult(hidal_get_value(m_parser.get(), m_type, page, usage, value, report, size(length)));
}

DMResult DeviceUsage::GetValueArray(uint8_t* out, uint16_t length) {
    FUNCLOG;
    if (m_usages.empty()) return DM_RESULT_FAIL;
    return GetValueArray(m_usages.front().UsagePage, m_usages.front().Usage, out, length);
}

DMResult DeviceUsage::GetValueArray(uint16_t page, uint16_t usage, uint8_t* out, uint16_t length) {
    FUNCLOG;
    if (!m_parser) return DM_RESULT_FAIL;
    return toDMResult(hidal_get_value_array(m_parser.get(), m_type, page, usage, out, length, m_report.data(),
                                            static_cast<uint32_t>(m_report.size())));
}

uint32_t DeviceUsage::GetValueArraySize() {
    FUNCLOG;
    return m_usages.empty() ? 0 : GetValueArraySize(m_usages.front().UsagePage, m_usages.front().Usage);
}

uint32_t DeviceUsage::GetValueArraySize(uint16_t page, uint16_t usage) {
    FUNCLOG;
    return hidal_get_value_array_size(m_parser.get(), m_type, page, usage);
}

DMResult DeviceUsage::GetData(uint16_t page, uint16_t usage, unsigned& value) {
    return GetData(page, usage, m_report.data(), length(), value);
}

DMResult DeviceUsage::GetData(uint16_t page, uint16_t usage, const uint8_t* report, int length,
                              unsigned& value) {
    FUNCLOG;
    uint16_t index = 0;
    const bool found = describe(page, usage, [&](uint8_t, uint16_t dataIndex) { index = dataIndex; });
    if (!m_parser || !found) return DM_RESULT_FAIL;
    return toDMResult(hidal_get_data(m_parser.get(), m_type, index, value, report, size(length)));
}

DMResult DeviceUsage::GetMakeList(USAGE* previous, USAGE* current, USAGE* make, int length) {
    FUNCLOG;
    return compare(previous, current, make, nullptr, size(length));
}

DMResult DeviceUsage::GetBreakList(USAGE* previous, USAGE* current, USAGE* brk, int length) {
    FUNCLOG;
    return compare(previous, current, nullptr, brk, size(length));
}

DMResult DeviceUsage::GetMakeBreakList(USAGE* previous, USAGE* current, USAGE* make, USAGE* brk,
                                       unsigned length) {
    FUNCLOG;
    return compare(previous, current, make, brk, length);
}

// ---- The device

HIDAL_Device* DeviceUsage::device() const {
    return m_parser ? hidal_get_device(m_parser.get()) : nullptr;
}

DMResult DeviceUsage::write(Write feature, Write output, const uint8_t* report, int length) {
    const Write operation = m_type == ReportTypeFeature  ? feature
                            : m_type == ReportTypeOutput ? output
                                                         : nullptr;
    HIDAL_Device* const target = device();
    return operation && target ? toDMResult(operation(target, report, length)) : DM_RESULT_FAIL;
}

DMResult DeviceUsage::WriteReport() {
    FUNCLOG;
    return WriteReport(m_report.data(), length());
}

DMResult DeviceUsage::WriteReport(const uint8_t* report, int length) {
    FUNCLOG;
    if (prepare() != DM_RESULT_SUCCESS) return DM_RESULT_FAIL;
    return write(hidal_write_feature, hidal_write_output, report, length);
}

DMResult DeviceUsage::WriteReportRaw(const uint8_t* report, int length) {
    return write(hidal_set_feature, hidal_write_raw_output, report, length);
}

DMResult DeviceUsage::WriteReportCT(const uint8_t* report, int length) {
    return write(hidal_set_feature, hidal_write_output_control_transfer, report, length);
}

DMResult DeviceUsage::WriteReportWithDelay() {
    FUNCLOG;
    if (m_type == ReportTypeInput || prepare() != DM_RESULT_SUCCESS || !device()) return DM_RESULT_FAIL;
    const DMResult result = write(hidal_write_feature, hidal_write_output, m_report.data(), length());
    if (m_delayTime > 0) Platform::sleepFor(std::chrono::milliseconds(m_delayTime));
    return result;
}

DMResult DeviceUsage::read(Read operation, uint8_t* report, int length) {
    const DMResult prepared = prepare();
    if (prepared != DM_RESULT_SUCCESS) return prepared;
    HIDAL_Device* const source = device();
    return source ? toDMResult(operation(source, report, length)) : DM_RESULT_FAIL;
}

DMResult DeviceUsage::ReadFeature(uint8_t* report, int length) {
    FUNCLOG;
    return read(hidal_get_feature, report, length);
}

/// The buffer is prepared first, so that its first byte tells the device which report is meant.
DMResult DeviceUsage::ReadFeature() {
    return ReadFeature(m_report.data(), length());
}

DMResult DeviceUsage::ReadInput(uint8_t* report, int length) {
    FUNCLOG;
    return read(hidal_get_input_report, report, length);
}

DMResult DeviceUsage::ReadInput() {
    return ReadInput(m_report.data(), length());
}
