#pragma once

#include "Api/Devices/DeviceEnums.h"

/// Further kinds for `IHostCommand::getVersion`, which only some families answer.
constexpr auto kPicVersion = static_cast<VersionType>(6);
constexpr auto kLanguageVersion = static_cast<VersionType>(7);
constexpr auto kBootloaderVersion = static_cast<VersionType>(8);
