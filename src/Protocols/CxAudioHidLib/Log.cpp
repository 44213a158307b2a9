#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace CxAudio {
namespace {

constexpr size_t kLongestLine = 199;

const char* prefixOf(uint32_t level) {
    // clang-format off
    constexpr std::pair<uint32_t, const char*> kPrefixes[] = {
        {LogLevel::kWarning,    "WARN: "},
        {LogLevel::kConnection, "CON:  "},
        {LogLevel::kRecords,    "S37:  "},
        {LogLevel::kFileSystem, "SFS:  "},
        {LogLevel::kReports,    "IO:   "},
    };
    // clang-format on
    for (const auto& [bit, prefix] : kPrefixes)
        if (level & bit) return prefix;
    return "INFO: ";
}

std::string bothWays(unsigned long number) {
    char text[48];
    std::snprintf(text, sizeof text, "0x%lX (%ld)", number, static_cast<long>(number));
    return text;
}

} // namespace

void LogMessage(uint32_t level, std::string_view text) {
    std::string line = std::string(prefixOf(level)).append(text);
    line.resize(std::min(line.size(), kLongestLine - 1));
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stdout);
    std::fflush(stdout);
}

void LogString(uint32_t level, std::string_view label, std::string_view text) {
    LogMessage(level, std::string(label).append(": ").append(text));
}

void LogNumber(uint32_t level, std::string_view label, unsigned long number) {
    LogString(level, label, bothWays(number));
}

void LogNumberInt(uint32_t level, std::string_view label, int number) {
    char text[32];
    std::snprintf(text, sizeof text, "0x%X (%d)", static_cast<unsigned>(number), number);
    LogString(level, label, text);
}

void LogNumber2(uint32_t level, std::string_view label, unsigned long from, unsigned long to) {
    LogString(level, label, bothWays(from) + " -> " + bothWays(to));
}

void LogNumber3(uint32_t level, std::string_view label, unsigned long place, unsigned long from,
                unsigned long to) {
    char text[24];
    std::snprintf(text, sizeof text, "0x%lX [", place);
    LogString(level, label, text + bothWays(from) + " => " + bothWays(to) + "]");
}

} // namespace CxAudio
