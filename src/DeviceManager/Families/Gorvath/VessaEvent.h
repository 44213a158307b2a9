#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceUsage.h"
#include "DeviceManager/Common/AnswerAfterReport.h"
#include "DeviceManager/Common/DeviceEventsQuery.h"
#include "DeviceManager/Common/HeadsetMixer.h"
#include "DeviceManager/Common/UsageChanges.h"
#include "DeviceManager/Families/Gorvath/IVessaEvents.h"

#include <cstdint>
#include <memory>

class IDevice;
class IDeviceAttributes;
class IHostCommand;

/// Decodes the input reports of a wireless DECT base with its cordless headset into events.
///
/// Input reports 3, 5, 6 and 7 have a structure of their own; every other one is a list of active vendor
/// usages, which is compared with the last list of the same id.
class VessaEvent : public IDeviceEventsDisposable,
                   public IVessaEvents,
                   public IDeviceEventsExt,
                   public IMOCEvents,
                   public IAudioSenseEvents,
                   public IBaseEvents {
public:
    /// The device owns this object and outlives it; its attributes exist before.
    explicit VessaEvent(IDevice* device);
    VessaEvent(const VessaEvent&) = delete;
    VessaEvent& operator=(const VessaEvent&) = delete;

    void Release() override { delete this; }

    IDeviceEventsQuery* getQuery() override { return &m_query; }
    DMResult regCbDeviceEvents(IDeviceEventsCallback* callback) override;
    DMResult unregCbDeviceEvents(IDeviceEventsCallback* callback) override;
    DMResult setInputReport(const uint8_t* report, int32_t length) override;
    DMResult regCbDeviceEventsExt(IDeviceEventsExtCallback* callback) override;
    DMResult unregCbDeviceEventsExt(IDeviceEventsExtCallback* callback) override;
    DMResult regCbVessaEvents(IVessaEventsCallback* callback) override;
    DMResult unregCbVessaEvents(IVessaEventsCallback* callback) override;
    DMResult regCbMOCEvents(IMOCEventsCallback* callback) override;
    DMResult unregCbMOCEvents(IMOCEventsCallback* callback) override;
    DMResult regCbAudioSenseEvents(IAudioSenseEventsCallback* callback) override;
    DMResult unregCbAudioSenseEvents(IAudioSenseEventsCallback* callback) override;
    /// Of the events of a base, these callbacks get only the settings password and the feature lock.
    DMResult regCbBaseEvents(IBaseEventsCallback* callback) override;
    DMResult unregCbBaseEvents(IBaseEventsCallback* callback) override;

private:
    /// One input report while it is decoded.
    struct Report {
        IDeviceUsage& input;
        const uint8_t* bytes;
        int32_t length;

        /// Reads a usage of this report. Stores 0 for a usage that the device does not have. Returns false
        /// when the report is too short for the usage.
        bool read(USAGE usage, uint32_t& value) const;
        bool isOn(USAGE usage) const;
    };
    struct UsageTables;
    /// What each press of the mute button makes the decoder ask, besides the mute state.
    struct Answers {
        AnswerAfterReport<int32_t> callMute;
        AnswerAfterReport<bool> isLinkOpen;
    };

    ~VessaEvent() override;

    bool handle_ReportID(const Report& report);
    void SettingsReceived(const Report& report);
    void PasswordReceived(const Report& report);
    void FeatureLockReceived(const Report& report);
    void VersionReceived(const Report& report);
    void MOCReceived(const Report& report);
    void DeviceStateReceived(const Report& report);

    /// Runs only while the device has a host command.
    void process_Events(const UsageChanges& changes, const Report& report);
    void BatteryLevelChanged();
    void ConferenceChanged();
    void CallMuteChanged();
    void DECTModeChanged();
    void MuteChanged();
    void RFLinkChanged(bool up);
    void MOCWindowsSpeakerChanged();
    void MOCWindowsMicrophoneChanged(bool on);

    void fireButton(HeadsetButton button);
    void fireBase(const VessaBaseEventArgs& args);
    void fireHeadsetState(HeadsetState state);
    /// Fires the event with all call flags that the device has set.
    void fireMOCStates(void (IMOCEventsCallback::*event)(const MOCEventArgs&));

    IHostCommand* hostCommand() const; ///< null when the device has none

    IDevice* const m_device;
    IDeviceAttributes* m_attributes = nullptr;
    const std::shared_ptr<Answers> m_answers;
    HeadsetMixer m_mixer;
    DMEvent<IDeviceEventsCallback> m_deviceEvents;
    DMEvent<IDeviceEventsExtCallback> m_deviceEventsExt;
    DMEvent<IVessaEventsCallback> m_vessaEvents;
    DMEvent<IMOCEventsCallback> m_mocEvents;
    DMEvent<IAudioSenseEventsCallback> m_audioSense;
    DMEvent<IBaseEventsCallback> m_baseEvents;
    ActiveUsages m_activeUsages;
    DeviceEventsQuery m_query{this};
};
