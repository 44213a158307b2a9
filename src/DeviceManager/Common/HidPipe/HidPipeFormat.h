#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// Message numbers of the HID pipe, by which host and display devices exchange structured messages over
/// reports.
enum class HIDPipeCommand : uint8_t {
    Locale = 6,
    DateTime = 7,
    Presence = 8,
    MultiCallState = 9,
    CallerName = 10,
    FriendlyName = 11,
    DateTimeFormat = 12,
    DefaultSoftphone = 13,
    SoftphoneName = 14,
    MakeCall = 15,     ///< from the device only
    Continuation = 16, ///< a further report of the message before it
    DfuData = 17,
};

/// A message's first report: report id, 0xFF, sequence number 1, message number, 1, total length (16 bits),
/// length of the payload in this report (16 bits), payload. Every further one: report id, 0xFF, sequence
/// number, 16, payload. Numbers are little-endian, texts UTF-16 without terminator.
namespace HidPipe {

constexpr int32_t kFirstHeader = 9;
constexpr int32_t kNextHeader = 4;

/// One wide character for every two bytes; a last odd one is left out.
std::wstring readText(const uint8_t* bytes, size_t length);

} // namespace HidPipe
