#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceUsage.h"
#include "DeviceManager/Common/DeviceEventsQuery.h"
#include "DeviceManager/Common/HidPipe/HidPipeDataDecode.h"

#include <memory>
#include <optional>
#include <string>

class IDevice;
class IDeviceAttributes;

/// What the events objects of both generations have alike: the listener lists, and the reports that have the
/// same form on both vendor pages. Listeners may be registered from any thread.
class ReportDecoder : public IDeviceEventsDisposable,
                      public IDeviceEventsExt,
                      public IBaseEvents,
                      public IMobilePresenceEvents,
                      public IMOCEvents,
                      public IMOCEventsExt,
                      public IHIDPipeEvents,
                      public IAudioSenseEvents,
                      public IDFUEvents {
public:
    ReportDecoder(const ReportDecoder&) = delete;
    ReportDecoder& operator=(const ReportDecoder&) = delete;

    void Release() override { delete this; }
    IDeviceEventsQuery* getQuery() override { return &m_query; }

    DMResult regCbDeviceEvents(IDeviceEventsCallback* callback) override;
    DMResult unregCbDeviceEvents(IDeviceEventsCallback* callback) override;
    DMResult regCbDeviceEventsExt(IDeviceEventsExtCallback* callback) override;
    DMResult unregCbDeviceEventsExt(IDeviceEventsExtCallback* callback) override;
    DMResult regCbBaseEvents(IBaseEventsCallback* callback) override;
    DMResult unregCbBaseEvents(IBaseEventsCallback* callback) override;
    DMResult regCbMobilePresenceEvents(IMobilePresenceEventsCallback* callback) override;
    DMResult unregCbMobilePresenceEvents(IMobilePresenceEventsCallback* callback) override;
    DMResult regCbMOCEvents(IMOCEventsCallback* callback) override;
    DMResult unregCbMOCEvents(IMOCEventsCallback* callback) override;
    DMResult regCbAudioSenseEvents(IAudioSenseEventsCallback* callback) override;
    DMResult unregCbAudioSenseEvents(IAudioSenseEventsCallback* callback) override;
    DMResult regCbHIDPipeEvents(IHIDPipeEventsCallback* callback) override;
    DMResult unregCbHIDPipeEvents(IHIDPipeEventsCallback* callback) override;
    DMResult regCbMOCEventsExt(IMOCEventsExtCallback* callback) override;
    DMResult unregCbMOCEventsExt(IMOCEventsExtCallback* callback) override;
    DMResult registerCallback(IDFUEventsCallback* callback) override;
    DMResult unregisterCallback(IDFUEventsCallback* callback) override;

protected:
    using InputUsage = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

    /// The device owns this object and outlives it. `page` is the vendor page of its usages.
    ReportDecoder(IDevice* device, USAGE page);
    ~ReportDecoder() override = default;

    InputUsage inputUsage() const; ///< null when it cannot be made
    /// The id of the input report that carries this usage.
    std::optional<uint8_t> findReport(USAGE usage) const;
    /// Returns a data item of this report, or nothing when the report does not hold it.
    std::optional<uint32_t> readData(USAGE usage, const uint8_t* report, int32_t length) const;
    std::wstring devicePath() const;

    // These take whole reports, with the report id in byte 0, and read nothing beyond `length`.
    void dfuReportReceived(const uint8_t* report, int32_t length);
    /// Handles a command report whose code in byte 1 is not special to one generation: firmware-update data
    /// or a message of the HID pipe.
    void pipeReportReceived(const uint8_t* report, int32_t length);
    void ProcessMOCDisplayData(const uint8_t* report, int32_t length);

    /// Returns the state for the code in byte 1 of a call-state report, or 0 for an unknown code.
    static MOCState callState(uint8_t code);
    void callStateReported(uint8_t code, bool on);
    void RFLinkChanged(bool up);

    void fireButton(HeadsetButton button);
    void fireBase(BaseEventType type);
    void fireHeadsetState(HeadsetState state); ///< a record without texts

    IDevice* const m_device;
    IDeviceAttributes* m_attributes = nullptr;

    DMEvent<IDeviceEventsCallback> m_deviceEvents;
    DMEvent<IDeviceEventsExtCallback> m_deviceEventsExt;
    DMEvent<IBaseEventsCallback> m_baseEvents;
    DMEvent<IMobilePresenceEventsCallback> m_mobilePresence;
    DMEvent<IMOCEventsCallback> m_mocEvents;
    DMEvent<IAudioSenseEventsCallback> m_audioSense;
    DMEvent<IHIDPipeEventsCallback> m_hidPipeEvents;
    DMEvent<IDFUEventsCallback> m_dfuEvents;

private:
    void hidPipeReportReceived(const uint8_t* report, int32_t length);

    const USAGE m_page;
    HidPipeDataDecode m_hidPipeDecoder;
    DeviceEventsQuery m_query{this};
};
