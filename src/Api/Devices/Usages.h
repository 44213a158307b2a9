#pragma once

#include <cstdint>

/// The HID usages that the product knows, one namespace for each usage page. The two vendor pages themselves
/// are named in ReportCaps.h. Include this header from source files, so that a new name rebuilds little.

// clang-format off
constexpr uint16_t kTelephonyPage  = 0x000B;
constexpr uint16_t kConsumerPage   = 0x000C;
constexpr uint16_t kBootloaderPage = 0xFF99;

/// The usages that mean the same on both vendor pages. Callers name them through the namespace of their page.
namespace SharedUsage {

// What a device is.
constexpr uint16_t kPeripheral    = 0x13;
constexpr uint16_t kLyncRunning   = 0x3F;
constexpr uint16_t kModelId       = 0x7D;
constexpr uint16_t kCorruptDevice = 0x98;
constexpr uint16_t kDisplay       = 0xCE;

// Reports that carry more than one value.
constexpr uint16_t kCommandReport = 0x30; ///< also the HID pipe
constexpr uint16_t kHidPipeMode   = 0x31;
constexpr uint16_t kDFUReport     = 0x88;
constexpr uint16_t kMOCReport     = 0x8C;
constexpr uint16_t kHidPipeAck    = 0xC9;

// Versions.
constexpr uint16_t kBaseVersion      = 0x84;
constexpr uint16_t kRemoteVersion    = 0x85;
constexpr uint16_t kPICVersion       = 0x86;
constexpr uint16_t kTuningVersion    = 0x8D; ///< input value
constexpr uint16_t kBluetoothVersion = 0x91;
constexpr uint16_t kVersionRequest   = 0xF2;

// The call state that a device shares with the computer's phone program (MOC).
constexpr uint16_t kMOCMute           = 0x09;
constexpr uint16_t kMOCHook           = 0x17;
constexpr uint16_t kMOCRing           = 0x18;
constexpr uint16_t kMOCSpeaker        = 0x1E;
constexpr uint16_t kMOCHold           = 0x20;
constexpr uint16_t kMOCOnLine         = 0x2A;
constexpr uint16_t kMOCStateChanged   = 0x8A;
constexpr uint16_t kMOCHookChanged    = 0x8B;
constexpr uint16_t kHookSwitch        = 0xD2;
constexpr uint16_t kRedialKey         = 0xDB;
constexpr uint16_t kRejectKey         = 0xDD;
constexpr uint16_t kDeviceHookEnabled = 0xDE;
constexpr uint16_t kWindowsSpeaker    = 0xF8;
constexpr uint16_t kWindowsMicrophone = 0xF9;

// Lines, links and calls.
constexpr uint16_t kInterfaceHold    = 0x21;
constexpr uint16_t kVOIPHold         = 0x22;
constexpr uint16_t kMobileConnected  = 0x34;
constexpr uint16_t kDialPadKey       = 0x9B;
constexpr uint16_t kDTMFKey          = 0x9C; ///< output value
constexpr uint16_t kMuteChanged      = 0x9C; ///< input button
constexpr uint16_t kDialPad          = 0x9D;
constexpr uint16_t kRinger           = 0x9E;
constexpr uint16_t kAudioLinkState   = 0xA5;
constexpr uint16_t kPSTNIncomingCall = 0xD1;
constexpr uint16_t kRFLinkType       = 0xD5;
constexpr uint16_t kVOIPCallActive   = 0xDC;

// The headset's state.
constexpr uint16_t kBatteryLevel         = 0x80;
constexpr uint16_t kHeadsetsInConference = 0x81;
constexpr uint16_t kInRange              = 0x82;
constexpr uint16_t kDockState            = 0xD0; ///< set while the headset is undocked
constexpr uint16_t kDECTMode             = 0xD6;

// The headset's buttons.
constexpr uint16_t kVolumeUp    = 0xB1;
constexpr uint16_t kVolumeDown  = 0xB2;
constexpr uint16_t kMute        = 0xB5; ///< also the mute state
constexpr uint16_t kMuteHeld    = 0xB6;
constexpr uint16_t kTalk        = 0xB7;
constexpr uint16_t kPlay        = 0xB9;
constexpr uint16_t kPause       = 0xBA;
constexpr uint16_t kFastForward = 0xBB;
constexpr uint16_t kRewind      = 0xBC;
constexpr uint16_t kNext        = 0xBD;
constexpr uint16_t kStop        = 0xBF;

// The base's buttons (input).
constexpr uint16_t kPSTNTalk                   = 0x60;
constexpr uint16_t kVOIPTalk                   = 0x61;
constexpr uint16_t kSubscribe                  = 0x62;
constexpr uint16_t kPSTNTalkHeld               = 0x63;
constexpr uint16_t kVOIPTalkHeld               = 0x64;
constexpr uint16_t kSubscribeHeld              = 0x65;
constexpr uint16_t kPSTNTalkAndSubscribeHeld   = 0x66;
constexpr uint16_t kPSTNTalkAndVOIPTalkHeld    = 0x67;
constexpr uint16_t kMobileTalk                 = 0x6A;
constexpr uint16_t kMobileTalkAndSubscribeHeld = 0x6B;
constexpr uint16_t kVOIPTalkAndSubscribeHeld   = 0x6C;
constexpr uint16_t kDeskphoneHeadset           = 0x6F;
constexpr uint16_t kPSTNTalkAndMobileTalkHeld  = 0x70;
constexpr uint16_t kVOIPTalkAndMobileTalkHeld  = 0x72;
constexpr uint16_t kMobileTalkHeld             = 0x73;

// Settings.
constexpr uint16_t kOTA               = 0xA4;
constexpr uint16_t kPowerMode         = 0xA6;
constexpr uint16_t kHearingProtection = 0xAA;
constexpr uint16_t kPhoneLine         = 0xC3;

} // namespace SharedUsage

