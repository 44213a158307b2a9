#pragma once

#include "Api/Devices/Usages.h"

/// The usages of kSecondGenerationPage that only this generation's classes use. Those of the plain settings
/// stand in their rows, in HostCommand/UsageSettingList.inc. Include this header from source files only.
// clang-format off
namespace SecondGenerationUsage {

// What a device is.
constexpr uint16_t kSecondaryDevice  = 0x13;
constexpr uint16_t kBaseMuteButton   = 0x36;
constexpr uint16_t kUSBTypeC         = 0x37;
constexpr uint16_t kTeamsSKU         = 0x3A;
constexpr uint16_t kHostProductId    = 0x3C; ///< feature value
constexpr uint16_t kHostDFUMode      = 0x3C; ///< output button
constexpr uint16_t kHostVersion      = 0x3D;
constexpr uint16_t kVOIPAudioToPSTN  = 0x51;
constexpr uint16_t kAnswerOnDon      = 0x76;
constexpr uint16_t kModelId          = 0x7D;
constexpr uint16_t kSignOn           = 0x8F; ///< the device adds up the values written
constexpr uint16_t kWirelessLink     = 0xA0; ///< input button
constexpr uint16_t kDSPFeatures      = 0xA1;
constexpr uint16_t kDeviceType       = 0xB4; ///< input value
constexpr uint16_t kHeadsetType      = 0xC1;
constexpr uint16_t kMuteIsLocal      = 0xDB; ///< input button

// Commands and the HID pipe.
constexpr uint16_t kCommandReport    = 0x30;
constexpr uint16_t kHidPipeMode      = 0x31;
constexpr uint16_t kDFULock          = 0x77;
constexpr uint16_t kRestoreDefaults  = 0x7F;
constexpr uint16_t kCorruptDevice    = 0x98;
constexpr uint16_t kHidPipeAck       = 0xC9;

// Versions.
constexpr uint16_t kLanguage          = 0x49;
constexpr uint16_t kBaseVersion       = 0x84;
constexpr uint16_t kRemoteVersion     = 0x85;
constexpr uint16_t kBootloaderVersion = 0xC0;
constexpr uint16_t kVersionRequest    = 0xF2;

// The call state that a device shares with the computer's phone program (MOC).
constexpr uint16_t kMOCMute           = 0x09;
constexpr uint16_t kMOCHook           = 0x17;
constexpr uint16_t kMOCRing           = 0x18;
constexpr uint16_t kMOCSpeaker        = 0x1E;
constexpr uint16_t kMOCHold           = 0x20;
constexpr uint16_t kMOCOnLine         = 0x2A;
constexpr uint16_t kLyncRunning       = 0x3F;
constexpr uint16_t kHookSwitch        = 0xD2;
constexpr uint16_t kFlashKey          = 0xD3;
constexpr uint16_t kMuteSwitch        = 0xD9;
constexpr uint16_t kRedialKey         = 0xDB;
constexpr uint16_t kRejectKey         = 0xDD;
constexpr uint16_t kDeviceHookEnabled = 0xDE;

// Lines, links and calls.
constexpr uint16_t kVOIPHold         = 0x22;
constexpr uint16_t kPSTNHold         = 0x24;
constexpr uint16_t kMobileHold       = 0x26;
constexpr uint16_t kMobileCallState  = 0x32;
constexpr uint16_t kMobileConnected  = 0x34;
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
constexpr uint16_t kDialedKey        = 0x9C;
constexpr uint16_t kRinger           = 0x9E;
constexpr uint16_t kAudioLinkState   = 0xA5;
constexpr uint16_t kMute             = 0xB5;
constexpr uint16_t kTalk             = 0xB7;
constexpr uint16_t kAudioLocation    = 0xC7;
constexpr uint16_t kVOIPCallActive   = 0xDC;

// The headset's state.
constexpr uint16_t kVolumeLevel          = 0x3B;
constexpr uint16_t kHeadsetPlugged       = 0x78;
constexpr uint16_t kBatteryLevel         = 0x80;
constexpr uint16_t kHeadsetsInConference = 0x81;
constexpr uint16_t kUndocked             = 0xD0;
constexpr uint16_t kVolumeSyncNeeded     = 0xEF;

// Settings that are more than a row.
constexpr uint16_t kVolumeControlSwapped = 0x56;
constexpr uint16_t kHearingProtection    = 0xAA;
constexpr uint16_t kTWAReporting         = 0xC5;
constexpr uint16_t kIncidentGain         = 0xD4;
constexpr uint16_t kIncidentDuration     = 0xD5;
constexpr uint16_t kDECTMode             = 0xD6;
constexpr uint16_t kTWAReportingPeriod   = 0xD7;
constexpr uint16_t kLinkQualityPeriod    = 0xD8;
constexpr uint16_t kBaseRingerVolume     = 0xDF;
constexpr uint16_t kIncidentReporting    = 0xEC;
constexpr uint16_t kLinkQuality          = 0xED;

} // namespace SecondGenerationUsage
// clang-format on
