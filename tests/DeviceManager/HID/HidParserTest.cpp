#include "DeviceManager/HID/HidParser.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

hid_parser parsed(const Bytes& descriptor, uint16_t page = 0xFFA0) {
    hid_parser parser;
    EXPECT_TRUE(parser.parse(descriptor.data(), static_cast<uint32_t>(descriptor.size()), page));
    return parser;
}

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Items of the descriptors below.
const Bytes kOpen{0x06, 0xA0, 0xFF, 0x09, 0x03, 0xA1, 0x01};
const Bytes kClose{0xC0};
const Bytes kOneBit{0x75, 0x01};
Bytes count(uint8_t number) {
    return {0x95, number};
}
Bytes usage(uint8_t id) {
    return {0x09, id};
}
const Bytes kInput{0x81, 0x02};
const Bytes kOutput{0x91, 0x02};

TEST(HidParser, DescribesADeviceByItsCapabilities) {
    const hid_parser parser = parsed(VirtualDevice::standard().descriptor);
    DeviceCaps caps;
    ASSERT_TRUE(parser.getDeviceCaps(&caps));
    EXPECT_EQ(caps.UsagePage, 0xFFA0);
    EXPECT_EQ(caps.Usage, 3);
    EXPECT_EQ(caps.InputReportByteLength, 64);
    EXPECT_EQ(caps.OutputReportByteLength, 64);
    EXPECT_EQ(caps.FeatureReportByteLength, 3);
    EXPECT_EQ(caps.NumberInputButtonCaps, 2);
    EXPECT_EQ(caps.NumberInputValueCaps, 1);
    EXPECT_EQ(caps.NumberInputDataIndices, 3);
    EXPECT_EQ(caps.NumberOutputButtonCaps, 4);
    EXPECT_FALSE(parser.getDeviceCaps(nullptr));

    std::vector<ButtonCap> buttons;
    parser.getDeviceButtonCaps(ReportTypeOutput, buttons);
    ASSERT_EQ(buttons.size(), 4u);
    EXPECT_EQ(buttons[2].Usage, 0xF2);
    EXPECT_EQ(buttons[2].UsagePage, 0xFFA0);
    EXPECT_EQ(buttons[2].ReportID, 2);
    EXPECT_EQ(buttons[2].DataIndex, 2);
    EXPECT_EQ(buttons[2].LinkUsage, 3);
    parser.getDeviceButtonCaps(static_cast<ReportType>(3), buttons);
    EXPECT_TRUE(buttons.empty());

    std::vector<ValueCap> values;
    parser.getDeviceValueCaps(ReportTypeFeature, values);
    ASSERT_EQ(values.size(), 2u);
    EXPECT_EQ(values[1].Usage, 0xC2);
    EXPECT_EQ(values[1].BitSize, 10);
    EXPECT_EQ(values[1].ReportCount, 1);

    uint32_t size = 0;
    EXPECT_TRUE(parser.getReportBufferSize(5, hid_parser::Output, size));
    EXPECT_EQ(size, 63u);
    EXPECT_FALSE(parser.getReportBufferSize(5, hid_parser::Collection, size));
    EXPECT_FALSE(parser.getReportBufferSize(99, hid_parser::Output, size));
    uint8_t id = 0;
    EXPECT_TRUE(parser.getReportId(0xFFA0, 0xF2, id));
    EXPECT_EQ(id, 2);
    uint8_t tag = 0;
    EXPECT_TRUE(parser.getUsageReportType(0xFFA0, 0xB5, 6, tag));
    EXPECT_EQ(tag, hid_parser::Feature);
    uint32_t offset = 0;
    EXPECT_TRUE(parser.getUsageOffsetAndSize(0xFFA0, 0xB5, 2, hid_parser::Output, offset, size));
    EXPECT_EQ(offset, 3u);
    EXPECT_EQ(size, 1u);
}

