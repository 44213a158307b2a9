#include "DevSettingCoordinator/SettingTable.h"

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IConnectedDeviceSettings.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "DevSettingCoordinator/SettingCodecs.h"

#include <algorithm>
#include <array>
#include <functional>

namespace {

using namespace DeviceSettings::Codec;
using namespace VendorUsage;

/// What the type of a set operation tells: the interface that has it, and the value that it takes.
template <typename Operation>
struct Signature;
template <typename I, typename V>
struct Signature<DMResult (I::*)(V)> {
    using Interface = I;
    using Value = V;
};
template <typename I, typename Fixed, typename V>
struct Signature<DMResult (I::*)(Fixed, V)> : Signature<DMResult (I::*)(V)> {};
template <typename I, typename V>
struct Signature<DMResult (*)(I*, V)> : Signature<DMResult (I::*)(V)> {};

template <typename Device, typename Codec, typename Operations, auto get, auto... fixed>
DMResult readThrough(Device* device, Neutral& out) {
    auto* const target = interfaceOf<typename Operations::Interface>(device);
    if (!target) return DM_RESULT_NOT_SUPPORTED;
    typename Operations::Value value{};
    const DMResult result = std::invoke(get, target, fixed..., value);
    Codec::toNeutral(value, out);
    return result;
}

template <typename Device, typename Codec, typename Operations, auto set, auto... fixed>
DMResult writeThrough(Device* device, const Neutral& neutral) {
    typename Operations::Value value{};
    if (const EarlyResult result = Codec::toDevice(neutral, value)) return *result;
    auto* const target = interfaceOf<typename Operations::Interface>(device);
    return target ? std::invoke(set, target, fixed..., value) : DM_RESULT_NOT_SUPPORTED;
}

template <typename Codec>
constexpr int32_t kLargest = 0;
template <typename Unsigned>
constexpr int32_t kLargest<Number<Unsigned>> = Number<Unsigned>::kLargest;

/// Both functions are null for a setting that this kind of device never has.
template <typename Device>
struct Adapters {
    DMResult (*read)(Device*, Neutral&) = nullptr;
    DMResult (*write)(Device*, const Neutral&) = nullptr;
    int32_t largest = 0; ///< of a number
};

template <typename Device, typename Codec, auto get, auto set, auto... fixed>
constexpr Adapters<Device> kAdapters{readThrough<Device, Codec, Signature<decltype(set)>, get, fixed...>,
                                     writeThrough<Device, Codec, Signature<decltype(set)>, set, fixed...>,
                                     kLargest<Codec>};

constexpr uint16_t kNoUsage = 0;

struct Row {
    NDevSettingId id = SETTING_NONE;
    Adapters<IHostCommand> attached;
    Adapters<IConnectedDeviceSettings> child;
    uint16_t usage = kNoUsage; ///< carries the setting on a first-generation device
};

// clang-format off
// `Name` stands for the operations getName and setName. An argument after it is passed before the value.
#define OPERATIONS(Interface, Name, ...) &Interface::get##Name, &Interface::set##Name __VA_OPT__(, ) __VA_ARGS__
#define ATTACHED(Codec, Interface, ...)  kAdapters<IHostCommand, Codec, OPERATIONS(Interface, __VA_ARGS__)>
#define CHILD(Codec, ...)                kAdapters<IConnectedDeviceSettings, Codec, OPERATIONS(IConnectedDeviceSettings, __VA_ARGS__)>
#define BOTH(Codec, Interface, ...)      ATTACHED(Codec, Interface, __VA_ARGS__), CHILD(Codec, __VA_ARGS__)
#define NO_CHILD(...)                    ATTACHED(__VA_ARGS__), {}

/// The settings with rules of their own.
constexpr Row kRows[] = {
    {SETTING_RING_TONE_VOLUME_PSTN,           NO_CHILD(Symbol,    IDeviceSettings,     PSTNRingVolume),           kVolumes},
    {SETTING_RING_TONE_VOLUME_VOIP,           BOTH    (Symbol,    IDeviceSettings,     VOIPRingVolume),           kVolumes},
    {SETTING_RING_TONE_VOLUME_MOBILE,         BOTH    (Symbol,    IDeviceSettings,     MobileRingVolume),         kVolumes},
    {SETTING_RING_TONE_PSTN,                  NO_CHILD(Symbol,    IDeviceSettings,     PSTNRing),                 kRingTones},
    {SETTING_RING_TONE_VOIP,                  BOTH    (Symbol,    IDeviceSettings,     VOIPRing),                 kRingTones},
    {SETTING_RING_TONE_MOBILE,                BOTH    (Symbol,    IDeviceSettings,     MobileRing),               kRingTones},
    {SETTING_TONE_CONTROL_PSTN,               NO_CHILD(Symbol,    IDeviceSettings,     PSTNToneControl),          kPSTNToneControl},
    {SETTING_TONE_CONTROL_VOIP,               NO_CHILD(Symbol,    IDeviceSettings,     VOIPToneControl),          kVOIPToneControl},
    {SETTING_AUTO_ANSWER_ON_DON,              BOTH    (Bool,      IAdvanceSettings,    AnswerOnDon),              kAnswerOnDon},
    {SETTING_AUTO_TRANSFER_CALL,              BOTH    (Sensor,    IAdvanceSettings,    AutoTransfer),             kSensors},
    {SETTING_AUTO_LOCK_CALL_BUTTON,           BOTH    (Sensor,    IAdvanceSettings,    LockHookswitch)},
    {SETTING_AUTO_PAUSE_MEDIA,                BOTH    (Sensor,    IAdvanceSettings,    AutoPause),                kSensors},
    {SETTING_AUDIO_SENSING,                   NO_CHILD(Bool,      IAdvanceSettings,    AudioSensing),             kAudioSensing},
    {SETTING_DESKREST,                        BOTH    (Bool,      IDeviceSettings,     DeskrestEnabled),          kDeskrest},
    {SETTING_DEFAULT_LINE_TYPE,               NO_CHILD(Symbol,    IDeviceSettings,     PhoneLine),                kPhoneLine},
    {SETTING_LYNC_DIAL_TONE,                  BOTH    (Bool,      IAdvanceSettings,    DialTone),                 kDialTone},
    {SETTING_MUTE_TONE_VOLUME,                BOTH    (Symbol,    IDeviceSettings,     MuteToneVolume),           kVolumes},
    {SETTING_SYSTEM_TONE_VOLUME,              NO_CHILD(Symbol,    IDeviceSettings,     ToneVolume),               kVolumes},
    {SETTING_SECOND_INBOUND_CALL,             BOTH    (Symbol,    IDeviceSettings,     ActiveCallRing),           kActiveCallRing},
    {SETTING_AUTO_CONNECT_TO_MOBILE,          NO_CHILD(Bool,      IDeviceSettings,     BTAutoConnectEnabled),     kBTAutoConnect},
    {SETTING_STOP_AUTO_CONNECT_ON_DOCK,       NO_CHILD(Bool,      IDeviceSettings,     ACLPollingEnabled),        kACLPolling},
    {SETTING_BLUETOOTH_ENABLED,               NO_CHILD(Bool,      IDeviceSettings,     BTInterfaceEnabled),       kBTInterface},
    {SETTING_MOBILE_VOICE_COMMANDS,           NO_CHILD(Bool,      IDeviceSettings,     BTVoiceCommandEnabled),    kBTVoiceCommand},
    {SETTING_OTA_SUBSCRIPTION,                NO_CHILD(Bool,      IDeviceSettings,     OTAEnabled),               kOTA},
    {SETTING_POWER_LEVEL,                     NO_CHILD(Symbol,    IDeviceSettings,     PowerMode),                kPowerMode},
    {SETTING_AUDIO_BANDWIDTH_PSTN,            BOTH    (Symbol,    IDeviceSettings,     PSTNBandwidth),            kBandwidth},
    {SETTING_AUDIO_BANDWIDTH_VOIP,            BOTH    (Symbol,    IDeviceSettings,     VOIPBandwidth),            kBandwidth},
    {SETTING_AUDIO_BANDWIDTH_MOBILE,          BOTH    (Symbol,    IDeviceSettings,     MobileBandwidth),          kBandwidth},
    {SETTING_TWA,                             BOTH    (Symbol,    IDeviceSettings,     AudioLimit),               kHearingProtection},
    {SETTING_ANTI_STARTLE,                    NO_CHILD(Bool,      IDeviceSettings,     AntiStartleEnabled),       kHearingProtection},
    {SETTING_G616,                            BOTH    (Bool,      IDeviceSettings,     G616Enabled),              kHearingProtection},
    {SETTING_TWA_PERIOD,                      BOTH    (Symbol,    IDeviceSettings,     TWAPeriod),                kHearingProtection},
    {SETTING_VOLUME_CONTROL_ORIENTATION,      NO_CHILD(Symbol,    IDeviceSettings,     VolumeControlOrientation), kVolumeControlLeft},
    {SETTING_A2DP,                            BOTH    (Bool,      IDeviceSettings,     A2DPEnabled),              kA2DP},
    {SETTING_SPOKEN_ANSWER_IGNORE,            BOTH    (Sensor,    IAdvanceSettings,    VoicePrompt),              kSensors},
    {SETTING_ANSWERING_CALL_VP,               BOTH    (Bool,      IDeviceSettingsExt,  AnswerIgnoreVoiceCommand)},
    {SETTING_WEARING_STATE_SENSOR_ENABLED,    BOTH    (Bool,      IDeviceSettingsExt,  WearingSensorEnabled)},
    {SETTING_MUTE_OFF_VP,                     BOTH    (Bool,      IDeviceSettingsExt,  MuteOffVoicePrompt)},
    {SETTING_MUTE_PROMPT_INTERVAL,            BOTH    (Number16,  IDeviceSettingsExt,  MutePromptInterval)},
    {SETTING_ACOUSTIC_INCIDENT_REPORTING,     BOTH    (Bool,      IDeviceSettingsExt,  AcousticsReporting, ACOUSTICS_REPORT_INCIDENT)},
    {SETTING_CONVERSATION_DYNAMICS_REPORTING, BOTH    (Bool,      IDeviceSettingsExt,  AcousticsReporting, ACOUSTICS_REPORT_CONVERSATION_DYNAMICS)},
    {SETTING_HTOP_CONFIGURATION,              NO_CHILD(Symbol,    IDeviceSettingsExt,  HTopSelector)},
    {SETTING_AUTO_MUTE_CALL,                  BOTH    (Bool,      IDeviceSettingsExt,  AutoMuteCall)},
    {SETTING_MUTE_ALERT,                      BOTH    (Symbol,    IDeviceSettingsExt,  MuteAlert)},
    {SETTING_MUTE_ALERT2,                     kAdapters<IHostCommand, Symbol, &getMuteReminderExt, &setMuteReminderExt>, {}},
    {SETTING_MUTE_REMINDER_FREQUENCY,         BOTH    (Number16,  IDeviceSettingsExt,  MutePromptInterval)},
    {SETTING_MUTE_REMINDER_FREQUENCY2,        NO_CHILD(Number16,  IAdvanceSettingsExt, MuteReminderInterval)},
    {SETTING_CALLER_ID,                       BOTH    (Bool,      IDeviceSettingsExt,  CallerNameAnnouncement)},
    {SETTING_ENABLE_OLI,                      ATTACHED(Bool,      IDeviceSettingsExt,  OLIFeature), CHILD(Bool, OLIEnable)},
    {SETTING_MUTE_ALERT_MODE,                 BOTH    (Mode,      IDeviceSettingsExt,  MuteAlert)},
    {SETTING_MUTE_ALERT_MODE2,                NO_CHILD(Symbol,    IAdvanceSettingsExt, MuteReminder)},
    {SETTING_LANGUAGE,                        BOTH    (Number16,  IDeviceSettingsExt,  Language)},
    {SETTING_SCO_TONE,                        BOTH    (Bool,      IDeviceSettingsExt,  SCOTone)},
    {SETTING_MUTE_TONE,                       BOTH    (Symbol,    IAdvanceSettingsExt, MuteTone)},
    {SETTING_VOLUME_LEVEL_TONE,               BOTH    (Symbol,    IAdvanceSettingsExt, VolumeTone)},
    {SETTING_MUTE_EARCON,                     NO_CHILD(Symbol,    IAdvanceSettingsExt, MuteToneType)},
    {SETTING_EXTENDED_RANGE_MODE,             BOTH    (Bool,      IDeviceSettingsExt,  ExtendedRangeModeEnabled)},
    {SETTING_AAL_TWA_REPORTING,               BOTH    (Bool,      IDeviceSettingsExt,  AcousticsReporting, ACOUSTICS_REPORT_TWA)},
    {SETTING_AAL_TWA_REPORTING_TIME_PERIOD,   BOTH    (Number32,  IDeviceSettingsExt,  TWAReportingPeriod)},
    {SETTING_CONVERSATION_DYNAMICS_REPORTING_TIME_PERIOD,
                                              BOTH    (Number16,  IDeviceSettingsExt,  ConversationDynamicsPeriod)},
    {SETTING_AAL_REPORTING_THRESHOLD,         BOTH    (Threshold, IDeviceSettingsExt,  AALReportingThreshold)},
    {SETTING_MBEX,                            NO_CHILD(Symbol,    IAdvanceSettingsExt, MultiBandExpander)},
    {SETTING_DECT_DENSITY,                    NO_CHILD(Symbol,    IAdvanceSettingsExt, DECTDensity)},
    {SETTING_ACTIVE_CALL_AUDIO_ON_DOFF,       BOTH    (Symbol,    IAdvanceSettingsExt, ActiveCallAudioOnDoff)},
    {SETTING_SIDE_TONE_LEVEL,                 BOTH    (Symbol,    IAdvanceSettingsExt, SidetoneVolume)},
    {SETTING_LINK_QUALITY_REPORTING,          BOTH    (Bool,      IDeviceSettingsExt,  LinkQualityEnable, DEVICE_TYPE_HEADSET)},
    {SETTING_LINK_QUALITY_REPORTING_TIME_PERIOD,
                                              BOTH    (Number16,  IDeviceSettingsExt,  LinkQualityPeriod, DEVICE_TYPE_HEADSET)},
    {SETTING_ANC_TIMER_DURATION,              BOTH    (Symbol,    IDeviceSettingsExt,  ANCTimeout)},
    {SETTING_INCOMING_CALL_VIBRATION,         BOTH    (Bool,      IDeviceSettingsExt,  VibrateOnRing)},
    {SETTING_CHARGER_PLUGIN_VIBRATION,        BOTH    (Bool,      IDeviceSettingsExt,  VibrateOnCharge)},
    {SETTING_NOISE_BLOCK,                     NO_CHILD(Bool,      IAdvanceSettingsExt, NoiseBlock)},
    {SETTING_RINGTONE_MODE_VOIP,              BOTH    (Bool,      IDeviceSettingsExt,  RingtoneModeVoip)},
    {SETTING_RINGTONE_MODE_MOBILE,            BOTH    (Bool,      IDeviceSettingsExt,  RingtoneModeMobile)},
    {SETTING_MUTE_TONE_BEHAVIOR,              BOTH    (Symbol,    IAdvanceSettingsExt, MuteToneBehavior)},
    {SETTING_ENABLE_PAIRING,                  NO_CHILD(Bool,      IDeviceSettingsExt,  PairingMode)},
    {SETTING_BASE_RINGER_VOLUME,              NO_CHILD(Symbol,    IAdvanceSettingsExt, BaseRingerVolume)},
    {SETTING_CALL_ON_HOLD,                    BOTH    (Bool,      IDeviceSettingsExt,  CallOnHold)},
    {SETTING_AUDIO_PERSISTENCE_MODE,          BOTH    (Bool,      IDeviceSettingsExt,  AudioPersistenceMode)},
};

constexpr struct {
    MuteAlertValues alert;
    MuteReminder reminder;
    VoiceMuteReminder voice{}; ///< only with MUTE_REMINDER_VOICE_ACTIVATED
} kMuteReminders[] = {
    {MUTE_ALERT_OFF,                       MUTE_REMINDER_OFF},
    {MUTE_ALERT_TIMED,                     MUTE_REMINDER_TIMED},
    {MUTE_ALERT_VOICE_VISIBLE,             MUTE_REMINDER_VOICE_ACTIVATED, VOICE_MUTE_REMINDER_VISIBLE},
    {MUTE_ALERT_VOICE_AUDIBLE,             MUTE_REMINDER_VOICE_ACTIVATED, VOICE_MUTE_REMINDER_AUDIBLE},
    {MUTE_ALERT_VOICE_VISIBLE_AND_AUDIBLE, MUTE_REMINDER_VOICE_ACTIVATED, VOICE_MUTE_REMINDER_VISIBLE_AND_AUDIBLE},
};
// clang-format on

/// The index is the setting's id.
constexpr auto kAllRows = [] {
    std::array<Row, SETTING_NONE> all;
    // clang-format off
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) \
    all[id] = {SETTING_##ID, BOTH(CodecOf<Type>, IAdvanceSettingsExt, Operation), usage};
#include "Api/Settings/DeviceSettingList.inc"
    // clang-format on
    for (const Row& row : kRows)
        all[row.id] = row;
    return all;
}();
static_assert(std::ranges::all_of(kAllRows, [](const Row& row) { return row.id != SETTING_NONE; }),
              "a setting that is not plain needs a row in kRows");

const Row& rowOf(NDevSettingId id) {
    static constexpr Row kUnknown;
    return id >= 0 && id < SETTING_NONE ? kAllRows[id] : kUnknown;
}

template <typename Device>
DMResult read(const Adapters<Device>& adapters, Device* device, DevSettingData& data) {
    if (!adapters.read) return DM_RESULT_FAIL;
    const DMResult result = adapters.read(device, data.value);
    data.isConstant = false;
    data.isWireless = data.id == SETTING_LYNC_DIAL_TONE;
    return result;
}

template <typename Device>
DMResult write(const Adapters<Device>& adapters, Device* device, const DevSettingData& data) {
    return adapters.write ? adapters.write(device, data.value) : DM_RESULT_FAIL;
}

uint16_t idToHID1UsagePage(PID_T productId, NDevSettingId id) {
    if (id == SETTING_RING_TONE_PSTN && isIn(ProductSet::kGorvath, productId)) return kVessaPSTNRingTone;
    if (id == SETTING_RING_TONE_VOIP && isIn(ProductSet::kOrrin, productId)) return kVOIPRingTone;
    const uint16_t usage = rowOf(id).usage;
    return usage == kSensors && !DeviceTest::IsOstrel(productId) ? kNoUsage : usage;
}

uint16_t idToHID2UsagePage(NDevSettingId id) {
    constexpr uint16_t kSecondGenerationDialTone = 0xE2;
    return id == SETTING_LYNC_DIAL_TONE ? kSecondGenerationDialTone : kNoUsage;
}

bool getIsConstant(IHostCommand* command, NDevSettingId id, PID_T productId) {
    const auto* const extended = interfaceOf<IHostCommandExt>(command);
    if (!extended) return false;
    const uint16_t usage =
        command->isSupported(FEATURE_TYPE_HID2) ? idToHID2UsagePage(id) : idToHID1UsagePage(productId, id);
    return usage != kNoUsage && extended->isConstant(usage);
}

} // namespace

