#pragma once

#include "Protocols/CxAudioHidLib/Types.h"

#include <initializer_list>
#include <string_view>

namespace CxAudio {

struct _CXHID_PRECONDITION {
    bool isViolated;
    Status status;
};

/// Returns the status of the first condition that is violated. An empty list gives InvalidOperation.
Status CxUtilsCheckPreConditions(std::initializer_list<_CXHID_PRECONDITION> conditions);
/// Gives InvalidBuffer, InvalidBufferSize or InsufficientBufferSize, or else zeroes the buffer.
Status CheckAndZeroBuffer(void* buffer, size_t size, size_t minimum);

/// Reads the first `count` characters, 8 at most, as a hexadecimal number. Returns false and leaves `value`
/// unchanged when one of them is missing or is no hexadecimal digit.
bool GetHexNumber(std::string_view text, size_t count, uint32_t& value);
/// Returns 0 for a code above 23.
uint32_t EepromSizeCode2Bytes(uint32_t code);
/// Returns 0 for 256 bytes or fewer.
uint8_t EepromSizeBytes2Code(uint32_t bytes);
/// A valid serial number has at most 253 printable ASCII characters and no comma. The text ends at a zero
/// byte or after `length` characters.
bool IsValidSerialNumberAscii(const char* text, size_t length);

// These check the buffer as `CheckAndZeroBuffer` does, and always end the text with a zero byte.

/// Needs 28 bytes.
Status ConvertFirmwareVersionToString(char* buffer, size_t size, const _HID_DEV_VERSION& version,
                                      bool isHexadecimal);
/// Needs 9 bytes.
Status ConvertPatchVersionToString(char* buffer, size_t size, const _HID_DEV_VERSION& version);
/// Needs 3 bytes.
Status ConvertChipVersionToString(char* buffer, size_t size, uint8_t version);
/// Needs room for the whole text. The suffix follows a hyphen.
Status ConvertChipCodeToString(char* buffer, size_t size, uint32_t code, const char* suffix = nullptr);
/// Cuts a text that is too long.
Status DeviceCopyString(char* buffer, size_t size, std::string_view text);

/// Returns 0 when the file is not there.
uint64_t CxUtilsFileSize(const char* path);
bool CxUtilsFileExists(const char* path);

/// Returns whether input reports with this id could be monitored. The callback is never called, because the
/// device manager reads the buttons.
bool SetInputReportCallbackRoutine(uint8_t reportId, InputReportCallback callback);

// The library starts no thread on Linux, so these only check their arguments.
inline Status CxStartInputReportHandlingThread(const void* device, void**, const bool* isRunning) {
    return device && isRunning ? Status::Ok : Status::InvalidPointer;
}
inline Status CxStopInputReportHandlingThread(void*, uint32_t) {
    return Status::Ok;
}
inline Status RunFunctionInASeparateThread(void (*)(void*), void*) {
    return Status::Ok;
}

} // namespace CxAudio
