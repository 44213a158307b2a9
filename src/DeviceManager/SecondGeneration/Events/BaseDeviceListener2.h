#pragma once

#include "DeviceManager/Common/HostCommandListener.h"

/// The call-control view of a second-generation device without a screen.
class BaseDeviceListener2 : public HostCommandListener,
                            public IBaseEventsCallback,
                            public IMobilePresenceEventsCallback,
                            public IAudioIntelligenceEventsCallback,
                            public ISequinListener {
public:
    /// Subscribes to the device's events, except the acoustic reports. The device owns this object; its
    /// events, host command and attributes exist before and outlive it.
    explicit BaseDeviceListener2(IDevice* device);

    DMResult getDefaultLine(LineType& line) const override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;
    DMResult setInterfaceMixing(LineType first, LineType second, bool on) override;

    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;
    void onAALAcousticIncidentReportRecieved(const AALAcousticIncidentReportEventArgs& args) override;
    void onAALTWAReportRecieved(const AALTWAReportEventArgs& args) override;
    void onConversationDynamicsReportRecieved(const ConversationDynamicsReportEventArgs&) override {}

    void simulateMuteEvent(bool muted) override { m_events.muteState(muted); }
    void simulateMakeBreakEvent(bool connected) override;

protected:
    ~BaseDeviceListener2() override = default;
    void unsubscribe() override;
};
