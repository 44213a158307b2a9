#pragma once

#include "Api/Devices/DMResult.h"
#include "Portico/Export.h"

#include <cstdint>
#include <string>

/// The enumerations of the device interfaces. Their values are those that devices send and take, unless an
/// operation says otherwise. Numbers read from a device pass through `IntToEnum`.

enum AudioState : int32_t {
    AUDIO_STATE_UNKNOWN = 0,
    AUDIO_STATE_MONOON = 1,
    AUDIO_STATE_MONOOFF = 2,
    AUDIO_STATE_STEREOON = 3,
    AUDIO_STATE_STEREOOFF = 4,
    AUDIO_STATE_MONOONWAIT = 5,
    AUDIO_STATE_STEREOONWAIT = 6,
};

enum RegistrationType : int32_t {
    REGISTRATION_SIGNON = 1,
    REGISTRATION_SIGNOFF = 2,
    REGISTRATION_EXCLUSIVE = 4,
    REGISTRATION_EXSIGN = 5,
    REGISTRATION_CALLMANAGER = 8,
    REGISTRATION_EXSIGNCM = 13,
    REGISTRATION_ATTACH = 16,
    REGISTRATION_DETACH = 32,
    REGISTRATION_DETACH_SIGNOFF = 64,
};

enum VersionType : int32_t {
    VERSION_TYPE_USB = 1,
    VERSION_TYPE_BASE = 2,
    VERSION_TYPE_REMOTE = 3,
    VERSION_TYPE_BLUETOOTH = 4,
    VERSION_TYPE_TUNING = 5,
};

enum FeatureType : int32_t {
    FEATURE_TYPE_ANTI_STARTLE = 1,
    FEATURE_TYPE_G616 = 2,
    FEATURE_TYPE_AUDIO_LIMITING = 3,
    FEATURE_TYPE_DFU = 4,
    FEATURE_TYPE_AUTO_ANSWER = 5,
    FEATURE_TYPE_CORDED = 6,
    FEATURE_TYPE_BATTERY_LEVEL = 7,
    FEATURE_TYPE_HEADSET_CONFERENCE_MODE = 8,
    FEATURE_TYPE_DONGLE = 9,
    FEATURE_TYPE_MAKE_CALL = 10,
    FEATURE_TYPE_WEARABLE = 11,
    FEATURE_TYPE_TWA_PERIOD = 12,
    FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT = 13,
    FEATURE_TYPE_BT_DFU = 14,
    FEATURE_TYPE_BT_HEADSET = 15,
    FEATURE_TYPE_PERIPHERAL_DEVICE = 16,
    FEATURE_TYPE_OC_MUTE_LOCAL = 17,
    FEATURE_TYPE_DISPLAY_DEVICE = 18,
    FEATURE_TYPE_HID2 = 19,            ///< speaks the second-generation protocol
    FEATURE_TYPE_NO_CALL_CONTROL = 20, ///< it says so, or has no sign-on
    FEATURE_TYPE_ANSWER_ON_DON = 21,
    FEATURE_TYPE_BASE_MUTE_BUTTON = 22,
    FEATURE_TYPE_VOIP_TO_PSTN_MIX = 23,
    FEATURE_TYPE_PSTN_INTERFACE = 24,
    FEATURE_TYPE_MOBILE_INTERFACE = 25,
    FEATURE_TYPE_VOIP_INTERFACE = 26,
};

enum BatteryLevel : int32_t {
    BATTERY_LEVEL_EMPTY = 0,
    BATTERY_LEVEL_LOW = 1,
    BATTERY_LEVEL_MEDIUM = 2,
    BATTERY_LEVEL_HIGH = 3,
    BATTERY_LEVEL_FULL = 4,
};