/// The usages of kVendorPage. A number can mean different things in different kinds of report or in different
/// families; it then has a name for each meaning.
namespace VendorUsage {

using namespace SharedUsage;

// Signing on, and what a device is.
constexpr uint16_t kSimpleSignOn   = 0x01; ///< feature button of the Cindrel and Tq58 families
constexpr uint16_t kBTDFUSupported = 0x08;
constexpr uint16_t kDeviceState    = 0x89;
constexpr uint16_t kSignOn         = 0x8D;
constexpr uint16_t kExclusive      = 0x8F;
constexpr uint16_t kConexant       = 0xAB; ///< declared by devices with that audio chip
constexpr uint16_t kWireless       = 0xDB; ///< input button

// Reports that carry more than one value.
constexpr uint16_t kISOData   = 0xF2;
constexpr uint16_t kISORumble = 0xF5;
constexpr uint16_t kISONull   = 0xF6;

// Versions.
constexpr uint16_t kPackedVersions       = 0x09; ///< feature value
constexpr uint16_t kBaseVersionFeature   = 0x10;
constexpr uint16_t kRemoteVersionFeature = 0x11;
constexpr uint16_t kHeadsetType          = 0xAA; ///< input value
constexpr uint16_t kTavikVersion         = 0xE7;

// The call state that a device shares with the computer's phone program (MOC).
constexpr uint16_t kMOCHookDropped = 0x38;
constexpr uint16_t kMOCHookPending = 0x39;
constexpr uint16_t kFlashKey       = 0xD9;
constexpr uint16_t kMOCMuteChanged = 0xDA;

// Lines, links and calls.
constexpr uint16_t kPSTNHold        = 0x23;
constexpr uint16_t kMobileHold      = 0x24;
constexpr uint16_t kMobilePresence  = 0x32;
constexpr uint16_t kMobileCallState = 0x33;
constexpr uint16_t kAudioLink       = 0xA1; ///< the radio link, or the audio of the VoIP line
constexpr uint16_t kPSTNAudio       = 0xAC;
constexpr uint16_t kMobileAudio     = 0xAD;
constexpr uint16_t kAudioLocation   = 0xC6;
constexpr uint16_t kMobileLink      = 0xD2; ///< input button
constexpr uint16_t kPSTNLink        = 0xD3;
constexpr uint16_t kVOIPLink        = 0xD4;

// The headset's state.
constexpr uint16_t kVoiceMuteAlert = 0x59;
constexpr uint16_t kWearingState   = 0x71;
constexpr uint16_t kDockStateValid = 0xDF; ///< input button

// The headset's buttons.
constexpr uint16_t kRedial         = 0x5B;
constexpr uint16_t kVolumeUpHeld   = 0xB3;
constexpr uint16_t kVolumeDownHeld = 0xB4;
constexpr uint16_t kPrevious       = 0xBE;

// Settings.
constexpr uint16_t kSensors              = 0x25;
constexpr uint16_t kSCOTone              = 0x26;
constexpr uint16_t kMuteReminderInterval = 0x27;
constexpr uint16_t kDialToneActive       = 0x3A;
constexpr uint16_t kA2DP                 = 0x41;
constexpr uint16_t kVolumeControlLeft    = 0x42;
constexpr uint16_t kVolumeControlRight   = 0x43;
constexpr uint16_t kLanguage             = 0x45;
constexpr uint16_t kVoiceMuteReminder    = 0x58;
constexpr uint16_t kMuteReminder         = 0x5A;
constexpr uint16_t kPasswordProtected    = 0x66;
constexpr uint16_t kAnswerOnDon          = 0x70;
constexpr uint16_t kWearingSensorOff     = 0x72; ///< set while the sensor is off
constexpr uint16_t kACLPolling           = 0x97;
constexpr uint16_t kActiveCallRing       = 0x9F;
constexpr uint16_t kBandwidth            = 0xA2;
constexpr uint16_t kDeskrest             = 0xA3;
constexpr uint16_t kPSTNToneControl      = 0xA7;
constexpr uint16_t kVOIPToneControl      = 0xA8;
constexpr uint16_t kVolumeTone           = 0xAE;
constexpr uint16_t kMuteTone             = 0xAF;
constexpr uint16_t kMuteOffPrompt        = 0xC1;
constexpr uint16_t kVolumes              = 0xC2;
constexpr uint16_t kVOIPRingTone         = 0xC7; ///< of devices without kRingTones
constexpr uint16_t kRingTones            = 0xC8;
constexpr uint16_t kBTInterface          = 0xCB;
constexpr uint16_t kBTAutoConnect        = 0xCC;
constexpr uint16_t kBTVoiceCommand       = 0xCD;
constexpr uint16_t kAudioSensing         = 0xD7;
constexpr uint16_t kDialTone             = 0xD8;
constexpr uint16_t kRestoreDefaults      = 0xDF; ///< output button

// Only in the Gorvath family.
constexpr uint16_t kVessaCallMute     = 0x90;
constexpr uint16_t kVessaLinkDown     = 0xAE;
constexpr uint16_t kVessaLinkUp       = 0xAF;
constexpr uint16_t kVessaAudioSource  = 0xC5;
constexpr uint16_t kVessaPSTNRingTone = 0xC6;
constexpr uint16_t kVessaReady        = 0xCF;
constexpr uint16_t kVessaCustomPulse  = 0xF3;

// Only in the Ostrel family.
constexpr uint16_t kOstrelCallHandOffTarget = 0x83;
constexpr uint16_t kOstrelVolumeStep        = 0x87;
constexpr uint16_t kOstrelMobilePresence    = 0x89;
constexpr uint16_t kOstrelAlertHeadset      = 0x91;
constexpr uint16_t kOstrelPairHeadset       = 0x92;
constexpr uint16_t kOstrelTellInterface     = 0x93;
constexpr uint16_t kOstrelTellProducts      = 0x94;
constexpr uint16_t kOstrelPhoneMute         = 0x99;
constexpr uint16_t kOstrelPhoneVolume       = 0x9A;
constexpr uint16_t kOstrelRejectPhoneCall   = 0x9B;
constexpr uint16_t kOstrelWearable          = 0x9C;
constexpr uint16_t kOstrelCorded            = 0x9D;
constexpr uint16_t kOstrelRadioPower        = 0xA9;
constexpr uint16_t kOstrelTakesTexts        = 0xCF;

} // namespace VendorUsage

