#pragma once

#include <cstdint>

/// One raw input report as it came from the device. Valid during the call: a listener copies what it keeps.
struct ReportDataEventArgs {
    uint32_t length = 0;    ///< bytes in `data`; longer reports are cut to 128
    uint8_t data[128] = {}; ///< report id first, 0 for a device without report ids
    wchar_t path[128] = {}; ///< of the device; terminated
};
