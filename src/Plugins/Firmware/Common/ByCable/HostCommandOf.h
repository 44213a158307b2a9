#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"

/// Returns the device's host command, which the device owns, or null when it has none with this interface.
template <typename Interface = IHostCommand>
Interface* hostCommandOf(IDevice& device) {
    IHostCommand* command = nullptr;
    return device.getHostCommand(&command) == DM_RESULT_SUCCESS ? interfaceOf<Interface>(command) : nullptr;
}
