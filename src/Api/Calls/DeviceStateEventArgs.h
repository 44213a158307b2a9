#pragma once

#include <cstdint>

enum eDeviceState : int32_t {
    DEVICE_STATE_ACTIVE = 1,   ///< the device became the active device
    DEVICE_STATE_INACTIVE = 2, ///< the device is no longer the active one, or was removed
};

struct DeviceStateEventArgs {
    eDeviceState state{};
    wchar_t devicePath[128] = {}; ///< terminated; longer paths are cut
};

struct DeviceStateEventArgsExt : DeviceStateEventArgs {
    bool requested = false; ///< the change comes from `setActiveDevice`
};
