#include "Api/Devices/DeviceEnums.h"

#include <cstddef>
#include <iterator>

namespace {

template <typename E>
struct Text {
    E value;
    const char* text;
};

template <typename E, size_t N>
std::string textOf(const Text<E> (&texts)[N], E value, const char* other) {
    for (const Text<E>& entry : texts)
        if (entry.value == value) return entry.text;
    return other;
}

template <typename E>
bool take(int first, int last, int value, E& out) {
    if (value < first || value > last) return false;
    out = static_cast<E>(value);
    return true;
}

} // namespace

// clang-format off
std::string AudioStateToString(AudioState value) {
    static constexpr Text<AudioState> kTexts[] = {
        {AUDIO_STATE_UNKNOWN,      "AUDIO_STATE_UNKNOWN = 0"},
        {AUDIO_STATE_MONOON,       "AUDIO_STATE_MONOON = 1"},
        {AUDIO_STATE_MONOOFF,      "AUDIO_STATE_MONOOFF = 2"},
        {AUDIO_STATE_STEREOON,     "AUDIO_STATE_STEREOON = 3"},
        {AUDIO_STATE_STEREOOFF,    "AUDIO_STATE_STEREOOFF = 4"},
        {AUDIO_STATE_MONOONWAIT,   "AUDIO_STATE_MONOONWAIT = 5"},
        {AUDIO_STATE_STEREOONWAIT, "AUDIO_STATE_STEREOONWAIT = 6"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string RegistrationTypeToString(RegistrationType value) {
    static constexpr Text<RegistrationType> kTexts[] = {
        {REGISTRATION_SIGNON,         "REGISTRATION_SIGNON = 0x1"},
        {REGISTRATION_SIGNOFF,        "REGISTRATION_SIGNOFF = 0x2"},
        {REGISTRATION_EXCLUSIVE,      "REGISTRATION_EXCLUSIVE = 0x4"},
        {REGISTRATION_EXSIGN,         "REGISTRATION_EXSIGN = 0x1 (SignOn) | 0x4 (Exclusive)"},
        {REGISTRATION_CALLMANAGER,    "REGISTRATION_CALLMANAGER = 0x8"},
        {REGISTRATION_EXSIGNCM,       "REGISTRATION_EXSIGNCM = 0x1 (SignOn) | 0x4 (Exclusive) | 0x8 (Callmanager)"},
        {REGISTRATION_ATTACH,         "REGISTRATION_ATTACH = 0x10"},
        {REGISTRATION_DETACH,         "REGISTRATION_DETACH = 0x20"},
        {REGISTRATION_DETACH_SIGNOFF, "REGISTRATION_DETACH_SIGNOFF = 0x40"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string VersionTypeToString(VersionType value) {
    static constexpr Text<VersionType> kTexts[] = {
        {VERSION_TYPE_USB,       "VERSION_TYPE_USB = 1"},
        {VERSION_TYPE_BASE,      "VERSION_TYPE_BASE = 2"},
        {VERSION_TYPE_REMOTE,    "VERSION_TYPE_REMOTE = 3"},
        {VERSION_TYPE_BLUETOOTH, "VERSION_TYPE_BLUETOOTH = 4"},
        {VERSION_TYPE_TUNING,    "VERSION_TYPE_TUNING = 5"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string FeatureTypeToString(FeatureType value) {
    static constexpr Text<FeatureType> kTexts[] = {
        {FEATURE_TYPE_ANTI_STARTLE,               "FEATURE_TYPE_ANTI_STARTLE = 1"},
        {FEATURE_TYPE_G616,                       "FEATURE_TYPE_G616  = 2"},
        {FEATURE_TYPE_AUDIO_LIMITING,             "FEATURE_TYPE_AUDIO_LIMITING = 3"},
        {FEATURE_TYPE_DFU,                        "FEATURE_TYPE_DFU = 4"},
        {FEATURE_TYPE_AUTO_ANSWER,                "FEATURE_TYPE_AUTO_ANSWER= 5"},
        {FEATURE_TYPE_CORDED,                     "FEATURE_TYPE_CORDED = 6"},
        {FEATURE_TYPE_BATTERY_LEVEL,              "FEATURE_TYPE_BATTERY_LEVEL = 7"},
        {FEATURE_TYPE_HEADSET_CONFERENCE_MODE,    "FEATURE_TYPE_HEADSET_CONFERENCE_MODE= 8"},
        {FEATURE_TYPE_DONGLE,                     "FEATURE_TYPE_DONGLE = 9"},
        {FEATURE_TYPE_MAKE_CALL,                  "FEATURE_TYPE_MAKE_CALL = 10"},
        {FEATURE_TYPE_WEARABLE,                   "FEATURE_TYPE_WEARABLE = 11"},
        {FEATURE_TYPE_TWA_PERIOD,                 "FEATURE_TYPE_TWA_PERIOD = 12"},
        {FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT, "FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT = 13"},
        {FEATURE_TYPE_BT_DFU,                     "FEATURE_TYPE_BT_DFU = 14"},
        {FEATURE_TYPE_BT_HEADSET,                 "FEATURE_TYPE_BT_HEADSET = 15"},
        {FEATURE_TYPE_PERIPHERAL_DEVICE,          "FEATURE_TYPE_PERIPHERAL_DEVICE = 16"},
        {FEATURE_TYPE_OC_MUTE_LOCAL,              "FEATURE_TYPE_OC_MUTE_LOCAL = 17"},
        {FEATURE_TYPE_DISPLAY_DEVICE,             "FEATURE_TYPE_DISPLAY_DEVICE = 18"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string BatteryLevelToString(BatteryLevel value) {
    static constexpr Text<BatteryLevel> kTexts[] = {
        {BATTERY_LEVEL_EMPTY,  "BATTERY_LEVEL_EMPTY = 0"},
        {BATTERY_LEVEL_LOW,    "BATTERY_LEVEL_LOW = 1"},
        {BATTERY_LEVEL_MEDIUM, "BATTERY_LEVEL_MEDIUM = 2"},
        {BATTERY_LEVEL_HIGH,   "BATTERY_LEVEL_HIGH = 3"},
        {BATTERY_LEVEL_FULL,   "BATTERY_LEVEL_FULL = 4"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string HeadsetTypeToString(HeadsetType value) {
    static constexpr Text<HeadsetType> kTexts[] = {
        {HEADSET_TYPE_UNKNOWN,                "HEADSET_TYPE_UNKNOWN"},
        {HEADSET_TYPE_KOLA_428,               "HEADSET_TYPE_KOLA_428"},
        {HEADSET_TYPE_VANT_428,               "HEADSET_TYPE_VANT_428"},
        {HEADSET_TYPE_MORAV_480_MONOAURAL,    "HEADSET_TYPE_MORAV_480_MONOAURAL"},
        {HEADSET_TYPE_MORAV_480_BINAURAL,     "HEADSET_TYPE_MORAV_480_BINAURAL"},
        {HEADSET_TYPE_KOLA_480,               "HEADSET_TYPE_KOLA_480"},
        {HEADSET_TYPE_VANT_480,               "HEADSET_TYPE_VANT_480"},
        {HEADSET_TYPE_UNKNOWN_480,            "HEADSET_TYPE_UNKNOWN_480"},
        {HEADSET_TYPE_TAVRIN_480,             "HEADSET_TYPE_TAVRIN_480"},
        {HEADSET_TYPE_TAVRIN_LITE,            "HEADSET_TYPE_TAVRIN_LITE"},
        {HEADSET_TYPE_TAVRIN_4804MM,          "HEADSET_TYPE_TAVRIN_4804MM"},
        {HEADSET_TYPE_TAVRIN_LITE_4MM,        "HEADSET_TYPE_TAVRIN_LITE_4MM"},
        {HEADSET_TYPE_UNKNOWN_428ROM,         "HEADSET_TYPE_UNKNOWN_428ROM"},
        {HEADSET_TYPE_KOLA_428ROM,            "HEADSET_TYPE_KOLA_428ROM"},
        {HEADSET_TYPE_VANT_428ROM,            "HEADSET_TYPE_VANT_428ROM"},
        {HEADSET_TYPE_MORAV_MONOAURAL_480ROM, "HEADSET_TYPE_MORAV_MONOAURAL_480ROM"},
        {HEADSET_TYPE_MORAV_BINAURAL_480ROM,  "HEADSET_TYPE_MORAV_BINAURAL_480ROM"},
        {HEADSET_TYPE_KOLA_480ROM,            "HEADSET_TYPE_KOLA_480ROM"},
        {HEADSET_TYPE_VANT_480ROM,            "HEADSET_TYPE_VANT_480ROM"},
        {HEADSET_TYPE_UNKNOWN_480ROM,         "HEADSET_TYPE_UNKNOWN_480ROM"},
        {HEADSET_TYPE_TAVRIN_480ROM,          "HEADSET_TYPE_TAVRIN_480ROM"},
        {HEADSET_TYPE_TAVRIN_LITE_480ROM,     "HEADSET_TYPE_TAVRIN_LITE_480ROM"},
        {HEADSET_TYPE_TAVRIN_4MM480ROM,       "HEADSET_TYPE_TAVRIN_4MM480ROM"},
        {HEADSET_TYPE_TAVRIN_LITE_4MM480ROM,  "HEADSET_TYPE_TAVRIN_LITE_4MM480ROM"},
    };
    return textOf(kTexts, value, "HEADSET_TYPE_UNKNOWN");
}

std::string AudioLinkStateToString(AudioLinkState value) {
    static constexpr Text<AudioLinkState> kTexts[] = {
        {AUDIO_LINK_STATE_IDLE,            "AUDIO_LINK_STATE_IDLE = 0"},
        {AUDIO_LINK_STATE_PENDING,         "AUDIO_LINK_STATE_PENDING = 1"},
        {AUDIO_LINK_STATE_ESTABLISHED,     "AUDIO_LINK_STATE_ESTABLISHED = 2"},
        {AUDIO_LINK_STATE_FAILED,          "AUDIO_LINK_STATE_FAILED = 3"},
        {AUDIO_LINK_STATE_RELEASE_PENDING, "AUDIO_LINK_STATE_RELEASE_PENDING = 4"},
        {AUDIO_LINK_STATE_LOST,            "AUDIO_LINK_STATE_LOST = 5"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string AudioLocationToString(AudioLocation value) {
    static constexpr Text<AudioLocation> kTexts[] = {
        {AUDIO_LOCATION_HEADSET, "AUDIO_LOCATION_HEADSET = 0"},
        {AUDIO_LOCATION_HANDSET, "AUDIO_LOCATION_HANDSET = 1"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string HeadsetStateToString(HeadsetState value) {
    static constexpr Text<HeadsetState> kTexts[] = {
        {HEADSET_STATE_UNKNOWN,         "HEADSET_STATE_UNKNOWN = 0"},
        {HEADSET_STATE_IN_RANGE,        "HEADSET_STATE_IN_RANGE = 1"},
        {HEADSET_STATE_OUT_OF_RANGE,    "HEADSET_STATE_OUT_OF_RANGE = 2"},
        {HEADSET_STATE_DOCKED,          "HEADSET_STATE_DOCKED = 3"},
        {HEADSET_STATE_UNDOCKED,        "HEADSET_STATE_UNDOCKED = 4"},
        {HEADSET_STATE_IN_CONFERENCE,   "HEADSET_STATE_IN_CONFERENCE = 5"},
        {HEADSET_STATE_DON,             "HEADSET_STATE_DON = 6"},
        {HEADSET_STATE_DOFF,            "HEADSET_STATE_DOFF = 7"},
        {HEADSET_STATE_BTRF_POWER_MODE, "HEADSET_STATE_BTRF_POWER_MODE = 8"},
        {HEADSET_STATE_DOCKED_CHARGING, "HEADSET_STATE_DOCKED_CHARGING = 9"},
        {HEADSET_STATE_PRODUCT_NAME,    "HEADSET_STATE_PRODUCT_NAME = 10"},
        {HEADSET_STATE_BATTERY_INFO,    "HEADSET_STATE_BATTERY_INFO = 11"},
        {HEADSET_STATE_SERIAL_NUMBER,   "HEADSET_STATE_SERIAL_NUMBER = 12"},
        {HEADSET_STATE_PROXIMITY,       "HEADSET_STATE_PROXIMITY = 13"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string LinkTypeToString(LineType value) {
    static constexpr Text<LineType> kTexts[] = {
        {LINE_TYPE_PSTN,   "LINE_TYPE_PSTN = 0"},
        {LINE_TYPE_VOIP,   "LINE_TYPE_VOIP = 1"},
        {LINE_TYPE_MOBILE, "LINE_TYPE_MOBILE = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string DeviceTypeToString(SerNumDevType value) {
    static constexpr Text<SerNumDevType> kTexts[] = {
        {DEVICE_TYPE_BASE,    "DEVICE_TYPE_BASE = 1"},
        {DEVICE_TYPE_HEADSET, "DEVICE_TYPE_HEADSET = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string BTBatteryStatusToString(BTBatteryStatus value) {
    static constexpr Text<BTBatteryStatus> kTexts[] = {
        {BT_BATTERY_STATUS_UNKNOWN,             "BT_BATTERY_STATUS_UNKNOWN = 0"},
        {BT_BATTERY_STATUS_CRITICAL,            "BT_BATTERY_STATUS_CRITICAL = 1"},
        {BT_BATTERY_STATUS_LOW,                 "BT_BATTERY_STATUS_LOW = 2"},
        {BT_BATTERY_STATUS_MEDIUM,              "BT_BATTERY_STATUS_MEDIUM = 3"},
        {BT_BATTERY_STATUS_HIGH,                "BT_BATTERY_STATUS_HIGH = 4"},
        {BT_BATTERY_STATUS_FULL,                "BT_BATTERY_STATUS_FULL = 5"},
        {BT_BATTERY_STATUS_NOT_BATTERY_POWERED, "BT_BATTERY_STATUS_NOT_BATTERY_POWERED = 6"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string BTChargingStatusToString(BTChargingStatus value) {
    static constexpr Text<BTChargingStatus> kTexts[] = {
        {BT_CHARGING_STATUS_UNKNOWN,                        "BT_CHARGING_STATUS_UNKNOWN = 0"},
        {BT_CHARGING_STATUS_NOT_CONNECTED,                  "BT_CHARGING_STATUS_NOT_CONNECTED = 1"},
        {BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING,         "BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING = 2"},
        {BT_CHARGING_STATUS_CONNECTED_AND_TRICKLE_CHARGING, "BT_CHARGING_STATUS_CONNECTED_AND_TRICKLE_CHARGING = 3"},
        {BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING,    "BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING = 4"},
        {BT_CHARGING_STATUS_CONNECTED_AND_CHARGE_ERROR,     "BT_CHARGING_STATUS_CONNECTED_AND_CHARGE_ERROR = 5"},
        {BT_CHARGING_STATUS_NOT_BATTERY_POWERED,            "BT_CHARGING_STATUS_NOT_BATTERY_POWERED = 6"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string RingToneToString(eDeviceRingTone value) {
    static constexpr Text<eDeviceRingTone> kTexts[] = {
        {DEVICE_RING_TONE_TYPE_1, "DEVICE_RING_TONE_TYPE_1 = 0"},
        {DEVICE_RING_TONE_TYPE_2, "DEVICE_RING_TONE_TYPE_2 = 1"},
        {DEVICE_RING_TONE_TYPE_3, "DEVICE_RING_TONE_TYPE_3 = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string AudioBandwidthToString(AudioBandwidth value) {
    static constexpr Text<AudioBandwidth> kTexts[] = {
        {AUDIO_BANDWIDTH_UNKNOWN,     "AUDIO_BANDWIDTH_UNKNOWN = 0"},
        {AUDIO_BANDWIDTH_NARROW_BAND, "AUDIO_BANDWIDTH_NARROW_BAND = 1"},
        {AUDIO_BANDWIDTH_WIDE_BAND,   "AUDIO_BANDWIDTH_WIDE_BAND = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string VolumeLevelToString(VolumeLevel value) {
    static constexpr Text<VolumeLevel> kTexts[] = {
        {VOLUME_LEVEL_OFF,      "VOLUME_LEVEL_OFF = 0"},
        {VOLUME_LEVEL_LOW,      "VOLUME_LEVEL_LOW = 1"},
        {VOLUME_LEVEL_STANDARD, "VOLUME_LEVEL_STANDARD = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string ToneLevelToString(ToneLevel value) {
    static constexpr Text<ToneLevel> kTexts[] = {
        {TONE_LEVEL_MAX_BASS,   "TONE_LEVEL_MAX_BASS = 0"},
        {TONE_LEVEL_MID_BASS,   "TONE_LEVEL_MID_BASS = 1"},
        {TONE_LEVEL_MIN_BASS,   "TONE_LEVEL_MIN_BASS = 2"},
        {TONE_LEVEL_NO_BOOST,   "TONE_LEVEL_NO_BOOST = 3"},
        {TONE_LEVEL_MIN_TREBLE, "TONE_LEVEL_MIN_TREBLE = 4"},
        {TONE_LEVEL_MID_TREBLE, "TONE_LEVEL_MID_TREBLE = 5"},
        {TONE_LEVEL_MAX_TREBLE, "TONE_LEVEL_MAX_TREBLE = 6"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string ActiveCallRingToString(ActiveCallRing value) {
    static constexpr Text<ActiveCallRing> kTexts[] = {
        {ACTIVE_CALL_RING_IGNORE,          "ACTIVE_CALL_RING_IGNORE = 0"},
        {ACTIVE_CALL_RING_RING_ONCE,       "ACTIVE_CALL_RING_RING_ONCE = 1"},
        {ACTIVE_CALL_RING_RING_CONTINUOUS, "ACTIVE_CALL_RING_RING_CONTINUOUS = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string AudioLimitToString(AudioLimit value) {
    static constexpr Text<AudioLimit> kTexts[] = {
        {AUDIO_LIMIT_OFF,         "AUDIO_LIMIT_OFF = 0"},
        {AUDIO_LIMIT_EIGHTY_FIVE, "AUDIO_LIMIT_EIGHTY_FIVE = 1"},
        {AUDIO_LIMIT_EIGHTY,      "AUDIO_LIMIT_EIGHTY = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string PowerLevelToString(PowerLevel value) {
    static constexpr Text<PowerLevel> kTexts[] = {
        {POWER_LEVEL_FIXED_LOW,       "POWER_LEVEL_FIXED_LOW = 0"},
        {POWER_LEVEL_ADAPTIVE_MEDIUM, "POWER_LEVEL_ADAPTIVE_MEDIUM = 1"},
        {POWER_LEVEL_ADAPTIVE_HIGH,   "POWER_LEVEL_ADAPTIVE_HIGH = 2"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string TWAPeriodToString(TWAPeriod value) {
    static constexpr Text<TWAPeriod> kTexts[] = {
        {TWA_PERIOD_UNKNOWN,     "TWA_PERIOD_UNKNOWN = 0"},
        {TWA_PERIOD_TWO_HOURS,   "TWA_PERIOD_TWO_HOURS = 1"},
        {TWA_PERIOD_FOUR_HOURS,  "TWA_PERIOD_FOUR_HOURS = 2"},
        {TWA_PERIOD_SIX_HOURS,   "TWA_PERIOD_SIX_HOURS = 3"},
        {TWA_PERIOD_EIGHT_HOURS, "TWA_PERIOD_EIGHT_HOURS = 4"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string HeadsetButtonToString(HeadsetButton value) {
    static constexpr Text<HeadsetButton> kTexts[] = {
        {HEADSET_BUTTON_UNKNOWN,          "HEADSET_BUTTON_UNKNOWN"},
        {HEADSET_BUTTON_VOLUME_UP,        "HEADSET_BUTTON_VOLUME_UP"},
        {HEADSET_BUTTON_VOLUME_DOWN,      "HEADSET_BUTTON_VOLUME_DOWN"},
        {HEADSET_BUTTON_VOLUME_UP_HELD,   "HEADSET_BUTTON_VOLUME_UP_HELD"},
        {HEADSET_BUTTON_VOLUME_DOWN_HELD, "HEADSET_BUTTON_VOLUME_DOWN_HELD"},
        {HEADSET_BUTTON_MUTE,             "HEADSET_BUTTON_MUTE"},
        {HEADSET_BUTTON_MUTE_HELD,        "HEADSET_BUTTON_MUTE_HELD"},
        {HEADSET_BUTTON_TALK,             "HEADSET_BUTTON_TALK"},
        {HEADSET_BUTTON_AUDIO,            "HEADSET_BUTTON_AUDIO"},
        {HEADSET_BUTTON_PLAY,             "HEADSET_BUTTON_PLAY"},
        {HEADSET_BUTTON_PAUSE,            "HEADSET_BUTTON_PAUSE"},
        {HEADSET_BUTTON_NEXT,             "HEADSET_BUTTON_NEXT"},
        {HEADSET_BUTTON_PREVIOUS,         "HEADSET_BUTTON_PREVIOUS"},
        {HEADSET_BUTTON_FAST_FORWARD,     "HEADSET_BUTTON_FAST_FORWARD"},
        {HEADSET_BUTTON_REWIND,           "HEADSET_BUTTON_REWIND"},
        {HEADSET_BUTTON_STOP,             "HEADSET_BUTTON_STOP"},
        {HEADSET_BUTTON_FLASH,            "HEADSET_BUTTON_FLASH"},
        {HEADSET_BUTTON_SMART,            "HEADSET_BUTTON_SMART"},
        {HEADSET_BUTTON_OFF_HOOK,         "HEADSET_BUTTON_OFF_HOOK"},
        {HEADSET_BUTTON_ON_HOOK,          "HEADSET_BUTTON_ON_HOOK"},
        {HEADSET_BUTTON_KEY_0,            "HEADSET_BUTTON_KEY_0"},
        {HEADSET_BUTTON_KEY_1,            "HEADSET_BUTTON_KEY_1"},
        {HEADSET_BUTTON_KEY_2,            "HEADSET_BUTTON_KEY_2"},
        {HEADSET_BUTTON_KEY_3,            "HEADSET_BUTTON_KEY_3"},
        {HEADSET_BUTTON_KEY_4,            "HEADSET_BUTTON_KEY_4"},
        {HEADSET_BUTTON_KEY_5,            "HEADSET_BUTTON_KEY_5"},
        {HEADSET_BUTTON_KEY_6,            "HEADSET_BUTTON_KEY_6"},
        {HEADSET_BUTTON_KEY_7,            "HEADSET_BUTTON_KEY_7"},
        {HEADSET_BUTTON_KEY_8,            "HEADSET_BUTTON_KEY_8"},
        {HEADSET_BUTTON_KEY_9,            "HEADSET_BUTTON_KEY_9"},
        {HEADSET_BUTTON_KEY_STAR,         "HEADSET_BUTTON_KEY_STAR"},
        {HEADSET_BUTTON_KEY_POUND,        "HEADSET_BUTTON_KEY_POUND"},
        {HEADSET_BUTTON_SPEAKER,          "HEADSET_BUTTON_SPEAKER"},
        {HEADSET_BUTTON_REJECT,           "HEADSET_BUTTON_REJECT"},
    };
    return textOf(kTexts, value, "Invalid Headset button value");
}

std::string HeadsetStateChangeToString(HeadsetStateChange value) {
    static constexpr Text<HeadsetStateChange> kTexts[] = {
        {HS_STATE_CHANGE_UNKNOWN,                "HS_STATE_CHANGE_UNKNOWN"},
        {HS_STATE_CHANGE_MONO_ON,                "HS_STATE_CHANGE_MONO_ON"},
        {HS_STATE_CHANGE_MONO_OFF,               "HS_STATE_CHANGE_MONO_OFF"},
        {HS_STATE_CHANGE_STEREO_ON,              "HS_STATE_CHANGE_STEREO_ON"},
        {HS_STATE_CHANGE_STEREO_OFF,             "HS_STATE_CHANGE_STEREO_OFF"},
        {HS_STATE_CHANGE_MUTE_ON,                "HS_STATE_CHANGE_MUTE_ON"},
        {HS_STATE_CHANGE_MUTE_OFF,               "HS_STATE_CHANGE_MUTE_OFF"},
        {HS_STATE_CHANGE_BATTERY_LEVEL,          "HS_STATE_CHANGE_BATTERY_LEVEL"},
        {HS_STATE_CHANGE_IN_RANGE,               "HS_STATE_CHANGE_IN_RANGE"},
        {HS_STATE_CHANGE_OUT_OF_RANGE,           "HS_STATE_CHANGE_OUT_OF_RANGE"},
        {HS_STATE_CHANGE_DOCKED,                 "HS_STATE_CHANGE_DOCKED"},
        {HS_STATE_CHANGE_UNDOCKED,               "HS_STATE_CHANGE_UNDOCKED"},
        {HS_STATE_CHANGE_IN_CONFERENCE,          "HS_STATE_CHANGE_IN_CONFERENCE"},
        {HS_STATE_CHANGE_DON,                    "HS_STATE_CHANGE_DON"},
        {HS_STATE_CHANGE_DOFF,                   "HS_STATE_CHANGE_DOFF"},
        {HS_STATE_CHANGE_SERIAL_NUMBER,          "HS_STATE_CHANGE_SERIAL_NUMBER"},
        {HS_STATE_CHANGE_NEAR,                   "HS_STATE_CHANGE_NEAR"},
        {HS_STATE_CHANGE_FAR,                    "HS_STATE_CHANGE_FAR"},
        {HS_STATE_CHANGE_DOCKED_CHARGING,        "HS_STATE_CHANGE_DOCKED_CHARGING"},
        {HS_STATE_CHANGE_PROXIMITY_UNKNOWN,      "HS_STATE_CHANGE_PROXIMITY_UNKNOWN"},
        {HS_STATE_CHANGE_PROXIMITY_ENABLED,      "HS_STATE_CHANGE_PROXIMITY_ENABLED"},
        {HS_STATE_CHANGE_PROXIMITY_DISABLED,     "HS_STATE_CHANGE_PROXIMITY_DISABLED"},
        {HS_STATE_CHANGE_PRODUCT_NAME,           "HS_STATE_CHANGE_PRODUCT_NAME"},
        {HS_STATE_CHANGE_AAL_INCIDENT_REPORT,    "HS_STATE_CHANGE_AAL_INCIDENT_REPORT"},
        {HS_STATE_CHANGE_AAL_TWA_REPORT,         "HS_STATE_CHANGE_AAL_TWA_REPORT"},
        {HS_STATE_CHANGE_CONVERSATION_DYNAMICS,  "HS_STATE_CHANGE_CONVERSATION_DYNAMICS"},
        {HS_STATE_CHANGE_PRODUCTION_NUMBER,      "HS_STATE_CHANGE_PRODUCTION_NUMBER"},
        {HS_STATE_CHANGE_PRODUCTION_BUILD,       "HS_STATE_CHANGE_PRODUCTION_BUILD"},
        {HS_STATE_CHANGE_PRODUCTION_PART_NUMBER, "HS_STATE_CHANGE_PRODUCTION_PART_NUMBER"},
        {HS_STATE_CHANGE_CONNECTED,              "HS_STATE_CHANGE_CONNECTED"},
        {HS_STATE_CHANGE_DISCONNECTED,           "HS_STATE_CHANGE_DISCONNECTED"},
        {HS_STATE_CHANGE_QD_CONNECTED,           "HS_STATE_CHANGE_QD_CONNECTED"},
        {HS_STATE_CHANGE_QD_DISCONNECTED,        "HS_STATE_CHANGE_QD_DISCONNECTED"},
    };
    return textOf(kTexts, value, "HS_STATE ?????");
}

std::string BaseButtonToString(BaseButton value) {
    static constexpr Text<BaseButton> kTexts[] = {
        {BASE_BUTTON_UNKNOWN,                        "BASE_BUTTON_UNKNOWN"},
        {BASE_BUTTON_PSTN_TALK,                      "BASE_BUTTON_PSTN_TALK"},
        {BASE_BUTTON_VOIP_TALK,                      "BASE_BUTTON_VOIP_TALK"},
        {BASE_BUTTON_SUBSCRIBE,                      "BASE_BUTTON_SUBSCRIBE"},
        {BASE_BUTTON_PSTN_TALK_HELD,                 "BASE_BUTTON_PSTN_TALK_HELD"},
        {BASE_BUTTON_VOIP_TALK_HELD,                 "BASE_BUTTON_VOIP_TALK_HELD"},
        {BASE_BUTTON_SUBSCRIBE_HELD,                 "BASE_BUTTON_SUBSCRIBE_HELD"},
        {BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD,   "BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD"},
        {BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD,   "BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD"},
        {BASE_BUTTON_MAKE_CALL,                      "BASE_BUTTON_MAKE_CALL"},
        {BASE_BUTTON_MOBILE_TALK,                    "BASE_BUTTON_MOBILE_TALK"},
        {BASE_BUTTON_MOBILE_TALK_HELD,               "BASE_BUTTON_MOBILE_TALK_HELD"},
        {BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD, "BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD"},
        {BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD, "BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD"},
        {BASE_BUTTON_DIAL_PAD,                       "BASE_BUTTON_DIAL_PAD"},
        {BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG,        "BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG"},
    };
    return textOf(kTexts, value, "BASE_BUTTON ????");
}

std::string SensorControlToString(SensorControl value) {
    static constexpr Text<SensorControl> kTexts[] = {
        {SENSOR_CONTROL_HEADSET_NOT_CONNECTED, "SENSOR_CONTROL_HEADSET_NOT_CONNECTED = 0"},
        {SENSOR_CONTROL_UNDEFINED,             "SENSOR_CONTROL_UNDEFINED = 1"},
        {SENSOR_CONTROL_DISABLED,              "SENSOR_CONTROL_DISABLED = 2"},
        {SENSOR_CONTROL_ENABLED,               "SENSOR_CONTROL_ENABLED = 3"},
    };
    return textOf(kTexts, value, "Invalid value!");
}

std::string BaseStateChangeToString(BaseStateChange value) {
    static constexpr Text<BaseStateChange> kTexts[] = {
        {BASE_STATE_CHANGE_UNKNOWN,                 "BASE_STATE_CHANGE_UNKNOWN"},
        {BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED,   "BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED"},
        {BASE_STATE_CHANGE_PSTN_LINK_DOWN,          "BASE_STATE_CHANGE_PSTN_LINK_DOWN"},
        {BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED,   "BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED"},
        {BASE_STATE_CHANGE_VOIP_LINK_DOWN,          "BASE_STATE_CHANGE_VOIP_LINK_DOWN"},
        {BASE_STATE_CHANGE_AUDIO_MIXER,             "BASE_STATE_CHANGE_AUDIO_MIXER"},
        {BASE_STATE_CHANGE_RF_LINK_WIDE_BAND,       "BASE_STATE_CHANGE_RF_LINK_WIDE_BAND"},
        {BASE_STATE_CHANGE_RF_LINK_NARROW_BAND,     "BASE_STATE_CHANGE_RF_LINK_NARROW_BAND"},
        {BASE_STATE_CHANGE_MOBILE_LINK_ESTABLISHED, "BASE_STATE_CHANGE_MOBILE_LINK_ESTABLISHED"},
        {BASE_STATE_CHANGE_MOBILE_LINK_DOWN,        "BASE_STATE_CHANGE_MOBILE_LINK_DOWN"},
        {BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED, "BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED"},
        {BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED,  "BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED"},
        {BASE_STATE_CHANGE_SERIAL_NUMBER,           "BASE_STATE_CHANGE_SERIAL_NUMBER"},
        {BASE_STATE_CHANGE_PRODUCTION_NUMBER,       "BASE_STATE_CHANGE_PRODUCTION_NUMBER"},
        {BASE_STATE_CHANGE_PRODUCTION_BUILD,        "BASE_STATE_CHANGE_PRODUCTION_BUILD"},
        {BASE_STATE_CHANGE_PRODUCTION_PART_NUMBER,  "BASE_STATE_CHANGE_PRODUCTION_PART_NUMBER"},
        {BASE_STATE_CHANGE_MOBILE_CONNECTED,        "BASE_STATE_CHANGE_MOBILE_CONNECTED"},
        {BASE_STATE_CHANGE_MOBILE_DISCONNECTED,     "BASE_STATE_CHANGE_MOBILE_DISCONNECTED"},
        {BASE_STATE_CHANGE_HEADSET_CONNECTED,       "BASE_STATE_CHANGE_HEADSET_CONNECTED"},
        {BASE_STATE_CHANGE_HEADSET_DISCONNECTED,    "BASE_STATE_CHANGE_HEADSET_DISCONNECTED"},
        {BASE_STATE_CHANGE_RX_STATE_UP,             "BASE_STATE_CHANGE_RX_STATE_UP"},
        {BASE_STATE_CHANGE_RX_STATE_DOWN,           "BASE_STATE_CHANGE_RX_STATE_DOWN"},
        {BASE_STATE_CHANGE_TX_STATE_UP,             "BASE_STATE_CHANGE_TX_STATE_UP"},
        {BASE_STATE_CHANGE_TX_STATE_DOWN,           "BASE_STATE_CHANGE_TX_STATE_DOWN"},
    };
    return textOf(kTexts, value, "BASE_STATE ????");
}

std::string ATDStateChangeToString(ATDStateChange value) {
    static constexpr Text<ATDStateChange> kTexts[] = {
        {ATD_STATE_CHANGE_UNKNOWN,                     "ATD_STATE_CHANGE_UNKNOWN"},
        {ATD_STATE_CHANGE_MOBILE_CALL_ENDED,           "ATD_STATE_CHANGE_MOBILE_CALL_ENDED"},
        {ATD_STATE_CHANGE_MOBILE_INCOMING,             "ATD_STATE_CHANGE_MOBILE_INCOMING"},
        {ATD_STATE_CHANGE_MOBILE_OUTGOING,             "ATD_STATE_CHANGE_MOBILE_OUTGOING"},
        {ATD_STATE_CHANGE_MOBILE_ON_CALL,              "ATD_STATE_CHANGE_MOBILE_ON_CALL"},
        {ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON,  "ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON"},
        {ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF, "ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF"},
        {ATD_STATE_CHANGE_DESKPHONE_HEADSET,           "ATD_STATE_CHANGE_DESKPHONE_HEADSET"},
        {ATD_STATE_CHANGE_MOBILE_CALLER_ID,            "ATD_STATE_CHANGE_MOBILE_CALLER_ID"},
    };
    return textOf(kTexts, value, "ATD_STATE_ ????");
}

const char* DMResultName(DMResult value) {
    static constexpr const char* kNames[] = {
        "DM_RESULT_SUCCESS",
        "DM_RESULT_FAIL",
        "DM_RESULT_BUFFER_TOO_SMALL",
        "DM_RESULT_ILLEGAL_ARGUMENT",
        "DM_RESULT_NOT_FOUND",
        "DM_RESULT_NOT_SUPPORTED",
        "DM_RESULT_DATA_NOT_AVAILABLE",
        "DM_RESULT_BUSY",
        "DM_RESULT_USAGE_NOT_FOUND",
        "DM_RESULT_NOT_IMPLEMENTED",
        "DMRESULT_INVALID_PRODUCT_SERIAL_NO",
        "DMRESULT_INVALID_PRODUCT_BUILD_NO",
    };
    return value >= 0 && static_cast<size_t>(value) < std::size(kNames) ? kNames[value] : "ERROR";
}

std::string ErrorToString(DMResult value) {
    return value <= DM_RESULT_NOT_SUPPORTED ? DMResultName(value) : "ERROR";
}

std::string MobileCallStateToString(MobileCallState value) {
    static constexpr Text<MobileCallState> kTexts[] = {
        {MOBILE_CALL_STATE_IDLE,      "MOBILE_CALL_STATE_IDLE"},
        {MOBILE_CALL_STATE_INCOMING,  "MOBILE_CALL_STATE_INCOMING"},
        {MOBILE_CALL_STATE_OUTGOING,  "MOBILE_CALL_STATE_OUTGOING"},
        {MOBILE_CALL_STATE_ONCALL,    "MOBILE_CALL_STATE_ONCALL"},
        {MOBILE_CALL_STATE_CALLER_ID, "MOBILE_CALL_STATE_CALLER_ID"},
    };
    return textOf(kTexts, value, "Unknown Mobile call state");
}

std::string VolumeControlOrientationToString(VolumeControlOrientation value) {
    static constexpr Text<VolumeControlOrientation> kTexts[] = {
        {VOLUME_CONTROL_ORIENTATION_RIGHT,             "VOLUME_CONTROL_ORIENTATION_RIGHT = 1"},
        {VOLUME_CONTROL_ORIENTATION_LEFT,              "VOLUME_CONTROL_ORIENTATION_LEFT = 2"},
        {VOLUME_CONTROL_ORIENTATION_LEFTRIGHT,         "VOLUME_CONTROL_ORIENTATION_LEFTRIGHT = 3"},
        {VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED, "VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED = 4"},
    };
    return textOf(kTexts, value, "Unknown Volume Control Orientation");
}

bool IntToEnum(int value, AudioState& out)                { return take(0, 6, value, out); }
bool IntToEnum(int value, AudioLimit& out)                { return take(0, 2, value, out); }
bool IntToEnum(int value, AudioLinkState& out)            { return take(0, 5, value, out); }
bool IntToEnum(int value, eDeviceRingTone& out)           { return take(0, 3, value, out); }
bool IntToEnum(int value, VolumeLevel& out)               { return take(0, 2, value, out); }
bool IntToEnum(int value, ActiveCallRing& out)            { return take(0, 2, value, out); }
bool IntToEnum(int value, ToneLevel& out)                 { return take(0, 6, value, out); }
bool IntToEnum(int value, PowerLevel& out)                { return take(0, 2, value, out); }
bool IntToEnum(int value, AudioBandwidth& out)            { return take(0, 2, value, out); }
bool IntToEnum(int value, TWAPeriod& out)                 { return take(0, 4, value, out); }
bool IntToEnum(int value, BatteryLevel& out)              { return take(0, 4, value, out); }
bool IntToEnum(int value, HTopSelectorType& out)          { return take(0, 1, value, out); }
bool IntToEnum(int value, MuteAlertMode& out)             { return take(0, 2, value, out); }
bool IntToEnum(int value, MuteAlertParameter& out)        { return take(0, 2, value, out); }
bool IntToEnum(int value, VoiceSilenceDetectionMode& out) { return take(0, 2, value, out); }
bool IntToEnum(int value, LineType& out)                  { return take(0, 2, value, out); }
bool IntToEnum(int value, MuteTone& out)                  { return take(0, 2, value, out); }
bool IntToEnum(int value, VolumeTone& out)                { return take(1, 2, value, out); }
bool IntToEnum(int value, ActiveCallAudio& out)           { return take(0, 2, value, out); }
// clang-format on

HeadsetStateChange HeadsetStateChangeFromString(const std::string& text) {
    for (int value = HS_STATE_CHANGE_MONO_ON; value <= HS_STATE_CHANGE_QD_DISCONNECTED; ++value) {
        const auto change = static_cast<HeadsetStateChange>(value);
        if (HeadsetStateChangeToString(change) == text) return change;
    }
    return HS_STATE_CHANGE_UNKNOWN;
}
