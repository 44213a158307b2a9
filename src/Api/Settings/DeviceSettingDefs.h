#pragma once

#include <cstdint>
#include <vector>

/// Every setting of a device has a neutral id, whatever the device's generation and family. Its name
/// (`DeviceSettingsDefs_GetName`) is what the REST interface and the cloud call it.
enum NDevSettingId : int32_t {
    SETTING_RING_TONE_VOLUME_PSTN = 0,
    SETTING_RING_TONE_VOLUME_VOIP = 1,
    SETTING_RING_TONE_VOLUME_MOBILE = 2,
    SETTING_RING_TONE_PSTN = 3,
    SETTING_RING_TONE_VOIP = 4,
    SETTING_RING_TONE_MOBILE = 5,
    SETTING_TONE_CONTROL_PSTN = 6,
    SETTING_TONE_CONTROL_VOIP = 7,
    SETTING_AUTO_ANSWER_ON_DON = 8,
    SETTING_AUTO_TRANSFER_CALL = 9,
    SETTING_AUTO_LOCK_CALL_BUTTON = 10,
    SETTING_AUTO_PAUSE_MEDIA = 11,
    SETTING_AUDIO_SENSING = 12,
    SETTING_DESKREST = 13,
    SETTING_DEFAULT_LINE_TYPE = 14,
    SETTING_LYNC_DIAL_TONE = 15,
    SETTING_MUTE_TONE_VOLUME = 16,
    SETTING_SYSTEM_TONE_VOLUME = 17,
    SETTING_SECOND_INBOUND_CALL = 18,
    SETTING_AUTO_CONNECT_TO_MOBILE = 19,
    SETTING_STOP_AUTO_CONNECT_ON_DOCK = 20,
    SETTING_BLUETOOTH_ENABLED = 21,
    SETTING_MOBILE_VOICE_COMMANDS = 22,
    SETTING_OTA_SUBSCRIPTION = 23,
    SETTING_POWER_LEVEL = 24,
    SETTING_AUDIO_BANDWIDTH_PSTN = 25,
    SETTING_AUDIO_BANDWIDTH_VOIP = 26,
    SETTING_AUDIO_BANDWIDTH_MOBILE = 27,
    SETTING_TWA = 28,
    SETTING_ANTI_STARTLE = 29,
    SETTING_G616 = 30,
    SETTING_TWA_PERIOD = 31,
    SETTING_VOLUME_CONTROL_ORIENTATION = 32,
    SETTING_A2DP = 33,
    SETTING_SPOKEN_ANSWER_IGNORE = 34,
    SETTING_ANSWERING_CALL_VP = 35,
    SETTING_WEARING_STATE_SENSOR_ENABLED = 36,
    SETTING_MUTE_OFF_VP = 37,
    SETTING_MUTE_PROMPT_INTERVAL = 38,
    SETTING_ACOUSTIC_INCIDENT_REPORTING = 39,
    SETTING_CONVERSATION_DYNAMICS_REPORTING = 40,
    SETTING_HTOP_CONFIGURATION = 41,
    SETTING_AUTO_MUTE_CALL = 42,
    SETTING_MUTE_ALERT = 43,
    SETTING_MUTE_ALERT2 = 44,
    SETTING_MUTE_REMINDER_FREQUENCY = 45,
    SETTING_MUTE_REMINDER_FREQUENCY2 = 46,
    SETTING_CALLER_ID = 47,
    SETTING_ENABLE_OLI = 48,
    SETTING_MUTE_ALERT_MODE = 49,
    SETTING_MUTE_ALERT_MODE2 = 50,
    SETTING_LANGUAGE = 51,
    SETTING_SCO_TONE = 52,
    SETTING_MUTE_TONE = 53,
    SETTING_VOLUME_LEVEL_TONE = 54,
    SETTING_MUTE_EARCON = 55,
    SETTING_EXTENDED_RANGE_MODE = 56,
    SETTING_AAL_TWA_REPORTING = 57,
    SETTING_AAL_TWA_REPORTING_TIME_PERIOD = 58,
    SETTING_CONVERSATION_DYNAMICS_REPORTING_TIME_PERIOD = 59,
    SETTING_AAL_REPORTING_THRESHOLD = 60,
    SETTING_MBEX = 61,
    SETTING_DECT_DENSITY = 62,
    SETTING_ACTIVE_CALL_AUDIO_ON_DOFF = 63,
    SETTING_SIDE_TONE_LEVEL = 64,
    SETTING_LINK_QUALITY_REPORTING = 65,
    SETTING_LINK_QUALITY_REPORTING_TIME_PERIOD = 66,
    SETTING_ANC_TIMER_DURATION = 67,
    SETTING_INCOMING_CALL_VIBRATION = 68,
    SETTING_CHARGER_PLUGIN_VIBRATION = 69,
    SETTING_NOTIFICATION_TONES_MODE = 70,
    SETTING_NOISE_BLOCK = 71,
    SETTING_RINGTONE_MODE_VOIP = 72,
    SETTING_RINGTONE_MODE_MOBILE = 73,
    SETTING_CALL_ANNOUNCEMENT = 74,
    SETTING_VOLUME_CHANGE_PROMPT_MODE = 75,
    SETTING_INDEPENDENT_VOLUME_CONTROL = 76,
    SETTING_BATTERY_LEVEL_PROMPT = 77,
    SETTING_BT_CONNECTION_INDICATOR = 78,
    SETTING_CONFIG_SMART_BUTTON = 79,
    SETTING_DAISY_CHAIN_AUDIO = 80,
    SETTING_MUTE_TONE_BEHAVIOR = 81,
    SETTING_MUTE_TONE_ENABLED = 82,
    SETTING_MUTE_REMINDER_SPEAKER_PHONE = 83,
    SETTING_SPEAKER_TRACKING = 84,
    SETTING_SPEAKER_TRACKING_MODE = 85,
    SETTING_BLUETOOTH_PERMISSIONS = 86,
    SETTING_BLUETOOTH_PERMISSION_MODE = 87,
    SETTING_SECURE_BLUETOOTH = 88,
    SETTING_CLEAR_TRUSTED_DEVICE_LIST = 89,
    SETTING_ENABLE_PAIRING = 90,
    SETTING_EQ = 91,
    SETTING_TX_AUDIO_LEVEL_METER = 92,
    SETTING_BASE_RINGER_VOLUME = 93,
    SETTING_RECONNECT_DISTANCE = 94,
    SETTING_STANDBY_DISCONNECT_BLUETOOTH = 95,
    SETTING_AUTO_RECONNECT_DAISY_CHAIN = 96,
    SETTING_ALL_CALL_ANNOUNCEMENT = 97,
    SETTING_CALL_ON_HOLD = 98,
    SETTING_AUDIO_PERSISTENCE_MODE = 99,
    SETTING_NONE = 100,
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
/// Returns the settings that the setting `id` governs, in display order.
std::vector<NDevSettingId> DeviceSettingsDefs_GetChildren(NDevSettingId id);
NDevSettingId DeviceSettingsDefs_GetParent(NDevSettingId id); ///< SETTING_NONE without a parent