TEST(HidParser, ReadsAndWritesFieldsOfReports) {
    const hid_parser parser = parsed(VirtualDevice::standard().descriptor);

    Bytes output(64);
    const uint16_t lamps[] = {0x8D, 0xF2, 0x77};
    EXPECT_TRUE(parser.setUsages(ReportTypeOutput, 0xFFA0, lamps, 3, output.data(), 64));
    EXPECT_EQ(output[0], 2) << "a first byte of 0 takes the report id";
    EXPECT_EQ(output[1], 0x05);
    uint16_t found[4] = {};
    uint32_t number = 1;
    EXPECT_TRUE(parser.getUsages(ReportTypeOutput, 0xFFA0, found, number, output.data(), 64));
    EXPECT_EQ(number, 1u) << "no more than there is room for";
    number = 4;
    parser.getUsages(ReportTypeOutput, 0xFFA0, found, number, output.data(), 64);
    EXPECT_EQ(number, 2u);
    EXPECT_EQ(found[1], 0xF2);
    parser.unsetUsages(ReportTypeOutput, 0xFFA0, lamps, 1, output.data(), 64);
    EXPECT_EQ(output[1], 0x04);
    output[0] = 9;
    number = 4;
    parser.getUsages(ReportTypeOutput, 0xFFA0, found, number, output.data(), 64);
    EXPECT_EQ(number, 0u) << "another report's buffer";

    Bytes feature(3);
    EXPECT_TRUE(parser.setValue(ReportTypeFeature, 0xFFA0, 0xC2, 0x2FF, feature.data(), 3));
    EXPECT_EQ(feature, (Bytes{4, 0xFF, 0x02}));
    EXPECT_FALSE(parser.setValue(ReportTypeFeature, 0xFFA0, 0xC2, 0x400, feature.data(), 3)) << "too large";
    EXPECT_EQ(feature, (Bytes{4, 0xFF, 0x02}));
    Bytes negative(3);
    EXPECT_TRUE(
        parser.setValue(ReportTypeFeature, 0xFFA0, 0xC2, static_cast<uint32_t>(-1), negative.data(), 3));
    EXPECT_EQ(negative, (Bytes{4, 0xFF, 0x03}));
    uint32_t value = 0;
    EXPECT_TRUE(parser.getValue(ReportTypeFeature, 0xFFA0, 0xC2, value, feature.data(), 3));
    EXPECT_EQ(value, 0x2FFu);
    EXPECT_TRUE(parser.getData(ReportTypeFeature, 1, value, feature.data(), 3));
    EXPECT_EQ(value, 0x2FFu);

    Bytes command(64);
    for (uint8_t i = 0; i < 64; ++i)
        command[i] = i;
    Bytes bytes(63);
    EXPECT_TRUE(parser.getValueArray(ReportTypeInput, 0xFFA0, 0x30, bytes.data(), 63, command.data(), 64));
    EXPECT_EQ(bytes, Bytes(command.begin() + 1, command.end()));
    EXPECT_TRUE(parser.getValueArraySize(value, ReportTypeInput, 0xFFA0, 0x30));
    EXPECT_EQ(value, 63u);
}

TEST(HidParser, SwitchesAUsageInsideARange) {
    // The usages 20 to 23 and 30 to 37 share ten bits, so the last two have none.
    const Bytes ranges{0x19, 0x20, 0x29, 0x23, 0x19, 0x30, 0x29, 0x37};
    const hid_parser parser = parsed(kOpen + ranges + kOneBit + count(10) + kInput + kClose);
    Bytes report(3);
    const uint16_t usages[] = {0x22, 0x20, 0x35, 0x36};
    parser.setUsages(ReportTypeInput, 0xFFA0, usages, 4, report.data(), 3);
    EXPECT_EQ(report, (Bytes{0, 0x05, 0x02}));
    parser.unsetUsages(ReportTypeInput, 0xFFA0, usages, 1, report.data(), 3);
    EXPECT_EQ(report, (Bytes{0, 0x01, 0x02}));
}