/// The usages of kSecondGenerationPage. Those of the plain settings stand in their rows, in UsageSettingList.inc.
namespace SecondGenerationUsage {

using namespace SharedUsage;

// What a device is.
constexpr uint16_t kBaseMuteButton  = 0x36;
constexpr uint16_t kUSBTypeC        = 0x37;
constexpr uint16_t kTeamsSKU        = 0x3A;
constexpr uint16_t kHostProductId   = 0x3C; ///< feature value
constexpr uint16_t kHostDFUMode     = 0x3C; ///< output button
constexpr uint16_t kHostVersion     = 0x3D;
constexpr uint16_t kVOIPAudioToPSTN = 0x51;
constexpr uint16_t kAnswerOnDon     = 0x76;
constexpr uint16_t kSignOn          = 0x8F; ///< a counter: writing 1 signs on, and -1 signs off
constexpr uint16_t kProtocol        = 0x8F; ///< declared by every device that speaks the second generation's protocol
constexpr uint16_t kWirelessLink    = 0xA0; ///< input button
constexpr uint16_t kDSPFeatures     = 0xA1;
constexpr uint16_t kDeviceType      = 0xB4; ///< input value
constexpr uint16_t kHeadsetType     = 0xC1;
constexpr uint16_t kMuteIsLocal     = 0xDB; ///< input button

// Commands and data.
constexpr uint16_t kDFULock         = 0x77;
constexpr uint16_t kRestoreDefaults = 0x7F;
constexpr uint16_t kWQData          = 0xBE; ///< the reports that carry fragments of WQ packets

// Versions.
constexpr uint16_t kLanguage           = 0x49;
constexpr uint16_t kVoicePromptVersion = 0x71;
constexpr uint16_t kBootloaderVersion  = 0xC0;

// The call state that a device shares with the computer's phone program (MOC).
constexpr uint16_t kFlashKey   = 0xD3;
constexpr uint16_t kMuteSwitch = 0xD9;

// Lines, links and calls.
constexpr uint16_t kPSTNHold         = 0x24;
constexpr uint16_t kMobileHold       = 0x26;
constexpr uint16_t kMobileCallState  = 0x32;
constexpr uint16_t kMobileLineSecond = 0x46; ///< written after kMobileLine
constexpr uint16_t kPSTNLineSecond   = 0x47; ///< written after kPSTNLine
constexpr uint16_t kMobileLineInUse  = 0x4C;
constexpr uint16_t kPSTNLineInUse    = 0x4D;
constexpr uint16_t kMobileLine       = 0x50;
constexpr uint16_t kPSTNLine         = 0x52;
constexpr uint16_t kVOIPLine         = 0x54;
constexpr uint16_t kAudioStreaming   = 0x6D;
constexpr uint16_t kMixPSTNVOIP      = 0x79;
constexpr uint16_t kMixVOIPMobile    = 0x7A;
constexpr uint16_t kMixPSTNMobile    = 0x7B;
constexpr uint16_t kDialPadAck       = 0x9E; ///< input button
constexpr uint16_t kAudioLocation    = 0xC7;
constexpr uint16_t kVOIPRouting      = 0xE9;
constexpr uint16_t kMobileRouting    = 0xEA;
constexpr uint16_t kPSTNRouting      = 0xEB;

// The headset's state.
constexpr uint16_t kVolumeLevel      = 0x3B;
constexpr uint16_t kHeadsetPlugged   = 0x78;
constexpr uint16_t kVolumeSyncNeeded = 0xEF;

// Settings that need more code than a row of UsageSettingList.inc.
constexpr uint16_t kVolumeControlSwapped = 0x56;
constexpr uint16_t kDECTDensity          = 0x5E;
constexpr uint16_t kTWAReporting         = 0xC5;
constexpr uint16_t kIncidentGain         = 0xD4;
constexpr uint16_t kIncidentDuration     = 0xD5;
constexpr uint16_t kTWAReportingPeriod   = 0xD7;
constexpr uint16_t kLinkQualityPeriod    = 0xD8;
constexpr uint16_t kBaseRingerVolume     = 0xDF;
constexpr uint16_t kIncidentReporting    = 0xEC;
constexpr uint16_t kLinkQuality          = 0xED;

// The headset's buttons.
constexpr uint16_t kRedialButton   = 0x9F;
constexpr uint16_t kFlashButton    = 0xB3;
constexpr uint16_t kPreviousButton = 0xDE;

} // namespace SecondGenerationUsage

/// The usages of kTelephonyPage.
namespace TelephonyUsage {

constexpr uint16_t kRinger = 0x9E;

} // namespace TelephonyUsage

/// The usages of kBootloaderPage.
namespace BootloaderUsage {

constexpr uint16_t kFirmwareRunning = 0x04; ///< an input button that a device in its bootloader lacks

} // namespace BootloaderUsage
// clang-format on
