#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <filesystem>

namespace CxAudio {
namespace {

template <typename... Values>
Status print(char* buffer, size_t size, size_t minimum, const char* format, Values... values) {
    CX_TRY(CheckAndZeroBuffer(buffer, size, minimum));
    const int length = std::snprintf(buffer, size, format, values...);
    if (length < 0) return Status::SystemError;
    return static_cast<size_t>(length) < size ? Status::Ok : Status::InsufficientBufferSize;
}

} // namespace

Status CxUtilsCheckPreConditions(std::initializer_list<_CXHID_PRECONDITION> conditions) {
    for (const auto& condition : conditions)
        if (condition.isViolated) return condition.status;
    return conditions.size() == 0 ? Status::InvalidOperation : Status::Ok;
}

Status CheckAndZeroBuffer(void* buffer, size_t size, size_t minimum) {
    if (!buffer) return Status::InvalidBuffer;
    if (size == 0) return Status::InvalidBufferSize;
    if (size < minimum) return Status::InsufficientBufferSize;
    std::memset(buffer, 0, size);
    return Status::Ok;
}

bool GetHexNumber(std::string_view text, size_t count, uint32_t& value) {
    if (text.size() < count) return false;
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + count, number, 16);
    if (error != std::errc() || end != text.data() + count) return false;
    value = number;
    return true;
}

uint32_t EepromSizeCode2Bytes(uint32_t code) {
    return code < 24 ? 256u << code : 0;
}

uint8_t EepromSizeBytes2Code(uint32_t bytes) {
    return static_cast<uint8_t>(std::bit_width(std::max(bytes / 256, 1u)) - 1);
}

bool IsValidSerialNumberAscii(const char* text, size_t length) {
    if (!text || length == 0) return false;
    const std::string_view serial(text, strnlen(text, length));
    const auto isAllowed = [](uint8_t c) { return c >= 0x20 && c < 0x80 && c != ','; };
    return serial.size() <= 253 && std::all_of(serial.begin(), serial.end(), isAllowed);
}

Status ConvertFirmwareVersionToString(char* buffer, size_t size, const _HID_DEV_VERSION& version,
                                      bool isHexadecimal) {
    return print(buffer, size, 28, isHexadecimal ? "%02X.%02X.%02X.%02X" : "%d.%d.%d.%d", version.Major,
                 version.Minor, version.Build, version.Revision);
}

Status ConvertPatchVersionToString(char* buffer, size_t size, const _HID_DEV_VERSION& version) {
    return print(buffer, size, 9, "%02X-%02X-%02X", version.Major, version.Minor, version.Build);
}

Status ConvertChipVersionToString(char* buffer, size_t size, uint8_t version) {
    return print(buffer, size, 3, "%02X", version);
}

Status ConvertChipCodeToString(char* buffer, size_t size, uint32_t code, const char* suffix) {
    return print(buffer, size, 7, "CX%05d%s%s", code, suffix ? "-" : "", suffix ? suffix : "");
}

Status DeviceCopyString(char* buffer, size_t size, std::string_view text) {
    CX_TRY(CheckAndZeroBuffer(buffer, size, 1));
    text.copy(buffer, size - 1);
    return Status::Ok;
}

uint64_t CxUtilsFileSize(const char* path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path ? path : "", error);
    return error ? 0 : size;
}

bool CxUtilsFileExists(const char* path) {
    std::error_code error;
    return path && std::filesystem::exists(path, error);
}

bool SetInputReportCallbackRoutine(uint8_t reportId, InputReportCallback) {
    return reportId < 16;
}

} // namespace CxAudio
