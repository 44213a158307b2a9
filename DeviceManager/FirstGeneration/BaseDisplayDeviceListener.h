#pragma once

#include "DeviceManager/FirstGeneration/DelayedMute.h"
#include "DeviceManager/FirstGeneration/DeviceListenerQuery.h"
#include "DeviceManager/FirstGeneration/ListenerEvents.h"
#include "DeviceManager/HidPipe/HidPipeDataEncode.h"
#include "DeviceManager/Interfaces/IDeviceEvents.h"
#include "DeviceManager/Interfaces/IDeviceListener.h"
#include "DeviceManager/Model/DeviceDecorator.h"

#include <list>
#include <mutex>
#include <string>

class IDevice;
class IHostCommand;

/// The call-control view of a first-generation device with a screen. Beside what every device listener does
/// it shows calls, presence and time on the device, and takes from it the name picked in its call log and the
/// keys dialled on its keypad.
class BaseDisplayDeviceListener : public IDeviceListenerDisposable,
                                  public IDisplayDeviceListener,
                                  public IDeviceEventsCallback,
                                  public IDeviceEventsExtCallback,
                                  public IBaseEventsCallback,
                                  public IHIDPipeEventsCallback,
                                  public IMobilePresenceEventsCallback,
                                  public IDialedKeyReceiver {
public:
    /// Subscribes to the device's events. The device owns this object; its events, host command and
    /// attributes outlive it. Throws DevMgrExc when the device has none of them.
    explicit BaseDisplayDeviceListener(IDevice* device);
    BaseDisplayDeviceListener(const BaseDisplayDeviceListener&) = delete;
    BaseDisplayDeviceListener& operator=(const BaseDisplayDeviceListener&) = delete;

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

    DMResult setLocale(uint32_t locale) override;
    DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) override;
    DMResult setDefaultSoftphone(DDSoftphoneID softphone) override;
    DMResult setDateTime(const DM_DateTime& dateTime) override;
    DMResult setDateTimeFormat(uint32_t format) override;
    DMResult setSoftphoneName(DDSoftphoneID softphone, const wchar_t* name) override;
    DMResult setMultiCallState(int32_t count, IDisplayDeviceCall** calls) override;
    DDSoftphoneID getSoftphoneID() override;
    const wchar_t* getMakeCallName() override;

    void onTalkButtonPressed(const DeviceEventArgs& args) override;
    void onButtonPressed(const DeviceEventArgs& args) override;
    void onMuteStateChanged(const DeviceEventArgs& args) override;
    void onAudioStateChanged(const DeviceEventArgs& args) override;
    void onFlashButtonPressed(const DeviceEventArgs& args) override;
    void onSmartButtonPressed(const DeviceEventArgs& args) override;
    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onHIDPipeEventReceived(const HIDPipeEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;
    void DialedKeyArrival(const uint32_t& key) override;

protected:
    ~BaseDisplayDeviceListener() override;

private:
    DMResult SetDeviceMute(bool mute);
    bool claimMakeCallName(); // false when no name was picked

    const DeviceDecorator m_device;
    IHostCommand* const m_hostCommand;
    HidPipeDataEncode m_encoder;
    IDeviceEvents* const m_deviceEvents;
    ListenerEvents m_events;
    DeviceListenerQuery m_query{this};

    std::mutex m_inCallMutex; // held over the device's command: the last state must reach the device last

    std::mutex m_makeCallMutex; // guards the three fields below
    DDSoftphoneID m_softphoneId = 0;
    std::wstring m_pendingMakeCallName;      // picked on the device, not yet claimed by the talk button
    std::list<std::wstring> m_makeCallNames; // callers keep a pointer to the text, so none of them goes

    DelayedMute m_mute;
};
