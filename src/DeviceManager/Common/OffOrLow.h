#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"

/// For devices whose volumes know no more than off and low: the standard level is taken and told as low.
inline VolumeLevel offOrLow(VolumeLevel level) {
    return level == VOLUME_LEVEL_STANDARD ? VOLUME_LEVEL_LOW : level;
}

/// The same for a level that was just read with this result.
inline DMResult offOrLow(DMResult result, VolumeLevel& level) {
    if (result == DM_RESULT_SUCCESS) level = offOrLow(level);
    return result;
}