TEST(HidParser, StaysWithinTheBuffer) {
    const hid_parser parser = parsed(VirtualDevice::standard().descriptor);
    Bytes tooShort{4, 0xFF}; // the address sanitizer watches its end
    uint32_t value = 7;
    EXPECT_FALSE(parser.getValue(ReportTypeFeature, 0xFFA0, 0xC2, value, tooShort.data(), 2));
    EXPECT_FALSE(parser.setValue(ReportTypeFeature, 0xFFA0, 0xC2, 0, tooShort.data(), 2));
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(tooShort[1], 0xFF);
    Bytes idOnly{2};
    EXPECT_FALSE(parser.setData(ReportTypeOutput, 0, 1, idOnly.data(), 1));
    Bytes more(64);
    EXPECT_FALSE(parser.getValueArray(ReportTypeInput, 0xFFA0, 0x30, more.data(), 64, more.data(), 64));
    uint16_t found[4];
    uint32_t number = 4;
    EXPECT_TRUE(parser.getUsages(ReportTypeOutput, 0xFFA0, found, number, idOnly.data(), 1));
    EXPECT_EQ(number, 0u);

    const Bytes huge = kOpen + usage(0x20) + Bytes{0x77, 0xFF, 0xFF, 0xFF, 0xFF} + count(2) + kInput + kClose;
    const hid_parser wide = parsed(huge);
    EXPECT_FALSE(wide.getValue(ReportTypeInput, 0xFFA0, 0x20, value, more.data(), 64));
    const Bytes fiveBytes = kOpen + usage(0x20) + Bytes{0x75, 40} + count(1) + kOutput + kClose;
    Bytes report(6, 0xFF);
    EXPECT_TRUE(parsed(fiveBytes).setValue(ReportTypeOutput, 0xFFA0, 0x20, 0x01020304, report.data(), 6));
    EXPECT_EQ(report, (Bytes{0xFF, 4, 3, 2, 1, 0}));
}

TEST(HidParser, KeepsTheLimitsThatDevicesAreBuiltFor) {
    uint32_t value = 0;
    const Bytes on{0, 0x01};

    const hid_parser wide = parsed(kOpen + Bytes{0x0A, 0x23, 0x01} + kOneBit + count(1) + kInput + kClose);
    EXPECT_TRUE(wide.getValue(ReportTypeInput, 0xFFA0, 0x23, value, on.data(), 2));
    EXPECT_FALSE(wide.getValue(ReportTypeInput, 0xFFA0, 0x123, value, on.data(), 2));
    EXPECT_TRUE(wide.getValue(static_cast<ReportType>(3), 0xFFA0, 0x23, value, on.data(), 2));

    // a range with a page of its own, ended by the next item's page again; its minimum is unsigned
    const hid_parser range =
        parsed(kOpen + Bytes{0x1B, 0x20, 0x00, 0x0B, 0x00, 0x29, 0x27} + Bytes{0x15, 0xFF, 0x75, 0x02} +
               count(8) + kInput + usage(0x40) + kInput + kClose);
    std::vector<ValueCap> caps;
    range.getDeviceValueCaps(ReportTypeInput, caps);
    ASSERT_EQ(caps.size(), 2u);
    EXPECT_EQ(caps[0].UsagePage, 0x0B);
    EXPECT_EQ(caps[0].UsageMin, 0x20);
    EXPECT_EQ(caps[0].UsageMax, 0x27);
    EXPECT_EQ(caps[0].DataIndexMax, 7);
    EXPECT_EQ(caps[0].LogicalMin, 255u);
    EXPECT_EQ(caps[1].UsagePage, 0xFFA0);
    EXPECT_EQ(caps[1].DataIndex, 8);
    const Bytes zeros(5);
    EXPECT_FALSE(range.getValue(ReportTypeInput, 0x0B, 0x21, value, zeros.data(), 5)) << "no single value";

    // Push and Pop change nothing: 9 one-bit fields in all
    const hid_parser nine =
        parsed(kOpen + kOneBit + Bytes{0xA4} + count(9) + Bytes{0xB4} + usage(1) + kInput + kClose);
    DeviceCaps device;
    nine.getDeviceCaps(&device);
    EXPECT_EQ(device.InputReportByteLength, 3);

    // what follows two ends of inner collections is outside any, yet takes its place in the report
    const Bytes inner{0xA1, 0x00};
    const hid_parser nested = parsed(kOpen + inner + inner + kOneBit + count(1) + usage(1) + kInput + kClose +
                                     kClose + usage(2) + kInput + kClose);
    EXPECT_EQ(nested.getMaxUsageListLen(ReportTypeInput, 0xFFA0), 1u);
    EXPECT_EQ(nested.getMaxDataIndex(ReportTypeInput), 2u);
    const Bytes second{0, 0x02};
    EXPECT_TRUE(nested.getValue(ReportTypeInput, 0xFFA0, 2, value, second.data(), 2));
    EXPECT_EQ(value, 1u);
}

