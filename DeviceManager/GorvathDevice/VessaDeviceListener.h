#pragma once

#include "DeviceManager/FirstGeneration/DeviceListenerQuery.h"
#include "DeviceManager/FirstGeneration/ListenerEvents.h"
#include "DeviceManager/GorvathDevice/IVessaEvents.h"
#include "DeviceManager/Interfaces/IDeviceEvents.h"
#include "DeviceManager/Interfaces/IDeviceListener.h"

class IDevice;
class IHostCommand;

/// The call-control view of a wireless DECT device: carries requests to its host command and turns its
/// decoded events into listener events, each at once and on the thread that decoded it. The audio mixer state
/// is the device's call mute state. Unlike other listeners it sends every mute request to the device.
class VessaDeviceListener : public IDeviceListenerDisposable,
                            public IDeviceEventsCallback,
                            public IDeviceEventsExtCallback,
                            public IVessaEventsCallback {
public:
    /// Subscribes to the device's events. The device owns this object; its events and host command exist
    /// before and outlive it.
    explicit VessaDeviceListener(IDevice* device);
    VessaDeviceListener(const VessaDeviceListener&) = delete;
    VessaDeviceListener& operator=(const VessaDeviceListener&) = delete;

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
    void onBaseButtonPressed(const VessaBaseEventArgs& args) override;
    void onCallMuteChanged(const CallMuteEventArgs& args) override;
    void onDeviceConfigReceived(const DeviceConfigEventArgs& args) override;
    void onDeviceVersionReceived(const DeviceVersionEventArgs& args) override;

private:
    ~VessaDeviceListener() override;

    IHostCommand* m_hostCommand = nullptr;
    IDeviceEvents* m_deviceEvents = nullptr;
    ListenerEvents m_events;
    DeviceListenerQuery m_query{this};
};
