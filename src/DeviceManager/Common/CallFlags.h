#pragma once

#include "Api/Devices/EventRecords.h"
#include "Api/Devices/Usages.h"

#include <cstdint>

/// A flag of the calls that a device and the computer's own phone program share.
struct CallFlag {
    uint16_t usage; ///< its feature button; a call-state report names the flag by the same number
    MOCState state;
};

// clang-format off
// In the order in which devices are asked for them.
constexpr CallFlag kCallFlags[] = {
    {VendorUsage::kMOCOnLine,  MOC_STATE_ONLINE},
    {VendorUsage::kMOCRing,    MOC_STATE_RING},
    {VendorUsage::kMOCSpeaker, MOC_STATE_SPEAKER},
    {VendorUsage::kMOCMute,    MOC_STATE_MUTE},
    {VendorUsage::kMOCHook,    MOC_STATE_HOOK},
};
// clang-format on
