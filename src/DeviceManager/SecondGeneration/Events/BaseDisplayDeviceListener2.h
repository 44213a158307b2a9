#pragma once

#include "DeviceManager/Common/DisplayListener.h"

/// The call-control view of a second-generation device with a screen.
class BaseDisplayDeviceListener2 : public DisplayListener {
public:
    /// Subscribes to the device's events.
    explicit BaseDisplayDeviceListener2(IDevice* device);

    void onHIDPipeEventReceived(const HIDPipeEventArgs& args) override;

protected:
    ~BaseDisplayDeviceListener2() override = default;
};
