#include "tests/Support/FamilyDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cwchar>
#include <iomanip>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

namespace Family {

VirtualDevice::Description device(uint16_t productId) {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.productId = productId;
    device.versionNumber = 0x1A2D;
    B descriptor(0xFFA0, 3);
    descriptor.buttons(B::Input, 1, kButtons)
        .value(B::Input, 1, 0xD0, 8)
        .value(B::Input, 0x0F, 0x71, 8)
        .value(B::Input, 0x10, 0x30, 8, 63)
        .value(B::Output, 0x10, 0x30, 8, 63)
        .value(B::Output, 3, 0x66, 8, 63)
        .value(B::Output, 0x31, 0x31, 8)
        .value(B::Output, 0x83, 0x83, 8)
        .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0x91, 0x92, 0x93, 0x94, 0x9B, 0x9E, 0xA1, 0xB5});
    for (const uint8_t usage : {0x84, 0x85, 0x8D})
        descriptor.value(B::Input, usage, usage, 16);
    for (const uint8_t usage : {0x10, 0x11, 0x25, 0xA2, 0xAA, 0xC2, 0xC8})
        descriptor.value(B::Feature, usage, usage, 16);
    for (const uint8_t usage : {0x80, 0x81, 0x87, 0x9A, 0x9F, 0xA5, 0xA9, 0xC7})
        descriptor.value(B::Feature, usage, usage, 8);
    for (const uint8_t usage : {0x01, 0x70, 0x99, 0x9C, 0x9D, 0xA1, 0xB5, 0xCF, 0xD7, 0xD8})
        descriptor.buttons(B::Feature, usage, {usage});
    descriptor.value(B::Feature, 0x09, 0x09, 8, 3);
    descriptor.page(0x0B).buttons(B::Output, 0x0B, {0x9E});
    device.descriptor = descriptor.build();
    return device;
}

Bytes buttons(std::initializer_list<uint8_t> on, uint8_t dockState) {
    Bytes report{1, 0, 0, 0, dockState};
    size_t bit = 0;
    for (const uint8_t usage : kButtons) {
        if (std::ranges::find(on, usage) != on.end()) report[1 + bit / 8] |= 1 << bit % 8;
        ++bit;
    }
    return report;
}

Bytes answer(const std::string& text) {
    Bytes report(64);
    report[0] = 0x10;
    std::ranges::copy(text, report.begin() + 1);
    return report;
}

std::string sent(VirtualDevice& unit) {
    std::ostringstream all;
    for (const VirtualDevice::Written& written : unit.written()) {
        Bytes report = written.report;
        while (report.size() > 1 && report.back() == 0)
            report.pop_back();
        if (all.tellp() > 0) all << "; ";
        if (report[0] == 0x10 && report.size() > 2 && report[1] == 'O') {
            all << std::string(report.begin() + 1, report.end());
            continue;
        }
        all << static_cast<char>(written.kind);
        for (const uint8_t byte : report)
            all << ' ' << std::hex << std::uppercase << std::setw(2) << std::setfill('0') << int{byte};
    }
    unit.forget();
    return all.str();
}

std::string version(const IHostCommand& command, VersionType type, uint32_t length) {
    wchar_t text[33] = L"untouched";
    const DMResult result = command.getVersion(type, text, length);
    if (result != DM_RESULT_SUCCESS)
        return std::to_string(result) + (text == std::wstring(L"untouched") ? "" : "!");
    return {text, text + std::wcslen(text)};
}

void feedBrokenReports(IDeviceEvents& events, const std::vector<Bytes>& valid) {
    const auto feed = [&](const uint8_t* bytes, size_t length) {
        const std::unique_ptr<uint8_t[]> exact(new uint8_t[length]);
        std::copy_n(bytes, length, exact.get());
        events.setInputReport(exact.get(), static_cast<int32_t>(length));
    };
    for (const Bytes& report : valid)
        for (size_t length = 0; length <= report.size(); ++length)
            feed(report.data(), length);
    constexpr uint8_t ids[] = {1, 3, 5, 6, 7, 8, 9, 10, 0x0F, 0x10, 0x84};
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        Bytes report(1 + random() % 70);
        for (uint8_t& byte : report)
            byte = static_cast<uint8_t>(random());
        report[0] = ids[random() % std::size(ids)];
        feed(report.data(), report.size());
    }
    EXPECT_EQ(events.setInputReport(nullptr, 4), DM_RESULT_FAIL);
}

} // namespace Family
