#include "Api/Settings/DeviceSettingDefs.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

struct Definition {
    const char* name;
    DevSettingDataType type;
    const char* symbols[8]; ///< ends with a null
};

// clang-format off
/// The index is the setting's id.
constexpr Definition kDefinitions[] = {
    /*  0 */ {"ringToneVolumePstn",                      DST_SYMBOL, {"off", "low", "standard"}},
    /*  1 */ {"ringToneVolumeVoip",                      DST_SYMBOL, {"off", "low", "standard"}},
    /*  2 */ {"ringToneVolumeMobile",                    DST_SYMBOL, {"off", "low", "standard"}},
    /*  3 */ {"ringTonePstn",                            DST_SYMBOL, {"sound1", "sound2", "sound3"}},
    /*  4 */ {"ringToneVoip",                            DST_SYMBOL, {"sound1", "sound2", "sound3", "off"}},
    /*  5 */ {"ringToneMobile",                          DST_SYMBOL, {"sound1", "sound2", "sound3", "off"}},
    /*  6 */ {"toneControlPstn",                         DST_SYMBOL, {"maxBass", "midBass", "minBass", "noBoost", "minTreble", "midTreble", "maxTreble"}},
    /*  7 */ {"toneControlVoip",                         DST_SYMBOL, {"maxBass", "midBass", "minBass", "noBoost", "minTreble", "midTreble", "maxTreble"}},
    /*  8 */ {"autoAnswerOnDon",                         DST_BOOL,   {}},
    /*  9 */ {"autoTransferCall",                        DST_BOOL,   {}},
    /* 10 */ {"autoLockCallButton",                      DST_BOOL,   {}},
    /* 11 */ {"autoPauseMedia",                          DST_BOOL,   {}},
    /* 12 */ {"audioSensing",                            DST_BOOL,   {}},
    /* 13 */ {"deskrest",                                DST_BOOL,   {}},
    /* 14 */ {"defaultLineType",                         DST_SYMBOL, {"pstn", "voip", "mobile"}},
    /* 15 */ {"lyncDialTone",                            DST_BOOL,   {}},
    /* 16 */ {"muteToneVolume",                          DST_SYMBOL, {"off", "low", "standard"}},
    /* 17 */ {"systemToneVolume",                        DST_SYMBOL, {"off", "low", "standard"}},
    /* 18 */ {"secondInboundCall",                       DST_SYMBOL, {"ignore", "once", "continuous"}},
    /* 19 */ {"autoConnectToMobile",                     DST_BOOL,   {}},
    /* 20 */ {"stopAutoConnectOnDock",                   DST_BOOL,   {}},
    /* 21 */ {"bluetoothEnabled",                        DST_BOOL,   {}},
    /* 22 */ {"mobileVoiceCommands",                     DST_BOOL,   {}},
    /* 23 */ {"otaSubscription",                         DST_BOOL,   {}},
    /* 24 */ {"powerLevel",                              DST_SYMBOL, {"low", "medium", "high"}},
    /* 25 */ {"audioBandwidthPstn",                      DST_SYMBOL, {"narrowband", "wideband", "stereo", "widebandStereo"}},
    /* 26 */ {"audioBandwidthVoip",                      DST_SYMBOL, {"narrowband", "wideband", "stereo", "widebandStereo"}},
    /* 27 */ {"audioBandwidthMobile",                    DST_SYMBOL, {"narrowband", "wideband", "stereo", "widebandStereo"}},
    /* 28 */ {"twa",                                     DST_SYMBOL, {"off", "85db", "80db"}},
    /* 29 */ {"antiStartle",                             DST_BOOL,   {}},
    /* 30 */ {"G616",                                    DST_BOOL,   {}},
    /* 31 */ {"twaPeriod",                               DST_SYMBOL, {"off", "2", "4", "6", "8"}},
    /* 32 */ {"volumeControlOrientation",                DST_SYMBOL, {"unknown", "right", "left", "leftRight", "leftRightSwapped"}},
    /* 33 */ {"A2DP",                                    DST_BOOL,   {}},
    /* 34 */ {"spokenAnswerIgnore",                      DST_BOOL,   {}},
    /* 35 */ {"answeringCallVP",                         DST_BOOL,   {}},
    /* 36 */ {"wearingStateSensorEnabled",               DST_BOOL,   {}},
    /* 37 */ {"muteOffVP",                               DST_BOOL,   {}},
    /* 38 */ {"mutePromptInterval",                      DST_INT,    {}},
    /* 39 */ {"acousticIncidentReporting",               DST_BOOL,   {}},
    /* 40 */ {"conversationDynamicsReporting",           DST_BOOL,   {}},
    /* 41 */ {"htopConfiguration",                       DST_SYMBOL, {"legacy", "new"}},
    /* 42 */ {"autoMuteCall",                            DST_BOOL,   {}},
    /* 43 */ {"muteAlert",                               DST_SYMBOL, {"off", "timed", "voiceVisible", "voiceAudible", "voiceVisibleAndAudible"}},
    /* 44 */ {"muteAlert2",                              DST_SYMBOL, {"off", "timed", "voiceVisible", "voiceAudible", "voiceVisibleAndAudible"}},
    /* 45 */ {"muteReminderFrequency",                   DST_INT,    {}},
    /* 46 */ {"muteReminderFrequency2",                  DST_INT,    {}},
    /* 47 */ {"callerID",                                DST_BOOL,   {}},
    /* 48 */ {"enableOLI",                               DST_BOOL,   {}},
    /* 49 */ {"muteAlertMode",                           DST_SYMBOL, {"timed", "voiceActivated", "off"}},
    /* 50 */ {"muteAlertMode2",                          DST_SYMBOL, {"timed", "voiceActivated", "off"}},
    /* 51 */ {"language",                                DST_INT,    {}},
    /* 52 */ {"scoTone",                                 DST_BOOL,   {}},
    /* 53 */ {"muteTone",                                DST_SYMBOL, {"voice", "singleTone", "doubleTone"}},
    /* 54 */ {"volumeLevelTone",                         DST_SYMBOL, {"atEveryLevel", "minMaxOnly"}},
    /* 55 */ {"muteEarcon",                              DST_SYMBOL, {"doubleTone", "singleTone"}},
    /* 56 */ {"extendedRangeMode",                       DST_BOOL,   {}},
    /* 57 */ {"aalTwaReporting",                         DST_BOOL,   {}},
    /* 58 */ {"aalTwaReportingTimePeriod",               DST_INT,    {}},
    /* 59 */ {"conversationDynamicsReportingTimePeriod", DST_INT,    {}},
    /* 60 */ {"aalReportingThreshold",                   DST_TEXT,   {}},
    /* 61 */ {"mbex",                                    DST_SYMBOL, {"no", "moderate", "aggressive"}},
    /* 62 */ {"dectDensity",                             DST_SYMBOL, {"enterpriseMode", "homeMode", "overrideMode", "mono", "narrowBand"}},
    /* 63 */ {"activeCallAudioOnDoff",                   DST_SYMBOL, {"doNothing", "transferAudioToMobile", "muteMic"}},
    /* 64 */ {"sideToneLevel",                           DST_SYMBOL, {"low", "medium", "high"}},
    /* 65 */ {"linkQualityReporting",                    DST_BOOL,   {}},
    /* 66 */ {"linkQualityReportingTimePeriod",          DST_INT,    {}},
    /* 67 */ {"ancTimerDuration",                        DST_SYMBOL, {"off", "2", "4"}},
    /* 68 */ {"incomingCallVibration",                   DST_BOOL,   {}},
    /* 69 */ {"chargerPluginVibration",                  DST_BOOL,   {}},
    /* 70 */ {"notificationTonesMode",                   DST_BOOL,   {}},
    /* 71 */ {"noiseBlock",                              DST_BOOL,   {}},
    /* 72 */ {"ringtoneModeVoip",                        DST_BOOL,   {}},
    /* 73 */ {"ringtoneModeMobile",                      DST_BOOL,   {}},
    /* 74 */ {"callAnnouncement",                        DST_BOOL,   {}},
    /* 75 */ {"volumeChangePromptMode",                  DST_SYMBOL, {"tone", "voice"}},
    /* 76 */ {"independentVolumeControl",                DST_BOOL,   {}},
    /* 77 */ {"batteryLevelPrompt",                      DST_BOOL,   {}},
    /* 78 */ {"btConnectionIndicator",                   DST_SYMBOL, {"unknown", "voice", "tone"}},
    /* 79 */ {"configSmartButton",                       DST_SYMBOL, {"statusCheck", "playPause", "redial", "clearTrusted", "vpa", "holdResume"}},
    /* 80 */ {"daisyChainAudio",                         DST_SYMBOL, {"unknown", "party", "stereo"}},
    /* 81 */ {"muteToneBehavior",                        DST_SYMBOL, {"voice", "double", "single"}},
    /* 82 */ {"muteToneEnabled",                         DST_BOOL,   {}},
    /* 83 */ {"muteReminderSpeakerPhone",                DST_SYMBOL, {"off", "visual", "onScreen", "visualAndOnScreen"}},
    /* 84 */ {"speakerTracking",                         DST_BOOL,   {}},
    /* 85 */ {"speakerTrackingMode",                     DST_SYMBOL, {"unknown", "off", "direction", "level"}},
    /* 86 */ {"bluetoothPermissions",                    DST_BOOL,   {}},
    /* 87 */ {"bluetoothPermissionMode",                 DST_BOOL,   {}},
    /* 88 */ {"secureBluetooth",                         DST_BOOL,   {}},
    /* 89 */ {"clearTrustedDeviceList",                  DST_BOOL,   {}},
    /* 90 */ {"enablePairing",                           DST_BOOL,   {}},
    /* 91 */ {"EQ",                                      DST_SYMBOL, {"bass", "flat", "bright"}},
    /* 92 */ {"txAudioLevelMeter",                       DST_BOOL,   {}},
    /* 93 */ {"baseRingerVolume",                        DST_SYMBOL, {"off", "low", "medium", "high"}},
    /* 94 */ {"reconnectDistance",                       DST_SYMBOL, {"off", "near", "far"}},
    /* 95 */ {"standbyDisconnectBluetooth",              DST_BOOL,   {}},
    /* 96 */ {"autoReconnectDaisyChain",                 DST_BOOL,   {}},
    /* 97 */ {"allCallAnnouncement",                     DST_BOOL,   {}},
    /* 98 */ {"callOnHold",                              DST_BOOL,   {}},
    /* 99 */ {"audioPersistenceMode",                    DST_BOOL,   {}},
};
// clang-format on
static_assert(std::size(kDefinitions) == SETTING_NONE);

