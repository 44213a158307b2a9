#pragma once

#include <cstdint>

/// The usages of page 0xFFA2 that the virtual devices have. One number can be an input, an output and a
/// feature.
namespace VirtualWq::Usage {

constexpr uint16_t kPage = 0xFFA2;

constexpr uint8_t kHoldChanged = 0x21;
constexpr uint8_t kVoipHold = 0x22;
constexpr uint8_t kPstnHold = 0x24;
constexpr uint8_t kMobileHold = 0x26;
constexpr uint8_t kPipe = 0x30;
constexpr uint8_t kPipeMode = 0x31;
constexpr uint8_t kPhoneConnected = 0x34;
constexpr uint8_t kMobileLine = 0x50;
constexpr uint8_t kPstnLine = 0x52;
constexpr uint8_t kVoipLine = 0x54;
constexpr uint8_t kBatteryLevel = 0x80;
constexpr uint8_t kHeadsetsInConference = 0x81;
constexpr uint8_t kInRange = 0x82;
constexpr uint8_t kBaseVersion = 0x84;
constexpr uint8_t kSignOn = 0x8F;
constexpr uint8_t kBluetoothVersion = 0x91;
constexpr uint8_t kDialedKey = 0x9B;
constexpr uint8_t kMuteChanged = 0x9C;
constexpr uint8_t kDialPad = 0x9D;
constexpr uint8_t kRing = 0x9E;
constexpr uint8_t kAudioLink = 0xA5;
constexpr uint8_t kMute = 0xB5;
constexpr uint8_t kTalk = 0xB7;
constexpr uint8_t kWq = 0xBE;
constexpr uint8_t kPipeAcknowledged = 0xC9;
constexpr uint8_t kDisplay = 0xCE;
constexpr uint8_t kUndocked = 0xD0;
constexpr uint8_t kCallActive = 0xDC;
constexpr uint8_t kReject = 0xDD;
constexpr uint8_t kAskVersions = 0xF2;

} // namespace VirtualWq::Usage
