#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The records that device events carry. They are built by the thread that fires an event and are valid
/// during the call only: a listener copies what it keeps. Every field that an event does not set is zero.

/// Buttons, mute and audio changes of a headset.
struct DeviceEventArgs {
    HeadsetButton button{};
    AudioState audioState{}; ///< in audio events only
    bool mute = false;       ///< the new state, in mute events only
};

/// What a base station reports; the names follow what the user does or sees.
enum BaseEventType : int32_t {
    BASE_EVENT_TYPE_FEATURE_LOCK = 1,
    BASE_EVENT_TYPE_PASSWORD = 2,
    BASE_EVENT_TYPE_RF_POWER_MODE = 3,
    BASE_EVENT_TYPE_RF_LINK_TYPE = 4,
    BASE_EVENT_TYPE_VOIP_TALK = 5,
    BASE_EVENT_TYPE_PSTN_TALK = 6,
    BASE_EVENT_TYPE_MOBILE_TALK = 7,
    BASE_EVENT_TYPE_VOIP_TALK_HELD = 8,
    BASE_EVENT_TYPE_PSTN_TALK_HELD = 9,
    BASE_EVENT_TYPE_MOBILE_TALK_HELD = 10,
    BASE_EVENT_TYPE_PSTN_LINK_UP = 11,
    BASE_EVENT_TYPE_PSTN_LINK_DOWN = 12,
    BASE_EVENT_TYPE_VOIP_LINK_UP = 13,
    BASE_EVENT_TYPE_VOIP_LINK_DOWN = 14,
    BASE_EVENT_TYPE_MOBILE_LINK_UP = 15,
    BASE_EVENT_TYPE_MOBILE_LINK_DOWN = 16,
    BASE_EVENT_TYPE_PSTN_INCOMING_CALL = 17,
    BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED = 18,
    BASE_EVENT_TYPE_INTERFACE_HOLD_STATE = 19,
    BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD = 20,
    BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD = 21,
    BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD = 22,
    BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD = 23,
    BASE_EVENT_TYPE_SUBSCRIBE = 24,
    BASE_EVENT_TYPE_SUBSCRIBE_HELD = 25,
    BASE_EVENT_TYPE_DIAL_PAD = 26,
    BASE_EVENT_TYPE_AUDIO_LOCATION = 27,
    BASE_EVENT_TYPE_VOIP_TALK_AND_SUBSCRIBE_HELD = 28,
    BASE_EVENT_TYPE_MOBILE_TALK_AND_SUBSCRIBE_HELD = 29,
    BASE_EVENT_TYPE_SERIAL_NUMBER = 30,
    BASE_EVENT_TYPE_DESKPHONE_HEADSET = 31,
    BASE_EVENT_TYPE_MOBILE_CONNECTED = 32,
    BASE_EVENT_TYPE_MOBILE_DISCONNECTED = 33,
    // Second-generation devices only.
    BASE_EVENT_TYPE_HEADSET_TYPE = 34,
    BASE_EVENT_TYPE_HEADSET_CONNECTED = 35,
    BASE_EVENT_TYPE_HEADSET_DISCONNECTED = 36,
    BASE_EVENT_TYPE_OTA_SUBSCRIPTION = 37,
    BASE_EVENT_TYPE_DEFAULT_LINE = 38,
    BASE_EVENT_TYPE_DECT_DENSITY = 39,
    BASE_EVENT_TYPE_VOLUME_ORIENTATION = 40,
    BASE_EVENT_TYPE_BT_CONNECTED = 41,
    BASE_EVENT_TYPE_BT_DISCONNECTED = 42,
    BASE_EVENT_TYPE_RX_AUDIO_ON = 43,
    BASE_EVENT_TYPE_RX_AUDIO_OFF = 44,
    BASE_EVENT_TYPE_TX_AUDIO_ON = 45,
    BASE_EVENT_TYPE_TX_AUDIO_OFF = 46,
    BASE_EVENT_TYPE_BT_AUDIO_STREAMING = 47,
    BASE_EVENT_TYPE_VERSION = 48,
    BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_ON = 49,
    BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_OFF = 50,
};

/// One entry of a device's feature lock: a mask bit (first generation) or a setting id (second generation).
using FeatureLock = uint32_t;
constexpr int32_t kFeatureLockCount = 32;

struct BaseEventArgs {
    /// The length of the whole report, even when it does not fit into `report`. Feature-lock events carry
    /// their entry count, kFeatureLockCount, here.
    int32_t length = 0;
    uint8_t report[64] = {};       ///< the input report, when it has 1 to 64 bytes
    uint8_t password[30] = {};     ///< in password events
    uint8_t serialNumber[16] = {}; ///< in serial-number events
    BaseEventType type{};
    FeatureLock featureLock[kFeatureLockCount] = {};
};

