#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

/// One setting in the persistent store of a Bluetooth chip. An update request also carries its parameters in
/// such records, with only the name and the value filled in. The layout is fixed, as plug-ins receive arrays
/// of it. Every text is terminated.
struct BTDeviceSettingParams {
    wchar_t psKeyName[256] = {};
    wchar_t psKeyValue[256] = {};                 ///< encoded as `psKeyFormat` says
    int32_t psKeyValSize = 0;                     ///< must be 0 for a write
    wchar_t psKeyAddr[256] = {};                  ///< the key's number, hexadecimal without a prefix
    wchar_t psKeyFormat[256] = {};                ///< the name of the storage format
    wchar_t psKeyWordLength[256] = {};            ///< in 16-bit words, decimal
    wchar_t psFoundInKeyTableInHidMode[256] = {}; ///< "0" or "1"
    wchar_t psKeyBitfieldWordIndex[256] = {};     ///< decimal, counted from 1
    wchar_t psKeyBitfieldHighBit[256] = {};       ///< decimal; 0 is the least significant bit
    wchar_t psKeyBitfieldLowBit[256] = {};
};

/// The parameters of an update request.
namespace DFUParam {

using Settings = std::span<const BTDeviceSettingParams>;

constexpr const wchar_t* kLanguageId = L"dfuparamLang";   ///< the language that the user chose, as a number
constexpr const wchar_t* kRecovery = L"dfuparamRecovery"; ///< "true" when the device sits in its bootloader
constexpr const wchar_t* kVersion = L"dfuparamVersion";   ///< the version that the archive installs
constexpr const wchar_t* kLanguageName = L"language";     ///< selects one component by its "language" text
/// The serial number that the device has shown before the run. Only the update manager adds it, for handlers.
constexpr const wchar_t* kSerialNumber = L"dfuparamSerialNumber";

/// Makes a parameter record. Texts that are too long for its fields are cut.
BTDeviceSettingParams make(std::wstring_view name, std::wstring_view value);

/// Returns the value of the first entry of this name, which points into `settings`, or null when there is
/// none.
const wchar_t* find(Settings settings, std::wstring_view name);

/// Returns the value of `kLanguageId`, which is read as hexadecimal after "0x", octal after "0", otherwise
/// decimal. A value that does not begin with a number, or does not fit 32 bits, counts as absent.
std::optional<int32_t> languageId(Settings settings);

bool isRecovery(Settings settings);

} // namespace DFUParam