// clang-format off
/// The rows are in ascending order of the parents. For a setting with two parents,
/// `DeviceSettingsDefs_GetParent` returns the later one.
const struct {
    NDevSettingId parent;
    std::vector<NDevSettingId> children;
} kFamilies[] = {
    {SETTING_AUTO_CONNECT_TO_MOBILE,       {SETTING_STOP_AUTO_CONNECT_ON_DOCK}},
    {SETTING_TWA,                          {SETTING_TWA_PERIOD}},
    {SETTING_WEARING_STATE_SENSOR_ENABLED, {SETTING_ACTIVE_CALL_AUDIO_ON_DOFF, SETTING_AUTO_ANSWER_ON_DON, SETTING_AUTO_MUTE_CALL, SETTING_AUTO_PAUSE_MEDIA, SETTING_AUTO_LOCK_CALL_BUTTON, SETTING_AUTO_TRANSFER_CALL}},
    {SETTING_MUTE_ALERT,                   {SETTING_MUTE_REMINDER_FREQUENCY}},
    {SETTING_MUTE_ALERT2,                  {SETTING_MUTE_REMINDER_FREQUENCY2}},
    {SETTING_MUTE_ALERT_MODE,              {SETTING_MUTE_ALERT, SETTING_MUTE_REMINDER_FREQUENCY}},
    {SETTING_MUTE_ALERT_MODE2,             {SETTING_MUTE_ALERT2, SETTING_MUTE_REMINDER_FREQUENCY2}},
    {SETTING_MUTE_TONE_ENABLED,            {SETTING_MUTE_TONE_BEHAVIOR}},
};
// clang-format on

