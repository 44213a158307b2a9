#pragma once

#include <cstdint>
#include <string_view>

/// The library's own log: the standard output, one write for each line of at most 199 characters. No text is
/// taken as a format.
namespace CxAudio {

/// Levels are sets of bits, which choose the prefix of a line.
namespace LogLevel {
constexpr uint32_t kError = 0x01;
constexpr uint32_t kSystemError = 0x03;
constexpr uint32_t kConnection = 0x04;
constexpr uint32_t kReports = 0x08;
constexpr uint32_t kNote = 0x10;
constexpr uint32_t kRecords = 0x20;
constexpr uint32_t kFileSystem = 0x40;
constexpr uint32_t kWarning = 0x80;
} // namespace LogLevel

void LogMessage(uint32_t level, std::string_view text);
void LogString(uint32_t level, std::string_view label, std::string_view text);
void LogNumber(uint32_t level, std::string_view label, unsigned long number);
void LogNumberInt(uint32_t level, std::string_view label, int number);
void LogNumber2(uint32_t level, std::string_view label, unsigned long from, unsigned long to);
void LogNumber3(uint32_t level, std::string_view label, unsigned long place, unsigned long from,
                unsigned long to);

// On Linux the log has no wide texts, no callbacks and no system error of its own.
inline void LogUnicodeString(uint32_t, std::string_view, std::wstring_view) {}
using LogCallback = void (*)(void* context, const char* text);
inline void SetLogCallbackRoutine(void*, LogCallback) {}
inline void SetErrorCallbackRoutine(void*, LogCallback) {}
inline uint32_t GetLastSystemError() {
    return 0;
}

} // namespace CxAudio
