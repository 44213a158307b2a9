#pragma once

#include "DeviceManager/Common/DisplayListener.h"

/// The call-control view of a first-generation device with a screen.
class BaseDisplayDeviceListener : public DisplayListener {
public:
    /// Subscribes to the device's events.
    explicit BaseDisplayDeviceListener(IDevice* device);

protected:
    ~BaseDisplayDeviceListener() override = default;
};
