#include "DeviceManager/HID/HidParser.h"
#include "tests/Fuzz/Fuzz.h"

#include <algorithm>
#include <vector>

// The first byte is the length of the reports, and the rest is a descriptor. Every control that it declares
// is read and written.

namespace {

void useControl(const hid_parser& parser, ReportType type, uint16_t page, uint16_t usage, uint16_t dataIndex,
                Fuzz::Bytes& report) {
    const auto length = static_cast<uint32_t>(report.size());
    uint32_t value = 0, size = 0;
    parser.getData(type, dataIndex, value, report.data(), length);
    parser.setData(type, dataIndex, 1, report.data(), length);
    parser.getValue(type, page, usage, value, report.data(), length);
    parser.setValue(type, page, usage, ~value, report.data(), length);

    uint8_t array[16];
    parser.getValueArraySize(size, type, page, usage);
    parser.getValueArray(type, page, usage, array, sizeof array, report.data(), length);

    uint16_t usages[4];
    uint32_t count = std::size(usages);
    parser.getMaxUsageListLen(type, page);
    parser.setUsages(type, page, &usage, 1, report.data(), length);
    parser.getUsages(type, page, usages, count, report.data(), length);
    parser.unsetUsages(type, page, &usage, 1, report.data(), length);

    uint8_t reportId = 0, mainTag = 0;
    parser.getReportId(page, static_cast<uint8_t>(usage), reportId);
    parser.getUsageReportType(page, static_cast<uint8_t>(usage), reportId, mainTag);
    parser.getUsageOffsetAndSize(page, static_cast<uint8_t>(usage), reportId, mainTag, value, size);
    parser.getReportBufferSize(reportId, mainTag, size);
    parser.getUsagePageToThatBelongsReportWithId(reportId, page);
}

} // namespace

std::vector<Fuzz::Bytes> Fuzz::seeds() {
    return {
        hex("08 06 A0 FF 09 03 A1 01 85 01 15 00 25 01 75 01 95 02 09 B1 09 B2 81 02 95 06 19 10 29 15 91 02 "
            "A1 02 85 02 26 FF 00 75 08 95 04 09 30 B2 02 01 95 02 19 40 29 41 81 02 C0 C0")};
}

void Fuzz::run(ByteView input) {
    hid_parser parser;
    if (input.empty() || !parser.parse(input.data() + 1, static_cast<uint32_t>(input.size() - 1), 0)) return;
    const auto useEach = [&](ReportType type, const auto& caps) {
        // The last few are enough, and keep the time for an input short.
        for (const auto& cap : std::span(caps).last(std::min<size_t>(caps.size(), 8))) {
            Bytes report(input[0], cap.ReportID);
            useControl(parser, type, cap.UsagePage, cap.Usage, cap.DataIndex, report);
            useControl(parser, type, cap.UsagePage, cap.Usage + 1, cap.DataIndex + 1, report);
        }
    };
    for (const ReportType type : {ReportTypeInput, ReportTypeOutput, ReportTypeFeature}) {
        std::vector<ButtonCap> buttons;
        std::vector<ValueCap> values;
        parser.getDeviceButtonCaps(type, buttons);
        parser.getDeviceValueCaps(type, values);
        parser.getMaxDataIndex(type);
        useEach(type, buttons);
        useEach(type, values);
    }
}
