#pragma once

#include "Api/Firmware/IFWUpdate.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

class IBTDeviceSettings;
class IDevice;

/// What an update handler adds so that the keys of its module can be reached.
class AlderPrivate {
public:
    virtual uint32_t getLocationID() = 0;

protected:
    ~AlderPrivate() = default;
};

/// For each setting, its options and their values.
using OptionNameValueMap = std::map<std::string, std::map<std::string, std::string>>;

/// Moves a Bluetooth module's settings between the keys of its chip, records, and a backup file. The calls
/// block and share nothing.
class BTSettingsUtils {
public:
    using Records = std::vector<BTDeviceSettingParams>;

    /// Replaces `records` by those of the product's key map, without values, and adds its options. Fails when
    /// there is no map. With a malformed map it succeeds and changes nothing.
    static DMResult LoadPstoreConfig(uint32_t productId, int32_t version, Records& records,
                                     OptionNameValueMap& options);

    /// Both need the module in HCI mode, and fail when it cannot be opened or the handler is no
    /// `AlderPrivate`. They pass over records without a known format, such as the parameters of a request.
    ///
    /// Reading sets `psKeyValSize` to 0 in the records that it has read, and to 1 in the others. Writing
    /// skips the latter and tries all the rest, those that the chip refuses up to three times more. It
    /// returns DM_RESULT_NOT_SUPPORTED when the chip has answered each request, but still refuses some, and
    /// DM_RESULT_FAIL when an answer is missing.
    static DMResult ReadPSKeyStore(std::span<BTDeviceSettingParams> records, IFWUpdate* handler);
    static DMResult WritePSKeyStore(std::span<const BTDeviceSettingParams> records, IFWUpdate* handler);
    /// Returns the chip's Bluetooth address as a text, with the same conditions. It is empty when the chip
    /// does not tell it. It is empty too when `records` hold its key, because a download resets those.
    static std::string readAddress(const Records& records, IFWUpdate* handler);
    /// After `ReadPSKeyStore`, whether the record holds the chip's value.
    static bool wasRead(const BTDeviceSettingParams& record);

    /// A failure leaves `records` empty.
    static bool ReadPSKeyStoreFromFile(Records& records, const std::wstring& path);
    static bool WritePSKeyStoreToFile(const Records& records, const std::wstring& path);

    /// The number in a value text: hexadecimal after "0x", otherwise decimal, and 0 without digits.
    static uint32_t numberOf(const std::wstring& value);

    /// The handler switches the module's modes itself, so these succeed without doing anything.
    static DMResult InitAlder(IDevice*) { return DM_RESULT_SUCCESS; }
    static DMResult FreeAlder(IFWUpdate*) { return DM_RESULT_SUCCESS; }
    static DMResult InitBTDeviceSettings() { return DM_RESULT_SUCCESS; }
    static DMResult FreeBTDeviceSettings() { return DM_RESULT_SUCCESS; }
    static DMResult SwitchToHciMode(IFWUpdate*) { return DM_RESULT_SUCCESS; }
    static DMResult SwitchToHidMode(IFWUpdate*) { return DM_RESULT_SUCCESS; }
    static DMResult SetInitialBootMode(int) { return DM_RESULT_SUCCESS; }
    static DMResult DisableDeviceVM(bool) { return DM_RESULT_SUCCESS; }

    /// Keys cannot be reached one by one through the HID device.
    static DMResult ReadPSKey_NonBitField(IDevice*, int, const wchar_t*, const wchar_t*, const wchar_t*,
                                          IBTDeviceSettings*, BTDeviceSettingParams&) {
        return DM_RESULT_NOT_SUPPORTED;
    }
    static DMResult WritePSKey_NonBitField(IDevice*, const wchar_t*, const wchar_t*, const wchar_t*,
                                           const wchar_t*, IBTDeviceSettings*) {
        return DM_RESULT_NOT_SUPPORTED;
    }
};
