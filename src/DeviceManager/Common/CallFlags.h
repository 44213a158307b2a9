#pragma once

#include "Api/Devices/EventRecords.h"

#include <cstdint>

/// A flag of the calls that a device and the computer's own phone program share.
struct CallFlag {
    uint16_t usage; ///< its feature button; a call-state report names the flag by the same number
    MOCState state;
};

// In the order in which devices are asked for them.
constexpr CallFlag kCallFlags[] = {
    {0x2A, MOC_STATE_ONLINE },
    {0x18, MOC_STATE_RING   },
    {0x1E, MOC_STATE_SPEAKER},
    {0x09, MOC_STATE_MUTE   },
    {0x17, MOC_STATE_HOOK   },
};
