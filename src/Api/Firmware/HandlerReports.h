#pragma once

#include "Api/Firmware/FWUInfo.h"
#include "Api/Firmware/FirmwareTypes.h"

#include <string>

/// Builds the first and last reports for the handlers that send these themselves.
namespace HandlerReports {

FWUEventArgs started(const wchar_t* text, int32_t pid, int32_t vid, const std::wstring& productName,
                     const std::wstring& fileName);
FWUEventArgs completed(const wchar_t* text, const std::wstring& productName = {},
                       const std::wstring& fileName = {});
/// Also logs the reason.
FWUEventArgs failed(const wchar_t* reason, const wchar_t* prefix = FWUInfo::FailurePrefix);

} // namespace HandlerReports
