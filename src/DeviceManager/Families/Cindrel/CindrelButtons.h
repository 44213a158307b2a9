#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// Returns the button that a vendor usage of the Cindrel adapters stands for, or HEADSET_BUTTON_UNKNOWN.
HeadsetButton cindrelButton(uint16_t usage);
