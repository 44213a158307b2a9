#pragma once

#include "DeviceManager/Common/DelayedMute.h"
#include "DeviceManager/Common/HostCommandListener.h"

class IDeviceAttributes;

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

    /// Changes reach the device a second apart. It always succeeds; a failed write is logged.
    DMResult setMute(bool mute) override;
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

private:
    DMResult readDeviceMute(bool& mute) const;
    DMResult SetDeviceMute(bool mute);

    IDeviceAttributes* m_attributes = nullptr;
    bool m_lastSentMute = false; ///< used by the two operations of m_mute only
    DelayedMute m_mute;
};
