#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <optional>
#include <stdexcept>
#include <string_view>

/// The texts by which the values of the settings' enumerations travel outside the device layers, in the order
/// in which the user chooses among them. They are constants, so any thread may convert.
namespace DeviceSettings {

enum Direction { BothWays, ToTextOnly, FromTextOnly };

template <typename Enum>
struct Symbols {
    const char* fallback; ///< the text of every value that is not listed
    struct Entry {
        Enum value{};
        const char* text = nullptr; ///< null in the entries that are left over
        Direction direction = BothWays;
    } entries[7];
};

template <typename Enum>
inline constexpr auto kSymbols = nullptr;

// clang-format off
#define SYMBOLS(Enum, fallback, ...) template <> inline constexpr Symbols<Enum> kSymbols<Enum>{fallback, {__VA_ARGS__}}

SYMBOLS(MBEX, "no",
    {MBEX_NO, "no"}, {MBEX_MODERATE, "moderate"}, {MBEX_AGGRESSIVE, "aggressive"});
SYMBOLS(DECTDensity, "overrideMode",
    {DECT_DENSITY_ENTERPRISE_MODE, "enterpriseMode"}, {DECT_DENSITY_HOME_MODE, "homeMode"},
    {DECT_DENSITY_OVERRIDE_MODE, "overrideMode"}, {DECT_DENSITY_MONO, "mono"},
    {DECT_DENSITY_NARROW_BAND, "narrowBand"});
SYMBOLS(ActiveCallAudio, "doNothing",
    {ACTIVE_CALL_AUDIO_DO_NOTHING, "doNothing"}, {ACTIVE_CALL_AUDIO_TRANSFER_TO_MOBILE, "transferAudioToMobile"},
    {ACTIVE_CALL_AUDIO_MUTE_MIC, "muteMic"});
SYMBOLS(VolumeLevel, "off",
    {VOLUME_LEVEL_OFF, "off"}, {VOLUME_LEVEL_LOW, "low"}, {VOLUME_LEVEL_STANDARD, "standard"});
SYMBOLS(eDeviceRingTone, "sound1",
    {DEVICE_RING_TONE_TYPE_1, "sound1"}, {DEVICE_RING_TONE_TYPE_2, "sound2"},
    {DEVICE_RING_TONE_TYPE_3, "sound3"}, {DEVICE_RING_TONE_OFF, "off"});
SYMBOLS(ToneLevel, "maxTreble",
    {TONE_LEVEL_MAX_BASS, "maxBass"}, {TONE_LEVEL_MID_BASS, "midBass"}, {TONE_LEVEL_MIN_BASS, "minBass"},
    {TONE_LEVEL_NO_BOOST, "noBoost"}, {TONE_LEVEL_MIN_TREBLE, "minTreble"},
    {TONE_LEVEL_MID_TREBLE, "midTreble"}, {TONE_LEVEL_MAX_TREBLE, "maxTreble"});
SYMBOLS(LineType, "pstn",
    {LINE_TYPE_PSTN, "pstn"}, {LINE_TYPE_VOIP, "voip"}, {LINE_TYPE_MOBILE, "mobile"});
SYMBOLS(ActiveCallRing, "ignore",
    {ACTIVE_CALL_RING_IGNORE, "ignore"}, {ACTIVE_CALL_RING_RING_ONCE, "once"},
    {ACTIVE_CALL_RING_RING_CONTINUOUS, "continuous"});
SYMBOLS(PowerLevel, "high",
    {POWER_LEVEL_FIXED_LOW, "low"}, {POWER_LEVEL_ADAPTIVE_MEDIUM, "medium"}, {POWER_LEVEL_ADAPTIVE_HIGH, "high"});
// No device takes stereo: some would fall back to narrow band, and others report a value that cannot be read.
SYMBOLS(AudioBandwidth, "narrowband",
    {AUDIO_BANDWIDTH_NARROW_BAND, "narrowband"}, {AUDIO_BANDWIDTH_WIDE_BAND, "wideband"},
    {AUDIO_BANDWIDTH_STEREO, "stereo", ToTextOnly},
    {AUDIO_BANDWIDTH_WIDE_BAND_STEREO, "widebandStereo", ToTextOnly});
SYMBOLS(AudioLimit, "off",
    {AUDIO_LIMIT_OFF, "off"}, {AUDIO_LIMIT_EIGHTY_FIVE, "85db"}, {AUDIO_LIMIT_EIGHTY, "80db"});
SYMBOLS(TWAPeriod, "off",
    {TWA_PERIOD_TWO_HOURS, "2"}, {TWA_PERIOD_FOUR_HOURS, "4"}, {TWA_PERIOD_SIX_HOURS, "6"},
    {TWA_PERIOD_EIGHT_HOURS, "8"}, {TWA_PERIOD_UNKNOWN, "8", ToTextOnly}, {TWA_PERIOD_UNKNOWN, "off", FromTextOnly});
SYMBOLS(VolumeControlOrientation, "left",
    {VOLUME_CONTROL_ORIENTATION_UNKNOWN, "unknown"}, {VOLUME_CONTROL_ORIENTATION_RIGHT, "right"},
    {VOLUME_CONTROL_ORIENTATION_LEFT, "left"}, {VOLUME_CONTROL_ORIENTATION_LEFTRIGHT, "leftRight"},
    {VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED, "leftRightSwapped"});
SYMBOLS(SensorControl, "off",
    {SENSOR_CONTROL_DISABLED, "false"}, {SENSOR_CONTROL_ENABLED, "true"},
    {SENSOR_CONTROL_HEADSET_NOT_CONNECTED, "not_connected", ToTextOnly},
    {SENSOR_CONTROL_UNDEFINED, "undefined", ToTextOnly});
SYMBOLS(HTopSelectorType, "legacy",
    {HTOP_SELECTOR_LEGACY, "legacy"}, {HTOP_SELECTOR_NEW, "new"});
SYMBOLS(MuteAlertValues, "off",
    {MUTE_ALERT_OFF, "off"}, {MUTE_ALERT_TIMED, "timed"}, {MUTE_ALERT_VOICE_VISIBLE, "voiceVisible"},
    {MUTE_ALERT_VOICE_AUDIBLE, "voiceAudible"}, {MUTE_ALERT_VOICE_VISIBLE_AND_AUDIBLE, "voiceVisibleAndAudible"});
SYMBOLS(MuteAlertMode, "off",
    {MUTE_ALERT_MODE_TIMED, "timed"}, {MUTE_ALERT_MODE_VOICE_ACTIVATED, "voiceActivated"}, {MUTE_ALERT_MODE_OFF, "off"});
SYMBOLS(MuteTone, "voice",
    {MUTE_TONE_VOICE, "voice"}, {MUTE_TONE_SINGLE, "singleTone"}, {MUTE_TONE_DOUBLE, "doubleTone"});
SYMBOLS(VolumeTone, "atEveryLevel",
    {VOLUME_TONE_AT_EVERY_LEVEL, "atEveryLevel"}, {VOLUME_TONE_MIN_MAX_ONLY, "minMaxOnly"});
SYMBOLS(MuteReminder, "off",
    {MUTE_REMINDER_TIMED, "timed"}, {MUTE_REMINDER_VOICE_ACTIVATED, "voiceActivated"}, {MUTE_REMINDER_OFF, "off"});
SYMBOLS(VoiceMuteReminder, "off",
    {VOICE_MUTE_REMINDER_VISIBLE, "voiceVisible"}, {VOICE_MUTE_REMINDER_AUDIBLE, "voiceAudible"},
    {VOICE_MUTE_REMINDER_VISIBLE_AND_AUDIBLE, "voiceVisibleAndAudible"});
SYMBOLS(SidetoneVolume, "medium",
    {SIDETONE_VOLUME_LOW, "low"}, {SIDETONE_VOLUME_MEDIUM, "medium"}, {SIDETONE_VOLUME_HIGH, "high"});
SYMBOLS(AncTimeout, "off",
    {ANC_TIMEOUT_OFF, "off"}, {ANC_TIMEOUT_2, "2"}, {ANC_TIMEOUT_4, "4"});
SYMBOLS(VolumeChangeModeType, "unknown",
    {VOLUME_CHANGE_MODE_TONE, "tone"}, {VOLUME_CHANGE_MODE_VOICE, "voice"});
SYMBOLS(BTConnIndicationType, "unknown",
    {BT_CONN_INDICATION_UNKNOWN, "unknown"}, {BT_CONN_INDICATION_VOICE, "voice"}, {BT_CONN_INDICATION_TONE, "tone"});
SYMBOLS(SmartButtonBehaviorType, "unknown",
    {SMART_BUTTON_BEHAVIOR_STATUS_CHECK, "statusCheck"}, {SMART_BUTTON_BEHAVIOR_PLAY_PAUSE, "playPause"},
    {SMART_BUTTON_BEHAVIOR_REDIAL, "redial"}, {SMART_BUTTON_BEHAVIOR_CLEAR_TRUSTED, "clearTrusted"},
    {SMART_BUTTON_BEHAVIOR_VPA, "vpa"}, {SMART_BUTTON_BEHAVIOR_HOLD_RESUME, "holdResume"});
SYMBOLS(DaisyChainAudioType, "unknown",
    {DAISY_CHAIN_AUDIO_PARTY, "party"}, {DAISY_CHAIN_AUDIO_STEREO, "stereo"});
SYMBOLS(MuteToneBehaviorType, "unknown",
    {MUTE_TONE_BEHAVIOR_VOICE, "voice"}, {MUTE_TONE_BEHAVIOR_DOUBLE, "double"}, {MUTE_TONE_BEHAVIOR_SINGLE, "single"});
SYMBOLS(SpkphMuteReminderModeType, "unknown",
    {SPKPH_MUTE_REMINDER_MODE_OFF, "off"}, {SPKPH_MUTE_REMINDER_MODE_VISUAL, "visual"},
    {SPKPH_MUTE_REMINDER_MODE_ON_SCREEN, "onScreen"},
    {SPKPH_MUTE_REMINDER_MODE_VISUAL_AND_ON_SCREEN, "visualAndOnScreen"});
SYMBOLS(SpeakerTrackingModeType, "unknown",
    {SPEAKER_TRACKING_MODE_UNKNOWN, "unknown"}, {SPEAKER_TRACKING_MODE_OFF, "off"},
    {SPEAKER_TRACKING_MODE_DIRECTION, "direction"}, {SPEAKER_TRACKING_MODE_LEVEL, "level"});
SYMBOLS(BTPermissionModeType, "unknown",
    {BT_PERMISSION_MODE_OFF, "off"}, {BT_PERMISSION_MODE_ON, "on"}, {BT_PERMISSION_MODE_DAISY_CHAIN, "daisyChain"});
SYMBOLS(ClearTrustedDeviceListType, "unknown",
    {CLEAR_TRUSTED_DEVICE_LIST_NEW_DEVICE_PAIRING, "newDevicePairing"}, {CLEAR_TRUSTED_DEVICE_LIST_CUSTOM, "custom"},
    {CLEAR_TRUSTED_DEVICE_LIST_NEVER, "never"});
SYMBOLS(EqualizerType, "unknown",
    {EQUALIZER_BASS, "bass"}, {EQUALIZER_FLAT, "flat"}, {EQUALIZER_BRIGHT, "bright"});
SYMBOLS(RingerVolume, "unknown",
    {RINGER_VOLUME_OFF, "off"}, {RINGER_VOLUME_LOW, "low"}, {RINGER_VOLUME_MEDIUM, "medium"},
    {RINGER_VOLUME_HIGH, "high"});
SYMBOLS(ReconnectDistance, "unknown",
    {RECONNECT_DISTANCE_OFF, "off"}, {RECONNECT_DISTANCE_NEAR, "near"}, {RECONNECT_DISTANCE_FAR, "far"});

#undef SYMBOLS
// clang-format on

template <typename Enum>
constexpr bool hasSymbol(Enum value) {
    for (const auto& entry : kSymbols<Enum>.entries)
        if (entry.text && entry.value == value) return true;
    return false;
}

/// Returns the value with exactly this text, if there is one.
template <typename Enum>
constexpr std::optional<Enum> valueOfSymbol(std::string_view text) {
    for (const auto& entry : kSymbols<Enum>.entries)
        if (entry.text && entry.direction != ToTextOnly && entry.text == text) return entry.value;
    return std::nullopt;
}

} // namespace DeviceSettings

/// The text is never null and lives as long as the library.
template <typename Enum>
constexpr const char* to_symb_string(Enum value) {
    using namespace DeviceSettings;
    for (const auto& entry : kSymbols<Enum>.entries)
        if (entry.text && entry.direction != FromTextOnly && entry.value == value) return entry.text;
    return kSymbols<Enum>.fallback;
}

/// The second argument only chooses the enumeration. Throws std::out_of_range for a text that no value has.
template <typename Enum>
Enum symb_string_to_enum(const char* text, Enum) {
    if (const auto value = DeviceSettings::valueOfSymbol<Enum>(text)) return *value;
    throw std::out_of_range("unknown setting symbol");
}
