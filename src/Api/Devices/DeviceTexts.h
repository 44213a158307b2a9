#pragma once

#include "Api/Devices/DMResult.h"

#include <string>

/// Returns a text that `device` writes into a buffer, or an empty text when the device returns
/// DM_RESULT_FAIL. After any other result it returns whatever was written.
template <typename Device>
std::wstring textOf(Device& device, DMResult (Device::*getter)(wchar_t*, int)) {
    wchar_t text[201] = {};
    return (device.*getter)(text, 200) == DM_RESULT_FAIL ? std::wstring() : std::wstring(text);
}