enum HeadsetType : int32_t {
    HEADSET_TYPE_UNKNOWN = 0,
    HEADSET_TYPE_KOLA_428 = 1,
    HEADSET_TYPE_VANT_428 = 2,
    HEADSET_TYPE_MORAV_480_MONOAURAL = 3,
    HEADSET_TYPE_MORAV_480_BINAURAL = 4,
    HEADSET_TYPE_KOLA_480 = 5,
    HEADSET_TYPE_VANT_480 = 6,
    HEADSET_TYPE_UNKNOWN_480 = 7,
    HEADSET_TYPE_TAVRIN_480 = 8,
    HEADSET_TYPE_TAVRIN_LITE = 9,
    HEADSET_TYPE_TAVRIN_4804MM = 10,
    HEADSET_TYPE_TAVRIN_LITE_4MM = 11,
    HEADSET_TYPE_UNKNOWN_428ROM = 128,
    HEADSET_TYPE_KOLA_428ROM = 129,
    HEADSET_TYPE_VANT_428ROM = 130,
    HEADSET_TYPE_MORAV_MONOAURAL_480ROM = 131,
    HEADSET_TYPE_MORAV_BINAURAL_480ROM = 132,
    HEADSET_TYPE_KOLA_480ROM = 133,
    HEADSET_TYPE_VANT_480ROM = 134,
    HEADSET_TYPE_UNKNOWN_480ROM = 135,
    HEADSET_TYPE_TAVRIN_480ROM = 136,
    HEADSET_TYPE_TAVRIN_LITE_480ROM = 137,
    HEADSET_TYPE_TAVRIN_4MM480ROM = 138,
    HEADSET_TYPE_TAVRIN_LITE_4MM480ROM = 139,
};

enum AudioLinkState : int32_t {
    AUDIO_LINK_STATE_IDLE = 0,
    AUDIO_LINK_STATE_PENDING = 1,
    AUDIO_LINK_STATE_ESTABLISHED = 2,
    AUDIO_LINK_STATE_FAILED = 3,
    AUDIO_LINK_STATE_RELEASE_PENDING = 4,
    AUDIO_LINK_STATE_LOST = 5,
};

enum AudioLocation : int32_t {
    AUDIO_LOCATION_HEADSET = 0,
    AUDIO_LOCATION_HANDSET = 1,
};

enum HeadsetState : int32_t {
    HEADSET_STATE_UNKNOWN = 0,
    HEADSET_STATE_IN_RANGE = 1,
    HEADSET_STATE_OUT_OF_RANGE = 2,
    HEADSET_STATE_DOCKED = 3,
    HEADSET_STATE_UNDOCKED = 4,
    HEADSET_STATE_IN_CONFERENCE = 5,
    HEADSET_STATE_DON = 6,
    HEADSET_STATE_DOFF = 7,
    HEADSET_STATE_BTRF_POWER_MODE = 8,
    HEADSET_STATE_DOCKED_CHARGING = 9,
    HEADSET_STATE_PRODUCT_NAME = 10,
    HEADSET_STATE_BATTERY_INFO = 11,
    HEADSET_STATE_SERIAL_NUMBER = 12,
    HEADSET_STATE_PROXIMITY = 13,
    HEADSET_STATE_CONNECTED = 14,
    HEADSET_STATE_DISCONNECTED = 15,
    HEADSET_STATE_VOICE_MUTE_ALERT = 16,    ///< the user speaks while muted
    HEADSET_STATE_SILENCE_DETECTED = 17,    ///< the user has stopped speaking
    HEADSET_STATE_MUTE_ALERT_ENABLED = 18,  ///< the mute alert is now voice-activated and visible
    HEADSET_STATE_MUTE_ALERT_DISABLED = 19, ///< the mute alert is now set to anything else
    HEADSET_STATE_QD_CONNECTED = 20,
    HEADSET_STATE_QD_DISCONNECTED = 21,
    HEADSET_STATE_MOC_MUTE_OFF = 22,
    HEADSET_STATE_VOLUME_LEVEL = 23,
};

enum LineType : int32_t {
    LINE_TYPE_PSTN = 0,
    LINE_TYPE_VOIP = 1,
    LINE_TYPE_MOBILE = 2,
};
/// Callers pass this for a line that they do not know. No device accepts it.
constexpr LineType kUnknownLine = static_cast<LineType>(3);

enum SerNumDevType : int32_t {
    DEVICE_TYPE_BASE = 1,
    DEVICE_TYPE_HEADSET = 2,
};

enum BTBatteryStatus : int32_t {
    BT_BATTERY_STATUS_UNKNOWN = 0,
    BT_BATTERY_STATUS_CRITICAL = 1,
    BT_BATTERY_STATUS_LOW = 2,
    BT_BATTERY_STATUS_MEDIUM = 3,
    BT_BATTERY_STATUS_HIGH = 4,
    BT_BATTERY_STATUS_FULL = 5,
    BT_BATTERY_STATUS_NOT_BATTERY_POWERED = 6,
};

