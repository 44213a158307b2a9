#pragma once

#include <cstdint>
#include <vector>

/// Every setting of a device has a neutral id, whatever the device's generation and family. Its name
/// (`DeviceSettingsDefs_GetName`) is what the REST interface and the cloud call it.
enum NDevSettingId : int32_t {
// clang-format off
#define SETTING(id, ID, ...) SETTING_##ID = id,
#include "Api/Settings/DeviceSettingList.inc"
    SETTING_NONE = 0 ///< the number of settings
#define SETTING(...) + 1
#include "Api/Settings/DeviceSettingList.inc"
    // clang-format on
};

/// Which member of `DevSettingData::value` a setting uses.
enum DevSettingDataType : int32_t {
    DST_BOOL = 0,
    DST_INT = 1,
    DST_TEXT = 2,
    DST_SYMBOL = 3,
    DST_UNKNOWN = 4,
};

using PID_T = uint16_t; ///< USB product id

/// The value of one setting. Copied by value; owns nothing.
struct DevSettingData {
    NDevSettingId id = SETTING_NONE;
    bool isConstant = false; ///< set by a read when the device does not let it change
    bool isWireless = false; ///< set by a read, for SETTING_LYNC_DIAL_TONE only
    union Value {
        char text[40] = {}; ///< terminated
        bool boolValue;
        int32_t intValue;
        const char* symbol; ///< one of the setting's own symbol texts, or null for no value
    } value;
    int32_t largest = INT32_MAX; ///< set by a read when the device's field holds no larger number
};

enum LockState : int32_t {
    /// After a read it means that an administrator has locked the setting. A write sets the value and locks
    /// it.
    LOCK_STATE_LOCKED = 0,
    LOCK_STATE_UNLOCKED = 1,
    /// No lock state was read. A write treats it like LOCK_STATE_UNLOCKED.
    LOCK_STATE_UNDETERMINED = 3,
};

struct DevSettingDataLockable : DevSettingData {
    LockState lockState = LOCK_STATE_UNDETERMINED;
};

/// What became of writing one setting.
enum SetReturnCode : int32_t {
    SET_RETURN_SUCCESS = 0,
    SET_RETURN_UNSUPPORTED = 1,
    SET_RETURN_FAIL = 2,
};

// The definitions of the settings. May be called from any thread; texts live as long as the library.

/// Returns DST_UNKNOWN for an unknown id.
int DeviceSettingsDefs_GetType(NDevSettingId id);
/// Returns null for an unknown id.
const char* DeviceSettingsDefs_GetName(NDevSettingId id);
/// Returns the null-terminated list of texts that a DST_SYMBOL setting takes. The list is empty for other
/// types, and null for an unknown id.
void DeviceSettingsDefs_GetSymbols(NDevSettingId id, const char* const** out);
NDevSettingId DeviceSettingDefs_GetId(const char* name); ///< SETTING_NONE for an unknown name
/// Returns the part of the page in which the setting stands, or null for an unknown id.
const char* DeviceSettingsDefs_GetGroup(NDevSettingId id);
/// Returns the setting's place among all on the page, from 0 on, or SETTING_NONE for an unknown id.
int DeviceSettingsDefs_GetPlace(NDevSettingId id);
/// Returns the settings that the setting `id` governs, in display order.
std::vector<NDevSettingId> DeviceSettingsDefs_GetChildren(NDevSettingId id);
NDevSettingId DeviceSettingsDefs_GetParent(NDevSettingId id); ///< SETTING_NONE without a parent
