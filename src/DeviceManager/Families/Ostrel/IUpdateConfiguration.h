#pragma once

#include "Api/Devices/DMResult.h"
#include "DeviceManager/Families/Ostrel/DeviceSettings.h"

/// Host commands that take all settings at once.
class IUpdateConfiguration {
public:
    /// Applies every setting that the device has, also after one has failed, and answers the first failure.
    /// DM_RESULT_FAIL, and nothing applied, for a record that has been applied already.
    virtual DMResult UpdateDeviceConfiguration(const DeviceSettings& settings) = 0;

protected:
    virtual ~IUpdateConfiguration() = default;
};
