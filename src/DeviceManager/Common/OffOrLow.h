#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"

/// Turns the standard level into low, for devices whose volumes know only off and low.
inline VolumeLevel offOrLow(VolumeLevel level) {
    return level == VOLUME_LEVEL_STANDARD ? VOLUME_LEVEL_LOW : level;
}

/// Converts a level that has just been read, if `result` says that the read succeeded. Returns `result`.
inline DMResult offOrLow(DMResult result, VolumeLevel& level) {
    if (result == DM_RESULT_SUCCESS) level = offOrLow(level);
    return result;
}
