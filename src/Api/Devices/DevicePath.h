#pragma once

#include "Api/Firmware/FirmwareTypes.h"
#include "Portico/Export.h"

#include <string>
#include <vector>

/// The paths of the HID devices that are attached now. It takes 100 ms.
TESSEL_API std::vector<std::wstring> hidal_get_all_paths();

/// Returns the path's vendor id in the low 16 bits and its product id in the high 16 bits, or 0 when the path
/// holds no ids.
TESSEL_API uint32_t hidal_get_vid_pid(const std::wstring& path);

inline HID_VIDPID idsInPath(const std::wstring& path) {
    const uint32_t both = hidal_get_vid_pid(path);
    return {static_cast<uint16_t>(both), static_cast<uint16_t>(both >> 16)};
}
