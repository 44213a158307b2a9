#pragma once

#include <string_view>

/// The text commands of headsets that pair with a mobile phone. Their fields are a tag, 01, the group, the
/// item and the value. The value Q is a question: the headset answers with the same first four fields and its
/// value, or with CommandNotSupported.
// clang-format off
namespace OLMPCommand {
inline constexpr std::string_view HeadsetName         = "ODP,01,1000,006,Q";
inline constexpr std::string_view BatteryLife         = "ODP,01,1000,022,Q";
inline constexpr std::string_view GetCallState        = "ODP,01,1100,031,Q";
inline constexpr std::string_view EndCall             = "ODP,01,1100,031,0";
inline constexpr std::string_view AnswerCall          = "ODP,01,1100,031,4";
/// The number is appended to `MakeCall`. Without a number, the command redials.
inline constexpr std::string_view MakeCall            = "ODP,01,1100,031,2";
inline constexpr std::string_view AudioStatus         = "ODP,01,1100,010,Q";
inline constexpr std::string_view OLMPEnable          = "ODP,01,0000,002,1";
inline constexpr std::string_view OLMPDisable         = "ODP,01,0000,002,0";
inline constexpr std::string_view ProximityEnable     = "ODP,01,1000,066,01";
inline constexpr std::string_view ProximityDisable    = "ODP,01,1000,066,00";
inline constexpr std::string_view ProximityRequest    = "ODP,01,1000,062,0Q";
inline constexpr std::string_view CommandNotSupported = "CMD NOT SUPPORTED";
} // namespace OLMPCommand
// clang-format on
