#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceUsage.h"
#include "DeviceManager/Common/DeviceEventsQuery.h"
#include "DeviceManager/Common/HeadsetMixer.h"
#include "DeviceManager/Common/UsageChanges.h"

#include <memory>
#include <optional>

class IDevice;
class IHostCommand;

/// What the decoders of small devices share. Their input reports are lists of active vendor usages, and the
/// family tells what each usage does when it becomes active or inactive; a family with other reports
/// overrides `setInputReport`.
///
/// Reports and events run on the device's report thread only, so the state needs no lock. The device owns the
/// object and outlives it.
class SimpleDeviceEvents : public IDeviceEventsDisposable {
public:
    explicit SimpleDeviceEvents(IDevice* device)
        : m_device(device), m_mixer(device), m_activeUsages(device) {}
    SimpleDeviceEvents(const SimpleDeviceEvents&) = delete;
    SimpleDeviceEvents& operator=(const SimpleDeviceEvents&) = delete;

    void Release() override { delete this; }
    IDeviceEventsQuery* getQuery() override { return &m_query; }
    DMResult regCbDeviceEvents(IDeviceEventsCallback* cb) override { return m_deviceEvents.subscribe(cb); }
    DMResult unregCbDeviceEvents(IDeviceEventsCallback* cb) override {
        return m_deviceEvents.cancel_subscription(cb);
    }
    DMResult setInputReport(const uint8_t* report, int32_t length) override;

protected:
    ~SimpleDeviceEvents() override = default;

    virtual void usageMade(USAGE) {}
    virtual void usageBroken(USAGE) {}

    void fireButton(HeadsetButton button);
    void fireAudioState(bool on);
    void fireMuteState(bool muted); ///< also fires a press of the mute button
    /// Returns nothing when the device does not answer.
    std::optional<bool> readMuteState() const;

    IHostCommand* hostCommand() const; ///< null when the device has none
    /// Returns the device's input reports, or null when it has no attributes.
    std::unique_ptr<IDeviceUsage, IDisposableDeleter> inputUsage() const;

    IDevice* const m_device;
    HeadsetMixer m_mixer;
    DMEvent<IDeviceEventsCallback> m_deviceEvents;

private:
    ActiveUsages m_activeUsages;
    DeviceEventsQuery m_query{this};
};
