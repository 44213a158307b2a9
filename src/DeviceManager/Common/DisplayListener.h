#pragma once

#include "Api/Devices/DeviceDecorator.h"
#include "DeviceManager/Common/HidPipe/HidPipeDataEncode.h"
#include "DeviceManager/Common/HostCommandListener.h"

#include <list>
#include <mutex>
#include <string>

/// The call-control view of a device with a screen, of either generation. Beside what every device listener
/// does it shows calls, presence and time on the device, and takes from it the name picked in its call log
/// and the keys dialled on its keypad.
class DisplayListener : public HostCommandListener,
                        public IDisplayDeviceListener,
                        public IBaseEventsCallback,
                        public IHIDPipeEventsCallback,
                        public IMobilePresenceEventsCallback,
                        public IDialedKeyReceiver {
public:
    DMResult getDeskrest(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDeskrest(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDefaultLine(LineType& line) const override;
    DMResult setDefaultLine(LineType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult inCall(bool active) override;

    DMResult setLocale(uint32_t locale) override;
    DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) override;
    DMResult setDefaultSoftphone(DDSoftphoneID softphone) override;
    DMResult setDateTime(const DM_DateTime& dateTime) override;
    DMResult setDateTimeFormat(uint32_t format) override;
    DMResult setSoftphoneName(DDSoftphoneID softphone, const wchar_t* name) override;
    DMResult setMultiCallState(int32_t count, IDisplayDeviceCall** calls) override;
    DDSoftphoneID getSoftphoneID() override;
    const wchar_t* getMakeCallName() override;

    void onButtonPressed(const DeviceEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onHIDPipeEventReceived(const HIDPipeEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;
    void DialedKeyArrival(const uint32_t& key) override;

protected:
    /// The device owns this object; its events, host command and attributes outlive it. Throws DevMgrExc when
    /// the device has none of them. `page` is the vendor page of its HID pipe.
    DisplayListener(IDevice* device, uint16_t page);

    /// The derived class calls it last in its constructor.
    void subscribe();
    void unsubscribe() override;

    const DeviceDecorator m_device;

private:
    bool claimMakeCallName(); // false when no name was picked

    HidPipeDataEncode m_encoder;

    std::mutex m_inCallMutex; // held over the device's command: the last state must reach the device last

    std::mutex m_makeCallMutex; // guards the three fields below
    DDSoftphoneID m_softphoneId = 0;
    std::wstring m_pendingMakeCallName;      // picked on the device, not yet claimed by the talk button
    std::list<std::wstring> m_makeCallNames; // never shrinks, because callers keep pointers to the texts
};