DMResult GetDevSet(IHostCommand* command, DevSettingData* data, PID_T productId) {
    FUNCLOG;
    const auto& adapters = rowOf(data->id).attached;
    const DMResult result = read(adapters, command, *data);
    if (adapters.read && result != DM_RESULT_NOT_SUPPORTED)
        data->isConstant = getIsConstant(command, data->id, productId);
    return result;
}

DMResult GetDevSet(IConnectedDeviceSettings* settings, DevSettingData* data, PID_T) {
    FUNCLOG;
    return read(rowOf(data->id).child, settings, *data);
}

DMResult SetDevSet(IHostCommand* command, const DevSettingData* data) {
    return write(rowOf(data->id).attached, command, *data);
}

DMResult SetDevSet(IConnectedDeviceSettings* settings, const DevSettingData* data) {
    return write(rowOf(data->id).child, settings, *data);
}

int32_t LargestSettingNumber(NDevSettingId id) {
    return rowOf(id).attached.largest;
}

DMResult getMuteReminderExt(IHostCommand* command, MuteAlertValues& value) {
    const auto* const settings = interfaceOf<IAdvanceSettingsExt>(command);
    MuteReminder reminder{};
    if (!settings || settings->getMuteReminder(reminder) != DM_RESULT_SUCCESS) return DM_RESULT_NOT_SUPPORTED;
    VoiceMuteReminder voice{};
    if (reminder == MUTE_REMINDER_VOICE_ACTIVATED &&
        settings->getVoiceMuteReminder(voice) != DM_RESULT_SUCCESS)
        return DM_RESULT_FAIL;
    for (const auto& row : kMuteReminders)
        if (row.reminder == reminder && row.voice == voice) value = row.alert;
    return DM_RESULT_SUCCESS;
}

DMResult setMuteReminderExt(IHostCommand* command, MuteAlertValues value) {
    auto* const settings = interfaceOf<IAdvanceSettingsExt>(command);
    if (!settings) return DM_RESULT_NOT_SUPPORTED;
    for (const auto& row : kMuteReminders) {
        if (row.alert != value) continue;
        const DMResult result = settings->setMuteReminder(row.reminder);
        if (row.reminder != MUTE_REMINDER_VOICE_ACTIVATED) return result;
        return result == DM_RESULT_SUCCESS ? settings->setVoiceMuteReminder(row.voice) : DM_RESULT_FAIL;
    }
    return DM_RESULT_FAIL;
}