struct HeadsetStateEventArgs {
    int32_t value = 0;  ///< number of headsets, in HEADSET_STATE_IN_CONFERENCE events
    char text[64] = {}; ///< terminated; the headset's name in HEADSET_STATE_PRODUCT_NAME events
    HeadsetState state{};
    int32_t proximity = 0; ///< 0 unknown, 1 near, 2 far, 3 disabled, 4 enabled
    // The battery fields are set in HEADSET_STATE_BATTERY_INFO events.
    BTBatteryStatus batteryStatus{};
    BTChargingStatus chargingStatus{};
    int32_t remainingTime = 0;     ///< talk time in minutes
    uint8_t serialNumber[16] = {}; ///< in HEADSET_STATE_SERIAL_NUMBER events
    wchar_t name[256] = {};        ///< terminated; the device path, where an event carries it
    int32_t levelIndex = 0;        ///< raw battery level, 0 to levelCount - 1
    int32_t levelCount = 0;
    int32_t volumeLevel = 0; ///< second-generation devices only
};

struct BatteryLevelEventArgs {
    BatteryLevel level{};
};

struct MobilePresenceEventArgs {
    char callerId[64] = {}; ///< terminated; empty when it is unknown or has more than 63 characters
    MobileCallState state{};
};

/// Bits of MOCEventArgs::mocState.
enum MOCState : uint32_t {
    MOC_STATE_MUTE = 0x01,
    MOC_STATE_HOOK = 0x02,
    MOC_STATE_RING = 0x04,
    MOC_STATE_SPEAKER = 0x08,
    MOC_STATE_ONLINE = 0x10,
    MOC_STATE_HOLD = 0x20,
    MOC_STATE_WINDOWS_SPEAKER = 0x40,
    MOC_STATE_WINDOWS_MICROPHONE = 0x80,
    MOC_STATE_DIAL_TONE = 0x100,
    MOC_STATE_DTMF_ACK = 0x1000,
};

struct MOCEventArgs {
    int32_t on = 0;
    /// Bits of MOCState. State and hook events carry the device's whole mask; other events carry one bit, or
    /// 0.
    uint32_t mocState = 0;
};

enum AudioSenseKind : int32_t {
    AUDIO_SENSE_WINDOWS_SPEAKER = 1,
    AUDIO_SENSE_WINDOWS_MICROPHONE = 2,
};

struct AudioSenseEventArgs {
    int32_t state = 0; ///< 1 on, 0 off
    AudioSenseKind kind{};
};

enum HIDPipeEventType : int32_t {
    HID_PIPE_EVENT_REPORT = 1,
};

/// The first input report of a HID-pipe message.
struct HIDPipeEventArgs {
    int32_t length = 0;    ///< the report's length, even when it does not fit into `data`
    uint8_t data[64] = {}; ///< the report, id first, when it has 1 to 64 bytes
    HIDPipeEventType type{};
};

/// A limiter of the headset acted on a sudden loud sound. Levels are in dB.
struct AALAcousticIncidentReportEventArgs {
    float gainThreshold = 0;
    uint16_t durationThreshold = 0;
    uint16_t activeLimiters = 0; ///< number of limiters that acted
    uint32_t duration = 0;
    float preLimiterSplEstimate = 0;
    float postLimiterSplEstimate = 0;
};

/// Time-weighted average of the wearer's sound exposure.
struct AALTWAReportEventArgs {
    uint32_t periodicity = 0;
    uint32_t twaDuration = 0;
    float twaThreshold = 0;
    float preLimiterSplEstimate = 0;
    float postLimiterSplEstimate = 0;
};

struct ConversationDynamicsReportEventArgs {
    uint16_t counters[4] = {};
    float measures[15] = {};
};

struct LinkQualityEventArgs {
    uint8_t linkQualityVersion = 0;
    float RSSI = 0;
    uint16_t periodicity = 0;
    uint16_t LFOM = 0;
    uint16_t rawLinkQualityLength = 0; ///< 0 to 256
    uint8_t rawLinkQuality[256] = {};
};

/// A setting of the device at this path has changed. The event does not say which one.
struct ConnectedDeviceSettingsChangedEventArgs {
    wchar_t devicePath[256] = {}; ///< terminated
    uint16_t productId = 0;
};

enum DeviceListenerEventType : int32_t {
    DL_EVENT_HEADSET_BUTTON = 1,
    DL_EVENT_HEADSET_STATE = 2,
    DL_EVENT_BASE_BUTTON = 3,
    DL_EVENT_BASE_STATE = 4,
    DL_EVENT_ATD_STATE = 6,
};

/// The record of all call-control events. `eventType` determines which of the fields below it is valid.
struct DeviceListenerEventArgs {
    DeviceListenerEventType eventType{};
    HeadsetButton headsetButton{};
    HeadsetStateChange headsetStateChange{};
    BaseButton baseButton{};
    uint32_t dialedKey = 0; ///< with BASE_BUTTON_DIAL_PAD from display devices
    BaseStateChange baseStateChange{};
    ATDStateChange atdStateChange = ATD_STATE_CHANGE_UNKNOWN;
    wchar_t devicePath[256] = {}; ///< terminated; longer paths are cut
};