enum BTChargingStatus : int32_t {
    BT_CHARGING_STATUS_UNKNOWN = 0,
    BT_CHARGING_STATUS_NOT_CONNECTED = 1,
    BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING = 2,
    BT_CHARGING_STATUS_CONNECTED_AND_TRICKLE_CHARGING = 3,
    BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING = 4,
    BT_CHARGING_STATUS_CONNECTED_AND_CHARGE_ERROR = 5,
    BT_CHARGING_STATUS_NOT_BATTERY_POWERED = 6,
};

enum eDeviceRingTone : int32_t {
    DEVICE_RING_TONE_TYPE_1 = 0,
    DEVICE_RING_TONE_TYPE_2 = 1,
    DEVICE_RING_TONE_TYPE_3 = 2,
    DEVICE_RING_TONE_OFF = 3,
};

enum AudioBandwidth : int32_t {
    AUDIO_BANDWIDTH_UNKNOWN = 0,
    AUDIO_BANDWIDTH_NARROW_BAND = 1,
    AUDIO_BANDWIDTH_WIDE_BAND = 2,
    AUDIO_BANDWIDTH_STEREO = 3,
    AUDIO_BANDWIDTH_WIDE_BAND_STEREO = 4,
};

enum VolumeLevel : int32_t {
    VOLUME_LEVEL_OFF = 0,
    VOLUME_LEVEL_LOW = 1,
    VOLUME_LEVEL_STANDARD = 2,
};

enum ToneLevel : int32_t {
    TONE_LEVEL_MAX_BASS = 0,
    TONE_LEVEL_MID_BASS = 1,
    TONE_LEVEL_MIN_BASS = 2,
    TONE_LEVEL_NO_BOOST = 3,
    TONE_LEVEL_MIN_TREBLE = 4,
    TONE_LEVEL_MID_TREBLE = 5,
    TONE_LEVEL_MAX_TREBLE = 6,
};

enum ActiveCallRing : int32_t {
    ACTIVE_CALL_RING_IGNORE = 0,
    ACTIVE_CALL_RING_RING_ONCE = 1,
    ACTIVE_CALL_RING_RING_CONTINUOUS = 2,
};

enum AudioLimit : int32_t {
    AUDIO_LIMIT_OFF = 0,
    AUDIO_LIMIT_EIGHTY_FIVE = 1,
    AUDIO_LIMIT_EIGHTY = 2,
};

enum PowerLevel : int32_t {
    POWER_LEVEL_FIXED_LOW = 0,
    POWER_LEVEL_ADAPTIVE_MEDIUM = 1,
    POWER_LEVEL_ADAPTIVE_HIGH = 2,
};

enum TWAPeriod : int32_t {
    TWA_PERIOD_UNKNOWN = 0,
    TWA_PERIOD_TWO_HOURS = 1,
    TWA_PERIOD_FOUR_HOURS = 2,
    TWA_PERIOD_SIX_HOURS = 3,
    TWA_PERIOD_EIGHT_HOURS = 4,
};

