#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"

#include <cstdint>
#include <string>
#include <vector>

/// Lower-case digits without a prefix, filled up with zeros to `digits`.
std::wstring hexadecimal(uint32_t number, int digits = 1);

/// The version of the base or the remote, "1.2.3", out of the three bytes of usage 0x09: six half bytes, the
/// base's three numbers first. Empty for other types and for fewer bytes.
std::wstring packedVersion(const std::vector<uint8_t>& bytes, VersionType type);

/// Copies a text with its terminator into a caller's buffer of `length` characters. Nothing is written and
/// `tooLong` answered when it does not fit; DM_RESULT_ILLEGAL_ARGUMENT for a null buffer.
DMResult copyText(const std::wstring& text, wchar_t* buffer, uint32_t length,
                  DMResult tooLong = DM_RESULT_BUFFER_TOO_SMALL);
