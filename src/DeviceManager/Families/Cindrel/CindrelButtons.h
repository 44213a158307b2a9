#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The button that a vendor usage of the Cindrel adapters stands for; HEADSET_BUTTON_UNKNOWN for others.
HeadsetButton cindrelButton(uint16_t usage);
