#pragma once

#include <cstdint>

/// The WQ ids on which the virtual devices act. Those that they only store stand in
/// `SecondGenerationModels.cpp`.
namespace VirtualWq::Id {

// Settings
constexpr uint16_t kWorn = 0x0202;
constexpr uint16_t kSignalStrength = 0x0800;
constexpr uint16_t kBattery = 0x0A1A;
constexpr uint16_t kConnections = 0x0C00;
constexpr uint16_t kCallStatus = 0x0E22; ///< also an event
constexpr uint16_t kLocks = 0x0F12;      ///< also a command
constexpr uint16_t kLockable = 0x0F14;

// Commands
constexpr uint16_t kTuning = 0x0301;
constexpr uint16_t kAnswerCall = 0x0E04;
constexpr uint16_t kEndCall = 0x0E06;
constexpr uint16_t kMakeCall = 0x0E0C;
constexpr uint16_t kRedial = 0x0E0E;
constexpr uint16_t kRestoreDefaults = 0x0F13;

// Events
constexpr uint16_t kWornChanged = 0x0200;
constexpr uint16_t kProximity = 0x0806;
constexpr uint16_t kBatteryChanged = 0x0A1C;
constexpr uint16_t kConnected = 0x0C00;
constexpr uint16_t kDisconnected = 0x0C02;

} // namespace VirtualWq::Id
