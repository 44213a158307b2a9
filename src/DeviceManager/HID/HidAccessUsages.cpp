#include "DeviceManager/HID/HIDAL_Device.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <vector>

using namespace std::chrono_literals;

namespace {

template <typename Operation>
HIDAL_res forward(const HIDAL_Parser* holder, Operation run) {
    const auto parser = holder ? holder->parser() : nullptr;
    if (!parser) return HIDAL_INVALID_PARSER;
    return run(*parser) ? HIDAL_OK : HIDAL_ERROR;
}

/// Writes what `a` has and `b` lacks.
void difference(const uint16_t a[], const uint16_t b[], uint16_t onlyInA[], uint32_t count) {
    std::copy_if(a, a + count, onlyInA,
                 [&](uint16_t usage) { return usage != 0 && std::find(b, b + count, usage) == b + count; });
}

} // namespace

HIDAL_res hidal_get_usages(HIDAL_Parser* holder, ReportType type, uint16_t usagePage, uint16_t usages[],
                           uint32_t& count, const uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.getUsages(type, usagePage, usages, count, report, length);
    });
}

HIDAL_res hidal_set_usages(HIDAL_Parser* holder, ReportType type, uint16_t usagePage, const uint16_t usages[],
                           size_t number, uint8_t* report, size_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.setUsages(type, usagePage, usages, static_cast<uint32_t>(number), report,
                                static_cast<uint32_t>(length));
    });
}

HIDAL_res hidal_unset_usages(HIDAL_Parser* holder, ReportType type, uint16_t usagePage,
                             const uint16_t usages[], size_t number, uint8_t* report, size_t length) {
    Platform::sleepFor(1ms);
    return forward(holder, [&](const hid_parser& parser) {
        return parser.unsetUsages(type, usagePage, usages, static_cast<uint32_t>(number), report,
                                  static_cast<uint32_t>(length));
    });
}

HIDAL_res hidal_get_value(HIDAL_Parser* holder, ReportType type, uint16_t usagePage, uint16_t usage,
                          uint32_t& value, const uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.getValue(type, usagePage, usage, value, report, length);
    });
}

HIDAL_res hidal_set_value(HIDAL_Parser* holder, ReportType type, uint16_t usagePage, uint16_t usage,
                          uint32_t value, uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.setValue(type, usagePage, usage, value, report, length);
    });
}

HIDAL_res hidal_get_value_array(HIDAL_Parser* holder, ReportType type, uint16_t usagePage, uint16_t usage,
                                uint8_t* out, uint16_t outLength, const uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.getValueArray(type, usagePage, usage, out, outLength, report, length);
    });
}

uint32_t hidal_get_value_array_size(HIDAL_Parser* holder, ReportType type, uint16_t usagePage,
                                    uint16_t usage) {
    uint32_t size = 0;
    forward(holder,
            [&](const hid_parser& parser) { return parser.getValueArraySize(size, type, usagePage, usage); });
    return size;
}

uint32_t hidal_get_max_usage_list_len(HIDAL_Parser* holder, ReportType type, uint16_t usagePage) {
    const auto parser = holder ? holder->parser() : nullptr;
    return parser ? parser->getMaxUsageListLen(type, usagePage) : 0;
}

uint32_t hidal_get_max_data_index(HIDAL_Parser* holder, ReportType type) {
    const auto parser = holder ? holder->parser() : nullptr;
    return parser ? parser->getMaxDataIndex(type) : 0;
}

HIDAL_res hidal_get_data(HIDAL_Parser* holder, ReportType type, uint16_t dataIndex, uint32_t& value,
                         const uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.getData(type, dataIndex, value, report, length);
    });
}

HIDAL_res hidal_set_data(HIDAL_Parser* holder, ReportType type, uint16_t dataIndex, uint32_t bit,
                         uint8_t* report, uint32_t length) {
    return forward(holder, [&](const hid_parser& parser) {
        return parser.setData(type, dataIndex, bit, report, length);
    });
}

HIDAL_res hidal_get_device_capabilities(HIDAL_Parser* holder, DeviceCaps* caps) {
    if (holder && !caps) return HIDAL_INVALID_PARAMETER;
    return forward(holder, [&](const hid_parser& parser) { return parser.getDeviceCaps(caps); });
}

HIDAL_res hidal_get_value_caps(HIDAL_Parser* holder, ReportType type, std::vector<ValueCap>& caps) {
    return forward(holder, [&](const hid_parser& parser) { return parser.getDeviceValueCaps(type, caps); });
}

HIDAL_res hidal_get_button_caps(HIDAL_Parser* holder, ReportType type, std::vector<ButtonCap>& caps) {
    return forward(holder, [&](const hid_parser& parser) { return parser.getDeviceButtonCaps(type, caps); });
}

void hidal_dump_report_descriptor(HIDAL_Parser* holder) {
    if (const auto parser = holder ? holder->parser() : nullptr) parser->dump();
}

HIDAL_res hidal_init_report_buffer_for_id(HIDAL_Parser*, ReportType, uint8_t reportId, uint8_t* buffer,
                                          size_t length) {
    if (!buffer || length == 0) return HIDAL_ERROR;
    std::fill_n(buffer, length, uint8_t{0});
    buffer[0] = reportId;
    return HIDAL_OK;
}

HIDAL_res hidal_get_usage_list_difference(const uint16_t a[], const uint16_t b[], uint16_t onlyInA[],
                                          uint16_t onlyInB[], uint32_t count) {
    difference(a, b, onlyInA, count);
    difference(b, a, onlyInB, count);
    return HIDAL_OK;
}
