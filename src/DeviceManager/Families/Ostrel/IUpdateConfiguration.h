#pragma once

#include "Api/Devices/DMResult.h"
#include "DeviceManager/Families/Ostrel/DeviceSettings.h"

/// Host commands that take all settings at once.
class IUpdateConfiguration {
public:
    /// Applies every setting that the device has, even after one has failed, and returns the first failure.
    /// For a record that has been applied already, it applies nothing and returns DM_RESULT_FAIL.
    virtual DMResult UpdateDeviceConfiguration(const DeviceSettings& settings) = 0;

protected:
    virtual ~IUpdateConfiguration() = default;
};
