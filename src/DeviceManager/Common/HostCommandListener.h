#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceListenerQuery.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/FeatureUsages.h"
#include "DeviceManager/Common/ListenerEvents.h"

#include <atomic>

class IDevice;
class IDeviceAttributes;
class IHostCommand;

/// What the listeners of all devices do alike: they carry requests to the device's host
/// command and turn its buttons, mute and audio state into listener events. A listener derives from it,
/// overrides what its devices do differently and subscribes itself to the device's events.
///
/// Mute goes through `DeviceMute`, which all objects of the device share: wishes, questions, and what the
/// device reports. Its changes become listener events here.
class HostCommandListener : public IDeviceListenerDisposable,
                            public IDeviceEventsCallback,
                            public IDeviceEventsExtCallback,
                            public DeviceMute::User {
public:
    HostCommandListener(const HostCommandListener&) = delete;
    HostCommandListener& operator=(const HostCommandListener&) = delete;

    void Release() override {
        m_mute->leave(*this);
        unsubscribe();
        delete this;
    }

    IDeviceListenerQuery* getQuery() override { return &m_query; }
    DMResult ring(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& mute) const override { return m_mute->get(*this, mute); }
    DMResult setMute(bool mute) override { return m_mute->set(*this, mute); }
    DMResult refreshMute() override { return m_mute->refresh(); }
    bool ignoresMute() const override { return m_mute->isIgnored(); }
    bool hasLostMute() const override { return m_mute->isLost(); }
    AudioCommand lastAudioCommand() const override { return m_lastAudioCommand; }
    DMResult getDeskrest(bool& on) const override;
    DMResult setDeskrest(bool on) override;
    DMResult getAudioMixerState(int32_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioMixerState(int32_t) override { return DM_RESULT_NOT_SUPPORTED; }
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
    DMResult setInterfaceMixing(LineType, LineType, bool) override { return DM_RESULT_NOT_SUPPORTED; }

    // Every button, talk included, also comes through `onButtonPressed`, so the callbacks for single buttons
    // do nothing.
    void onTalkButtonPressed(const DeviceEventArgs&) override {}
    void onFlashButtonPressed(const DeviceEventArgs&) override {}
    void onSmartButtonPressed(const DeviceEventArgs&) override {}
    void onButtonPressed(const DeviceEventArgs& args) override;
    void onMuteStateChanged(const DeviceEventArgs& args) override;
    void onAudioStateChanged(const DeviceEventArgs& args) override;
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}

protected:
    /// The results that requests return when the host command is missing or does not offer them.
    struct Missing {
        DMResult request = DM_RESULT_NOT_SUPPORTED;
        DMResult lineState = DM_RESULT_NOT_SUPPORTED; ///< for questions about a line
    };

    /// The device owns this object; its events and host command exist before and outlive it.
    HostCommandListener(IDevice* device, Missing missing);
    ~HostCommandListener() override = default;

    /// Ends the listener's subscriptions and waits for running events. It runs before any destructor,
    /// because an event on another thread must not meet an object that is partly destroyed.
    virtual void unsubscribe() = 0;

    DMResult writeMute(bool mute) override;
    DMResult repeatMute() override { return m_features.repeat(VendorUsage::kMute); }

    IHostCommand* m_hostCommand = nullptr;
    IDeviceEvents* m_deviceEvents = nullptr;
    IDeviceAttributes* m_attributes = nullptr;
    ListenerEvents m_events;
    const std::shared_ptr<DeviceMute> m_mute;

private:
    DMResult readMute(bool& muted) const override;
    void muteChanged(bool muted) override { m_events.muteState(muted); }
    void joinMute() override { m_mute->join(*this); }

    const Missing m_missing;
    const FeatureUsages m_features;
    std::atomic<AudioCommand> m_lastAudioCommand{};
    DeviceListenerQuery m_query{this};
};
