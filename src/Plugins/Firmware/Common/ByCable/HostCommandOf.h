#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"

/// The device's host command, which belongs to it. Null when it has none, or none with this interface.
template <typename Interface = IHostCommand>
Interface* hostCommandOf(IDevice& device) {
    IHostCommand* command = nullptr;
    return device.getHostCommand(&command) == DM_RESULT_SUCCESS ? dynamic_cast<Interface*>(command) : nullptr;
}
