#pragma once

#include "DeviceManager/FirstGeneration/DeviceEventsQuery.h"
#include "DeviceManager/FirstGeneration/HeadsetMixer.h"
#include "DeviceManager/Interfaces/DMEvent.h"
#include "Platform/Clock.h"

class IDevice;
class IHostCommand;
class UloCommand;

/// Decodes the reports of devices that `UloCommand` commands, and keeps that object up to date.
/// The device owns the object and outlives it; its host command exists before.
class UloEvent final : public IDeviceEventsDisposable {
public:
    explicit UloEvent(IDevice* device);

    void Release() override { delete this; }

    IDeviceEventsQuery* getQuery() override { return &m_query; }
    DMResult regCbDeviceEvents(IDeviceEventsCallback* cb) override { return m_deviceEvents.subscribe(cb); }
    DMResult unregCbDeviceEvents(IDeviceEventsCallback* cb) override {
        return m_deviceEvents.cancel_subscription(cb);
    }
    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    ~UloEvent() override = default;

    void talkPressed(UloCommand& command, bool audioOn);
    /// A change within a second after the last one is taken back on the device.
    void MuteChanged(UloCommand& command, bool mute);

    UloCommand* m_command = nullptr; ///< null when the device has another host command
    HeadsetMixer m_mixer;
    Platform::TimePoint m_lastMuteChange; ///< for the report thread only
    DMEvent<IDeviceEventsCallback> m_deviceEvents;
    DeviceEventsQuery m_query{this};
};
