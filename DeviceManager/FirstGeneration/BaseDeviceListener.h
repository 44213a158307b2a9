#pragma once

#include "DeviceManager/FirstGeneration/DelayedMute.h"
#include "DeviceManager/FirstGeneration/DeviceListenerQuery.h"
#include "DeviceManager/FirstGeneration/ListenerEvents.h"
#include "DeviceManager/Interfaces/IDeviceEvents.h"
#include "DeviceManager/Interfaces/IDeviceListener.h"

class IDevice;
class IDeviceAttributes;
class IHostCommand;

/// The call-control view of a first-generation device: carries requests to its host command and turns its
/// decoded events into listener events. A family listener derives from it and overrides what its devices do
/// differently.
class BaseDeviceListener : public IDeviceListenerDisposable,
                           public IDeviceEventsCallback,
                           public IDeviceEventsExtCallback,
                           public IBaseEventsCallback,
                           public IMobilePresenceEventsCallback {
public:
    /// Subscribes to the device's events. The device owns this object; its events, host command and
    /// attributes exist before and outlive it.
    explicit BaseDeviceListener(IDevice* device);
    BaseDeviceListener(const BaseDeviceListener&) = delete;
    BaseDeviceListener& operator=(const BaseDeviceListener&) = delete;

    void Release() override { delete this; }

    IDeviceListenerQuery* getQuery() override { return &m_query; }
    DMResult ring(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& mute) const override;
    DMResult setMute(bool mute) override;
    DMResult getDeskrest(bool& on) const override;
    DMResult setDeskrest(bool on) override;
    DMResult getAudioMixerState(int32_t& state) const override;
    DMResult setAudioMixerState(int32_t state) override;
    DMResult getDefaultLine(LineType& line) const override;
    DMResult setDefaultLine(LineType line) override;
    DMResult inCall(bool active) override;
    DMResult setActiveLink(LineType line, bool active) override;
    DMResult isLineActive(LineType line, bool& active) const override;
    DMResult hold(LineType line, bool on) override;
    DMResult getHoldState(LineType line, bool& on) override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;
    DMResult registerCallback(IDeviceListenerCallback* callback) override;
    DMResult unregisterCallback(IDeviceListenerCallback* callback) override;
    DMResult setInterfaceMixing(LineType first, LineType second, bool on) override;

    void onTalkButtonPressed(const DeviceEventArgs& args) override;
    void onButtonPressed(const DeviceEventArgs& args) override;
    void onMuteStateChanged(const DeviceEventArgs& args) override;
    void onAudioStateChanged(const DeviceEventArgs& args) override;
    void onFlashButtonPressed(const DeviceEventArgs& args) override;
    void onSmartButtonPressed(const DeviceEventArgs& args) override;
    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;

protected:
    ~BaseDeviceListener() override;

    IDevice* const m_device;
    IDeviceEvents* m_deviceEvents = nullptr;
    IHostCommand* m_hostCommand = nullptr;
    IDeviceAttributes* m_attributes = nullptr;
    ListenerEvents m_events;

private:
    DMResult SetDeviceMute(bool mute);

    DeviceListenerQuery m_query{this};
    DelayedMute m_mute;
};
