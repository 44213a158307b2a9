#pragma once

#include "Portico/Clock.h"
#include "tests/Support/AttachedDevice.h"

#include <chrono>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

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
VirtualDevice::Description device(uint16_t productId = 0x0ABC);

/// Input report 1 with these buttons on.
Bytes buttons(std::initializer_list<uint8_t> on, uint8_t dockState = 0);

/// Input report 10 with a text.
Bytes answer(const std::string& text);

/// What the device has been sent since the last call, in order: "O" or "F" (output, feature) and the report's
/// bytes without zeros at the end, or a text command as it is; joined by "; ".
std::string sent(VirtualDevice& unit);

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
        if (!cases[i].before.empty()) {
            Platform::sleepFor(
                std::chrono::milliseconds(100)); // Before that it may not show its last change.
            unit.setFeature(cases[i].before);
        }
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
std::string version(const IHostCommand& command, VersionType type, uint32_t length = 32);

/// Feeds all beginnings of valid reports and then random ones, each in memory of just its size, so that the
/// address sanitizer sees any byte that is read beyond it.
void feedBrokenReports(IDeviceEvents& events, const std::vector<Bytes>& valid);

} // namespace Family