enum HeadsetButton : int32_t {
    HEADSET_BUTTON_UNKNOWN = 0,
    HEADSET_BUTTON_VOLUME_UP = 1,
    HEADSET_BUTTON_VOLUME_DOWN = 2,
    HEADSET_BUTTON_VOLUME_UP_HELD = 3,
    HEADSET_BUTTON_VOLUME_DOWN_HELD = 4,
    HEADSET_BUTTON_MUTE = 5,
    HEADSET_BUTTON_MUTE_HELD = 6,
    HEADSET_BUTTON_TALK = 7,
    HEADSET_BUTTON_AUDIO = 8,
    HEADSET_BUTTON_PLAY = 9,
    HEADSET_BUTTON_PAUSE = 10,
    HEADSET_BUTTON_NEXT = 11,
    HEADSET_BUTTON_PREVIOUS = 12,
    HEADSET_BUTTON_FAST_FORWARD = 13,
    HEADSET_BUTTON_REWIND = 14,
    HEADSET_BUTTON_STOP = 15,
    HEADSET_BUTTON_FLASH = 16,
    HEADSET_BUTTON_SMART = 17,
    HEADSET_BUTTON_OFF_HOOK = 18,
    HEADSET_BUTTON_ON_HOOK = 19,
    HEADSET_BUTTON_KEY_0 = 20,
    HEADSET_BUTTON_KEY_1 = 21,
    HEADSET_BUTTON_KEY_2 = 22,
    HEADSET_BUTTON_KEY_3 = 23,
    HEADSET_BUTTON_KEY_4 = 24,
    HEADSET_BUTTON_KEY_5 = 25,
    HEADSET_BUTTON_KEY_6 = 26,
    HEADSET_BUTTON_KEY_7 = 27,
    HEADSET_BUTTON_KEY_8 = 28,
    HEADSET_BUTTON_KEY_9 = 29,
    HEADSET_BUTTON_KEY_STAR = 30,
    HEADSET_BUTTON_KEY_POUND = 31,
    HEADSET_BUTTON_SPEAKER = 32,
    HEADSET_BUTTON_REJECT = 33,
    HEADSET_BUTTON_REDIAL = 34,
};

enum HeadsetStateChange : int32_t {
    HS_STATE_CHANGE_UNKNOWN = 0,
    HS_STATE_CHANGE_MONO_ON = 1,
    HS_STATE_CHANGE_MONO_OFF = 2,
    HS_STATE_CHANGE_STEREO_ON = 3,
    HS_STATE_CHANGE_STEREO_OFF = 4,
    HS_STATE_CHANGE_MUTE_ON = 5,
    HS_STATE_CHANGE_MUTE_OFF = 6,
    HS_STATE_CHANGE_BATTERY_LEVEL = 7,
    HS_STATE_CHANGE_IN_RANGE = 8,
    HS_STATE_CHANGE_OUT_OF_RANGE = 9,
    HS_STATE_CHANGE_DOCKED = 10,
    HS_STATE_CHANGE_UNDOCKED = 11,
    HS_STATE_CHANGE_IN_CONFERENCE = 12,
    HS_STATE_CHANGE_DON = 13,
    HS_STATE_CHANGE_DOFF = 14,
    HS_STATE_CHANGE_SERIAL_NUMBER = 15,
    HS_STATE_CHANGE_NEAR = 16,
    HS_STATE_CHANGE_FAR = 17,
    HS_STATE_CHANGE_DOCKED_CHARGING = 18,
    HS_STATE_CHANGE_PROXIMITY_UNKNOWN = 19,
    HS_STATE_CHANGE_PROXIMITY_ENABLED = 20,
    HS_STATE_CHANGE_PROXIMITY_DISABLED = 21,
    HS_STATE_CHANGE_PRODUCT_NAME = 22,
    HS_STATE_CHANGE_AAL_INCIDENT_REPORT = 23,
    HS_STATE_CHANGE_AAL_TWA_REPORT = 24,
    HS_STATE_CHANGE_CONVERSATION_DYNAMICS = 25,
    HS_STATE_CHANGE_PRODUCTION_NUMBER = 26,
    HS_STATE_CHANGE_PRODUCTION_BUILD = 27,
    HS_STATE_CHANGE_PRODUCTION_PART_NUMBER = 28,
    HS_STATE_CHANGE_CONNECTED = 29,
    HS_STATE_CHANGE_DISCONNECTED = 30,
    HS_STATE_CHANGE_QD_CONNECTED = 31,
    HS_STATE_CHANGE_QD_DISCONNECTED = 32,
    HS_STATE_CHANGE_MOC_MUTE_OFF = 33,
};

enum BaseButton : int32_t {
    BASE_BUTTON_UNKNOWN = 0,
    BASE_BUTTON_PSTN_TALK = 1,
    BASE_BUTTON_VOIP_TALK = 2,
    BASE_BUTTON_SUBSCRIBE = 3,
    BASE_BUTTON_PSTN_TALK_HELD = 4,
    BASE_BUTTON_VOIP_TALK_HELD = 5,
    BASE_BUTTON_SUBSCRIBE_HELD = 6,
    BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD = 7,
    BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD = 8,
    BASE_BUTTON_MAKE_CALL = 9,
    BASE_BUTTON_MOBILE_TALK = 10,
    BASE_BUTTON_MOBILE_TALK_HELD = 11,
    BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD = 12,
    BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD = 13,
    BASE_BUTTON_DIAL_PAD = 14,
    BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG = 15,
};

