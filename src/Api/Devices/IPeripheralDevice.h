#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// A device that is connected to another one, its host device, and is updated through it.
class IPeripheralDevice {
public:
    virtual bool isPeripheralDevice() const = 0;
    virtual DMResult getHostDeviceProductId(uint32_t& id) const = 0;
    virtual DMResult getHostDeviceVersion(VersionType type, uint32_t& version) const = 0;
    virtual DMResult setHostDeviceDFUMode() = 0;

protected:
    virtual ~IPeripheralDevice() = default;
};
