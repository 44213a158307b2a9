#pragma once

#include "DeviceManager/Common/DelayedMute.h"
#include "DeviceManager/Common/DisplayListener.h"

/// The call-control view of a first-generation device with a screen. Its mute changes are a second apart.
class BaseDisplayDeviceListener : public DisplayListener {
public:
    /// Subscribes to the device's events.
    explicit BaseDisplayDeviceListener(IDevice* device);

    DMResult setMute(bool mute) override;

protected:
    ~BaseDisplayDeviceListener() override = default;

private:
    DMResult SetDeviceMute(bool mute);

    DelayedMute m_mute;
};
