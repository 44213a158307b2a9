#pragma once

/// The texts that handlers put into their reports.
// clang-format off
namespace FWUInfo {

constexpr const wchar_t* Checking            = L"Checking";
constexpr const wchar_t* Completed           = L"Firmware update completed.";
constexpr const wchar_t* DeviceNotFound      = L"Cannot find device.";
constexpr const wchar_t* DriverNotInstalled  = L"Driver not installed";
constexpr const wchar_t* Erasing             = L"Erasing";
constexpr const wchar_t* Failed              = L"Firmware update failed.";
constexpr const wchar_t* FileNotFound        = L"File not found.";
constexpr const wchar_t* InProgress          = L"Status: Update in progress";
constexpr const wchar_t* NoFilesFound        = L"Status: No files found";
constexpr const wchar_t* NoFilesMatching     = L"Status: No files matching";
constexpr const wchar_t* Pending             = L"Status: Update pending";
constexpr const wchar_t* ReadFailed          = L"Read failed";
constexpr const wchar_t* Retry               = L"Retrying DFU.";
constexpr const wchar_t* SKUValidationFailed = L"SKU Validation failed";
constexpr const wchar_t* Started             = L"Firmware update started.";
constexpr const wchar_t* TimedOut            = L"Timed out";
constexpr const wchar_t* Verifying           = L"Verifying";
constexpr const wchar_t* WriteFailed         = L"Write failed";
constexpr const wchar_t* Writing             = L"Writing";
constexpr const wchar_t* AttachFail          = L"Unable to attach device";
constexpr const wchar_t* COMFail             = L"FWU COM interface is not attached.";
constexpr const wchar_t* FlashingAuxDevice   = L"Flashing auxiliary device";
constexpr const wchar_t* VerifyingAuxDevice  = L"Verifying auxiliary device";
constexpr const wchar_t* CommunicationLost   = L"Communication lost";

/// It stands before the reason of a failure.
constexpr const wchar_t* FailurePrefix       = L"Firmware update failed: ";

} // namespace FWUInfo
// clang-format on
