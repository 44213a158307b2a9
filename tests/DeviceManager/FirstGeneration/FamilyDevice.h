#pragma once

#include "tests/DeviceManager/FirstGeneration/AttachedDevice.h"

#include <functional>
#include <iomanip>
#include <random>
#include <sstream>

/// Test helpers for the device families: a virtual device with the usages of all of them.
namespace Family {

using Bytes = std::vector<uint8_t>;

/// Input report 1: the buttons of kButtons, eight in a byte, then the dock state (usage D0) in a byte.
constexpr std::initializer_list<uint8_t> kButtons = {0x32, 0x80, 0x81, 0x82, 0x89, 0x8A, 0x8B, 0x9C,
                                                     0xA1, 0xA9, 0xB1, 0xB2, 0xB3, 0xB4, 0xB5, 0xB6,
                                                     0xB7, 0xB9, 0xBB, 0xBD, 0xBF, 0x42, 0xF8, 0xF9};

/// The other reports: input 0F wearing state, input and output 10 texts, output 2 buttons, output 3 data.
/// Every value and every feature usage has a report of its own, whose id is the usage. The ringer is also on
/// the telephony page, in output report 0B.
inline VirtualDevice::Description device(uint16_t productId = 0x0ABC) {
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

/// Input report 1 with these buttons on.
inline Bytes buttons(std::initializer_list<uint8_t> on, uint8_t dockState = 0) {
    Bytes report{1, 0, 0, 0, dockState};
    size_t bit = 0;
    for (const uint8_t usage : kButtons) {
        if (std::ranges::find(on, usage) != on.end()) report[1 + bit / 8] |= 1 << bit % 8;
        ++bit;
    }
    return report;
}

/// Input report 10 with a text.
inline Bytes answer(const std::string& text) {
    Bytes report(64);
    report[0] = 0x10;
    std::ranges::copy(text, report.begin() + 1);
    return report;
}

/// What the device has been sent since the last call, in order: "O" or "F" (output, feature) and the report's
/// bytes without zeros at the end, or a text command as it is; joined by "; ".
inline std::string sent(VirtualDevice& unit) {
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

/// One call and what the device is sent for it.
template <typename Command>
struct Case {
    Bytes before;                     ///< a feature report that the device has
    std::function<int(Command&)> act; ///< answers a result or a value
    int answer;
    std::string sent;
};

template <typename Command>
void check(VirtualDevice& unit, Command& command, const std::vector<Case<Command>>& cases) {
    sent(unit);
    for (size_t i = 0; i < cases.size(); ++i) {
        SCOPED_TRACE(testing::Message() << "case " << i << ", to send \"" << cases[i].sent << '"');
        if (!cases[i].before.empty()) unit.setFeature(cases[i].before);
        EXPECT_EQ(cases[i].act(command), cases[i].answer);
        EXPECT_EQ(sent(unit), cases[i].sent);
    }
}

/// A call of this operation, for a case.
template <typename Operation, typename... Arguments>
auto call(Operation operation, Arguments... arguments) {
    return [=](auto& command) { return static_cast<int>(std::invoke(operation, command, arguments...)); };
}

/// The value that a getter gives, or minus its result when that is a failure.
template <typename Value, typename Interface>
auto value(DMResult (Interface::*getter)(Value&) const) {
    return [=](const auto& command) {
        Value found{};
        const DMResult result = (static_cast<const Interface&>(command).*getter)(found);
        return result == DM_RESULT_SUCCESS ? static_cast<int>(found) : -static_cast<int>(result);
    };
}

/// The version's text, or the result of a failure, with a "!" when that has touched the buffer.
inline std::string version(const IHostCommand& command, VersionType type, uint32_t length = 32) {
    wchar_t text[33] = L"untouched";
    const DMResult result = command.getVersion(type, text, length);
    if (result != DM_RESULT_SUCCESS)
        return std::to_string(result) + (text == std::wstring(L"untouched") ? "" : "!");
    return {text, text + std::wcslen(text)};
}

/// Feeds all beginnings of valid reports and then random ones, each in memory of just its size, so that the
/// address sanitizer sees any byte that is read beyond it.
inline void feedBrokenReports(IDeviceEvents& events, const std::vector<Bytes>& valid) {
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
