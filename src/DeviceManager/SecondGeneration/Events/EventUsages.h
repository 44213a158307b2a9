#pragma once

#include "DeviceManager/SecondGeneration/SecondGenerationUsages.h"

/// The usages of kSecondGenerationPage that only the decoder and the listeners use. The buttons of headset
/// and base, and the other usages that mean the same on both vendor pages, go by their names in
/// `VendorUsage`.
// clang-format off
namespace SecondGenerationUsage {

constexpr uint16_t kDECTDensity        = 0x5E;
constexpr uint16_t kVoicePromptVersion = 0x71;
constexpr uint16_t kDialPadAck         = 0x9E; ///< input button
constexpr uint16_t kRedialButton       = 0x9F;
constexpr uint16_t kFlashButton        = 0xB3;
constexpr uint16_t kDefaultLine        = 0xC3;
constexpr uint16_t kPreviousButton     = 0xDE;
constexpr uint16_t kVOIPRouting        = 0xE9;
constexpr uint16_t kMobileRouting      = 0xEA;
constexpr uint16_t kPSTNRouting        = 0xEB;

} // namespace SecondGenerationUsage
// clang-format on