enum SensorControl : int32_t {
    SENSOR_CONTROL_HEADSET_NOT_CONNECTED = 0,
    SENSOR_CONTROL_UNDEFINED = 1,
    SENSOR_CONTROL_DISABLED = 2,
    SENSOR_CONTROL_ENABLED = 3,
};

enum BaseStateChange : int32_t {
    BASE_STATE_CHANGE_UNKNOWN = 0,
    BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED = 1,
    BASE_STATE_CHANGE_PSTN_LINK_DOWN = 2,
    BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED = 3,
    BASE_STATE_CHANGE_VOIP_LINK_DOWN = 4,
    BASE_STATE_CHANGE_AUDIO_MIXER = 5,
    BASE_STATE_CHANGE_RF_LINK_WIDE_BAND = 6,
    BASE_STATE_CHANGE_RF_LINK_NARROW_BAND = 7,
    BASE_STATE_CHANGE_MOBILE_LINK_ESTABLISHED = 8,
    BASE_STATE_CHANGE_MOBILE_LINK_DOWN = 9,
    BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED = 10,
    BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED = 11,
    BASE_STATE_CHANGE_SERIAL_NUMBER = 12,
    BASE_STATE_CHANGE_PRODUCTION_NUMBER = 13,
    BASE_STATE_CHANGE_PRODUCTION_BUILD = 14,
    BASE_STATE_CHANGE_PRODUCTION_PART_NUMBER = 15,
    BASE_STATE_CHANGE_MOBILE_CONNECTED = 16,
    BASE_STATE_CHANGE_MOBILE_DISCONNECTED = 17,
    BASE_STATE_CHANGE_HEADSET_CONNECTED = 18,
    BASE_STATE_CHANGE_HEADSET_DISCONNECTED = 19,
    BASE_STATE_CHANGE_RX_STATE_UP = 20,
    BASE_STATE_CHANGE_RX_STATE_DOWN = 21,
    BASE_STATE_CHANGE_TX_STATE_UP = 22,
    BASE_STATE_CHANGE_TX_STATE_DOWN = 23,
};

enum ATDStateChange : int32_t {
    ATD_STATE_CHANGE_UNKNOWN = -1,
    ATD_STATE_CHANGE_MOBILE_CALL_ENDED = 0,
    ATD_STATE_CHANGE_MOBILE_INCOMING = 1,
    ATD_STATE_CHANGE_MOBILE_OUTGOING = 2,
    ATD_STATE_CHANGE_MOBILE_ON_CALL = 3,
    ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON = 4,
    ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF = 5,
    ATD_STATE_CHANGE_DESKPHONE_HEADSET = 6,
    ATD_STATE_CHANGE_MOBILE_CALLER_ID = 7,
};

enum MobileCallState : int32_t {
    MOBILE_CALL_STATE_IDLE = 0,
    MOBILE_CALL_STATE_INCOMING = 1,
    MOBILE_CALL_STATE_OUTGOING = 2,
    MOBILE_CALL_STATE_ONCALL = 3,
    MOBILE_CALL_STATE_CALLER_ID = 4,
};

enum VolumeControlOrientation : int32_t {
    VOLUME_CONTROL_ORIENTATION_UNKNOWN = 0,
    VOLUME_CONTROL_ORIENTATION_RIGHT = 1,
    VOLUME_CONTROL_ORIENTATION_LEFT = 2,
    VOLUME_CONTROL_ORIENTATION_LEFTRIGHT = 3,
    VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED = 4,
};
// Settings of devices.

enum MuteTone : int32_t {
    MUTE_TONE_VOICE = 0,
    MUTE_TONE_DOUBLE = 1,
    MUTE_TONE_SINGLE = 2,
};

enum VolumeTone : int32_t {
    VOLUME_TONE_AT_EVERY_LEVEL = 1,
    VOLUME_TONE_MIN_MAX_ONLY = 2,
};

