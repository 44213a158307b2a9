#pragma once

#include "DeviceManager/Common/HostCommandListener.h"

/// The call-control view of a first-generation device. A family listener derives from it and overrides what
/// its devices do differently.
class BaseDeviceListener : public HostCommandListener,
                           public IBaseEventsCallback,
                           public IMobilePresenceEventsCallback {
public:
    /// Subscribes to the device's events. The device owns this object; its events, host command and
    /// attributes exist before and outlive it.
    explicit BaseDeviceListener(IDevice* device);

    DMResult getDeskrest(bool& on) const override;
    DMResult setDeskrest(bool on) override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;

    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;

protected:
    ~BaseDeviceListener() override = default;
    void unsubscribe() override;
};