TEST(HidParser, RefusesWhatItCannotServe) {
    const Bytes body = kOneBit + count(1) + usage(1) + kInput + kClose;
    const Bytes consumer = Bytes{0x05, 0x0C, 0x09, 0x01, 0xA1, 0x01} + body;
    // clang-format off
    struct {
        const char* what;
        Bytes descriptor;
        uint16_t page;
        bool accepted;
    } const cases[] = {
        {"another page",              consumer,                         0xFFA0, false},
        {"the descriptor's own page", consumer,                         0,      true},
        {"nothing",                   {},                               0,      false},
        {"a reserved global item",    kOpen + Bytes{0xC4} + body,       0xFFA0, false},
        {"a reserved local item",     kOpen + Bytes{0x68} + body,       0xFFA0, false},
        {"a cut last item",           kOpen + body + Bytes{0x27, 0x01}, 0xFFA0, true},
    };
    // clang-format on
    for (const auto& test : cases) {
        hid_parser parser;
        EXPECT_EQ(
            parser.parse(test.descriptor.data(), static_cast<uint32_t>(test.descriptor.size()), test.page),
            test.accepted)
            << test.what;
    }

    const Bytes brokenAtTheEnd = kOpen + body + Bytes{0xC4};
    hid_parser parser;
    EXPECT_FALSE(parser.parse(brokenAtTheEnd.data(), static_cast<uint32_t>(brokenAtTheEnd.size()), 0xFFA0));
    uint32_t value = 0;
    const Bytes on{0, 0x01};
    EXPECT_FALSE(parser.getValue(ReportTypeInput, 0xFFA0, 1, value, on.data(), 2))
        << "nothing of it is served";
}

TEST(HidParser, TellsControlsByFlagsAndLimits) {
    // clang-format off
    struct {
        uint32_t flags, minimum, maximum;
        bool onOff, oneShot, momentary;
    } const cases[] = {
        {0x26, 0xFFFF, 1, true,  false, false}, // relative, no preferred state
        {0x06, 0,      1, true,  true,  false}, // relative
        {0x22, 0,      1, true,  false, false}, // absolute, no preferred state
        {0x02, 0,      1, false, false, true},  // absolute
        {0x03, 0,      1, false, false, false}, // a constant
    };
    // clang-format on
    for (const auto& [flags, minimum, maximum, onOff, oneShot, momentary] : cases) {
        EXPECT_EQ(isOnOffControl(flags, minimum, maximum), onOff) << flags;
        EXPECT_EQ(isOneShotControl(flags, minimum, maximum), oneShot) << flags;
        EXPECT_EQ(isMomentaryControl(flags, minimum, maximum), momentary) << flags;
        EXPECT_FALSE(isRetriggerControl(flags, minimum, maximum));
    }
}

} // namespace