enum MuteReminder : int32_t {
    MUTE_REMINDER_OFF = 0,
    MUTE_REMINDER_VOICE_ACTIVATED = 1,
    MUTE_REMINDER_TIMED = 2,
};

enum VoiceMuteReminder : int32_t {
    VOICE_MUTE_REMINDER_VISIBLE = 1,
    VOICE_MUTE_REMINDER_AUDIBLE = 2,
    VOICE_MUTE_REMINDER_VISIBLE_AND_AUDIBLE = 3,
};

enum MuteAlertValues : int32_t {
    MUTE_ALERT_OFF = 0,
    MUTE_ALERT_TIMED = 1,
    MUTE_ALERT_VOICE_VISIBLE = 2,
    MUTE_ALERT_VOICE_AUDIBLE = 3,
    MUTE_ALERT_VOICE_VISIBLE_AND_AUDIBLE = 4,
};

enum MuteAlertMode : int32_t {
    MUTE_ALERT_MODE_OFF = 0,
    MUTE_ALERT_MODE_TIMED = 1,
    MUTE_ALERT_MODE_VOICE_ACTIVATED = 2,
};

/// How a voice-activated mute alert shows.
enum MuteAlertParameter : int32_t {
    MUTE_ALERT_PARAMETER_VISIBLE_AND_AUDIBLE = 0,
    MUTE_ALERT_PARAMETER_VISIBLE = 1,
    MUTE_ALERT_PARAMETER_AUDIBLE = 2,
};

enum VoiceSilenceDetectionMode : int32_t {
    VOICE_SILENCE_DETECTION_MODE_0 = 0,
    VOICE_SILENCE_DETECTION_MODE_1 = 1,
    VOICE_SILENCE_DETECTION_MODE_2 = 2,
};

enum HTopSelectorType : int32_t {
    HTOP_SELECTOR_NEW = 0,
    HTOP_SELECTOR_LEGACY = 1,
};

enum MBEX : int32_t {
    MBEX_NO = 1,
    MBEX_MODERATE = 2,
    MBEX_AGGRESSIVE = 3,
};

enum DECTDensity : int32_t {
    DECT_DENSITY_ENTERPRISE_MODE = 1,
    DECT_DENSITY_HOME_MODE = 2,
    DECT_DENSITY_MONO = 3,
    DECT_DENSITY_NARROW_BAND = 4,
    DECT_DENSITY_OVERRIDE_MODE = 7,
};

enum ActiveCallAudio : int32_t {
    ACTIVE_CALL_AUDIO_DO_NOTHING = 0,
    ACTIVE_CALL_AUDIO_TRANSFER_TO_MOBILE = 1,
    ACTIVE_CALL_AUDIO_MUTE_MIC = 2,
};

enum SidetoneVolume : int32_t {
    SIDETONE_VOLUME_LOW = 0,
    SIDETONE_VOLUME_MEDIUM = 1,
    SIDETONE_VOLUME_HIGH = 2,
};

/// The period is measured in hours.
enum AncTimeout : int32_t {
    ANC_TIMEOUT_OFF = 0,
    ANC_TIMEOUT_2 = 2,
    ANC_TIMEOUT_4 = 4,
};

/// Only the device interprets the values of ConnectivityModeType and PowerChangeModeType.
enum ConnectivityModeType : int32_t {
    CONNECTIVITY_MODE_0 = 0,
    CONNECTIVITY_MODE_1 = 1,
    CONNECTIVITY_MODE_2 = 2,
    CONNECTIVITY_MODE_3 = 3,
};

enum PowerChangeModeType : int32_t {
    POWER_CHANGE_MODE_0 = 0,
    POWER_CHANGE_MODE_1 = 1,
    POWER_CHANGE_MODE_2 = 2,
    POWER_CHANGE_MODE_3 = 3,
};

enum VolumeChangeModeType : int32_t {
    VOLUME_CHANGE_MODE_TONE = 0,
    VOLUME_CHANGE_MODE_VOICE = 1,
};

enum BTConnIndicationType : int32_t {
    BT_CONN_INDICATION_UNKNOWN = 0,
    BT_CONN_INDICATION_VOICE = 2,
    BT_CONN_INDICATION_TONE = 3,
};

