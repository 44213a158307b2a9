#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"

#include <cstdint>
#include <string>
#include <vector>

/// Returns lower-case hexadecimal digits without a prefix, padded with zeros to `digits`.
std::wstring hexadecimal(uint32_t number, int digits = 1);

/// Returns the version of the base or the remote, such as "1.2.3", from the three bytes of
/// VendorUsage::kPackedVersions. They hold six half bytes, the base's three numbers first. The text is empty
/// for other types and when there are too few bytes.
std::wstring packedVersion(const std::vector<uint8_t>& bytes, VersionType type);

/// Copies a text with its terminator into a caller's buffer of `length` characters. When the text does not
/// fit, it writes nothing and returns `tooLong`. Returns DM_RESULT_ILLEGAL_ARGUMENT for a null buffer.
DMResult copyText(const std::wstring& text, wchar_t* buffer, uint32_t length,
                  DMResult tooLong = DM_RESULT_BUFFER_TOO_SMALL);
