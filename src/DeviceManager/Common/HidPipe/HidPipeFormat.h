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

/// A message's first report holds the report id, 0xFF, the sequence number 1, the message number, 1, the
/// total length (16 bits), the length of the payload in this report (16 bits) and the payload. Every further
/// report holds the report id, 0xFF, its sequence number, `HIDPipeCommand::Continuation` and the payload.
/// Numbers are little-endian. Texts have one 16-bit unit for each character, and no terminator.
namespace HidPipe {

constexpr int32_t kFirstHeader = 9;
constexpr int32_t kNextHeader = 4;

/// Returns one wide character for every two bytes. An odd byte at the end is left out.
std::wstring readText(const uint8_t* bytes, size_t length);

} // namespace HidPipe