enum SmartButtonBehaviorType : int32_t {
    SMART_BUTTON_BEHAVIOR_PLAY_PAUSE = 0,
    SMART_BUTTON_BEHAVIOR_REDIAL = 1,
    SMART_BUTTON_BEHAVIOR_VPA = 2,
    SMART_BUTTON_BEHAVIOR_CLEAR_TRUSTED = 3,
    SMART_BUTTON_BEHAVIOR_STATUS_CHECK = 4,
    SMART_BUTTON_BEHAVIOR_HOLD_RESUME = 5,
};

enum DaisyChainAudioType : int32_t {
    DAISY_CHAIN_AUDIO_PARTY = 0,
    DAISY_CHAIN_AUDIO_STEREO = 1,
};

enum MuteToneBehaviorType : int32_t {
    MUTE_TONE_BEHAVIOR_VOICE = 0,
    MUTE_TONE_BEHAVIOR_DOUBLE = 1,
    MUTE_TONE_BEHAVIOR_SINGLE = 2,
};

enum SpkphMuteReminderModeType : int32_t {
    SPKPH_MUTE_REMINDER_MODE_OFF = 0,
    SPKPH_MUTE_REMINDER_MODE_VISUAL = 1,
    SPKPH_MUTE_REMINDER_MODE_ON_SCREEN = 2,
    SPKPH_MUTE_REMINDER_MODE_VISUAL_AND_ON_SCREEN = 3,
};

enum SpeakerTrackingModeType : int32_t {
    SPEAKER_TRACKING_MODE_UNKNOWN = 0,
    SPEAKER_TRACKING_MODE_OFF = 1,
    SPEAKER_TRACKING_MODE_DIRECTION = 2,
    SPEAKER_TRACKING_MODE_LEVEL = 3,
};

enum BTPermissionModeType : int32_t {
    BT_PERMISSION_MODE_OFF = 0,
    BT_PERMISSION_MODE_ON = 1,
    BT_PERMISSION_MODE_DAISY_CHAIN = 2,
};

enum ClearTrustedDeviceListType : int32_t {
    CLEAR_TRUSTED_DEVICE_LIST_NEW_DEVICE_PAIRING = 0,
    CLEAR_TRUSTED_DEVICE_LIST_CUSTOM = 1,
    CLEAR_TRUSTED_DEVICE_LIST_NEVER = 2,
};

enum EqualizerType : int32_t {
    EQUALIZER_BASS = 0,
    EQUALIZER_FLAT = 1,
    EQUALIZER_BRIGHT = 2,
};

enum RingerVolume : int32_t {
    RINGER_VOLUME_OFF = 1,
    RINGER_VOLUME_LOW = 2,
    RINGER_VOLUME_MEDIUM = 3,
    RINGER_VOLUME_HIGH = 4,
};

enum ReconnectDistance : int32_t {
    RECONNECT_DISTANCE_OFF = 0,
    RECONNECT_DISTANCE_NEAR = 1,
    RECONNECT_DISTANCE_FAR = 2,
};

enum AcousticsReportType : int32_t {
    ACOUSTICS_REPORT_NONE = 0,
    ACOUSTICS_REPORT_TWA = 1, ///< time-weighted average of the exposure
    ACOUSTICS_REPORT_INCIDENT = 2,
    ACOUSTICS_REPORT_CONVERSATION_DYNAMICS = 3,
};

/// The thresholds from which an acoustic incident is reported.
struct AALReportingThreshold {
    int16_t gain = 0;
    uint16_t duration = 0;
};

/// Kinds of `getData` and `setData`.
enum CustomData : int32_t {
    CUSTOM_DATA_PASSWORD = 1,
    CUSTOM_DATA_FEATURE_LOCK = 2,
    CUSTOM_DATA_RAW_WRITE = 3,
    CUSTOM_DATA_RAW_READ = 4,
    CUSTOM_DATA_RAW_OUTPUT_REPORT = 5,
    CUSTOM_DATA_CUSTOM_PULSE = 6,
    CUSTOM_DATA_HEADSET_SERIAL_NUMBER = 7,
    CUSTOM_DATA_BASE_SERIAL_NUMBER = 8,
    CUSTOM_DATA_HID_PIPE = 9,
    CUSTOM_DATA_WQ_RECEIVED = 10,
    CUSTOM_DATA_WQ_SEND = 11,
};

