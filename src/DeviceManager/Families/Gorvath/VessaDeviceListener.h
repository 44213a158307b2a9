#pragma once

#include "DeviceManager/Common/HostCommandListener.h"
#include "DeviceManager/Families/Gorvath/IVessaEvents.h"

/// The call-control view of a wireless DECT device. The audio mixer state is the device's call mute state.
class VessaDeviceListener : public HostCommandListener, public IVessaEventsCallback {
public:
    /// Subscribes to the device's events. The device owns this object; its events and host command exist
    /// before and outlive it.
    explicit VessaDeviceListener(IDevice* device);

    DMResult getAudioState(AudioState& state) const override;
    DMResult getAudioMixerState(int32_t& state) const override;
    DMResult setAudioMixerState(int32_t state) override;
    DMResult setDefaultLine(LineType line) override;

    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseButtonPressed(const VessaBaseEventArgs& args) override;
    void onCallMuteChanged(const CallMuteEventArgs& args) override;
    // A listener has no use for these two events.
    void onDeviceConfigReceived(const DeviceConfigEventArgs&) override {}
    void onDeviceVersionReceived(const DeviceVersionEventArgs&) override {}

private:
    ~VessaDeviceListener() override = default;
    void unsubscribe() override;
};
