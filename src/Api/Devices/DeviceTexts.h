#pragma once

#include "Api/Devices/DMResult.h"

#include <string>

/// A text that `device` writes into a buffer; empty when it answers DM_RESULT_FAIL. Any other answer counts
/// with what was written.
template <typename Device>
std::wstring textOf(Device& device, DMResult (Device::*getter)(wchar_t*, int)) {
    wchar_t text[201] = {};
    return (device.*getter)(text, 200) == DM_RESULT_FAIL ? std::wstring() : std::wstring(text);
}