const Definition* find(NDevSettingId id) {
    return id >= 0 && id < SETTING_NONE ? &kDefinitions[id] : nullptr;
}

} // namespace

int DeviceSettingsDefs_GetType(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->type : DST_UNKNOWN;
}

const char* DeviceSettingsDefs_GetName(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->name : nullptr;
}

void DeviceSettingsDefs_GetSymbols(NDevSettingId id, const char* const** out) {
    const Definition* definition = find(id);
    *out = definition ? definition->symbols : nullptr;
}

NDevSettingId DeviceSettingDefs_GetId(const char* name) {
    const auto found = std::find_if(std::begin(kDefinitions), std::end(kDefinitions),
                                    [&](const Definition& each) { return !std::strcmp(each.name, name); });
    return static_cast<NDevSettingId>(found - std::begin(kDefinitions));
}

std::vector<NDevSettingId> DeviceSettingsDefs_GetChildren(NDevSettingId id) {
    for (const auto& family : kFamilies)
        if (family.parent == id) return family.children;
    return {};
}

NDevSettingId DeviceSettingsDefs_GetParent(NDevSettingId id) {
    NDevSettingId parent = SETTING_NONE;
    for (const auto& family : kFamilies)
        if (std::count(family.children.begin(), family.children.end(), id)) parent = family.parent;
    return parent;
}