/// The names of the values, for logs and for programs that use the framework.
TESSEL_API std::string AudioStateToString(AudioState value);
TESSEL_API std::string RegistrationTypeToString(RegistrationType value);
TESSEL_API std::string VersionTypeToString(VersionType value);
TESSEL_API std::string FeatureTypeToString(FeatureType value);
TESSEL_API std::string BatteryLevelToString(BatteryLevel value);
TESSEL_API std::string HeadsetTypeToString(HeadsetType value);
TESSEL_API std::string AudioLinkStateToString(AudioLinkState value);
TESSEL_API std::string AudioLocationToString(AudioLocation value);
TESSEL_API std::string HeadsetStateToString(HeadsetState value);
TESSEL_API std::string LinkTypeToString(LineType value);
TESSEL_API std::string DeviceTypeToString(SerNumDevType value);
TESSEL_API std::string BTBatteryStatusToString(BTBatteryStatus value);
TESSEL_API std::string BTChargingStatusToString(BTChargingStatus value);
TESSEL_API std::string RingToneToString(eDeviceRingTone value);
TESSEL_API std::string AudioBandwidthToString(AudioBandwidth value);
TESSEL_API std::string VolumeLevelToString(VolumeLevel value);
TESSEL_API std::string ToneLevelToString(ToneLevel value);
TESSEL_API std::string ActiveCallRingToString(ActiveCallRing value);
TESSEL_API std::string AudioLimitToString(AudioLimit value);
TESSEL_API std::string PowerLevelToString(PowerLevel value);
TESSEL_API std::string TWAPeriodToString(TWAPeriod value);
TESSEL_API std::string HeadsetButtonToString(HeadsetButton value);
TESSEL_API std::string HeadsetStateChangeToString(HeadsetStateChange value);
TESSEL_API std::string BaseButtonToString(BaseButton value);
TESSEL_API std::string SensorControlToString(SensorControl value);
TESSEL_API std::string BaseStateChangeToString(BaseStateChange value);
TESSEL_API std::string ATDStateChangeToString(ATDStateChange value);
/// Returns the result's name up to DM_RESULT_NOT_SUPPORTED, and "ERROR" for all later results.
TESSEL_API std::string ErrorToString(DMResult value);
TESSEL_API const char* DMResultName(DMResult value);
TESSEL_API std::string MobileCallStateToString(MobileCallState value);
TESSEL_API std::string VolumeControlOrientationToString(VolumeControlOrientation value);

/// Returns the value with this name, or HS_STATE_CHANGE_UNKNOWN for any other text.
TESSEL_API HeadsetStateChange HeadsetStateChangeFromString(const std::string& text);

/// Converts a number that came from a device. Returns false and leaves `out` unchanged when the enumeration
/// has no such value.
TESSEL_API bool IntToEnum(int value, AudioState& out);
TESSEL_API bool IntToEnum(int value, AudioLimit& out);
TESSEL_API bool IntToEnum(int value, AudioLinkState& out);
TESSEL_API bool IntToEnum(int value, eDeviceRingTone& out);
TESSEL_API bool IntToEnum(int value, VolumeLevel& out);
TESSEL_API bool IntToEnum(int value, ActiveCallRing& out);
TESSEL_API bool IntToEnum(int value, ToneLevel& out);
TESSEL_API bool IntToEnum(int value, PowerLevel& out);
TESSEL_API bool IntToEnum(int value, AudioBandwidth& out);
TESSEL_API bool IntToEnum(int value, TWAPeriod& out);
TESSEL_API bool IntToEnum(int value, BatteryLevel& out);
TESSEL_API bool IntToEnum(int value, HTopSelectorType& out);
TESSEL_API bool IntToEnum(int value, MuteAlertMode& out);
TESSEL_API bool IntToEnum(int value, MuteAlertParameter& out);
TESSEL_API bool IntToEnum(int value, VoiceSilenceDetectionMode& out);
TESSEL_API bool IntToEnum(int value, LineType& out);
TESSEL_API bool IntToEnum(int value, MuteTone& out);
TESSEL_API bool IntToEnum(int value, VolumeTone& out);
TESSEL_API bool IntToEnum(int value, ActiveCallAudio& out);
