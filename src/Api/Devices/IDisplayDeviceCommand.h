#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>

/// What the device sends and takes over the HID pipe. The numbers are the device's.
enum HIDPipeMode : int32_t {
    HID_PIPE_MODE_DISPLAY = 2,
    HID_PIPE_MODE_TEXT = 5, ///< text commands, each in one report
};

/// Switches of devices with a screen; what it shows goes through `IDisplayDeviceListener`.
class IDisplayDeviceCommand {
public:
    virtual DMResult setHIDPipeMode(HIDPipeMode mode) = 0;
    virtual DMResult setEnableHIDPipeAck(bool on) = 0;
    virtual DMResult getEnableHIDPipeAck(bool& on) const = 0;
    virtual DMResult setEnableDisplay(bool on) = 0;
    virtual DMResult getEnableDisplay(bool& on) const = 0;

protected:
    virtual ~IDisplayDeviceCommand() = default;
};
