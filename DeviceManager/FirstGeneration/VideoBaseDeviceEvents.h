#pragma once

#include "DeviceManager/FirstGeneration/DeviceEventsQuery.h"
#include "DeviceManager/Interfaces/DMEvent.h"
#include "DeviceManager/Interfaces/IDeviceUsage.h"

#include <vector>

class IDevice;

/// Decodes the input reports of a video device: each vendor button that is pressed is one button event, which
/// does not tell the button.
class VideoBaseDeviceEvents final : public IDeviceEventsDisposable {
public:
    /// The device owns this object and outlives it.
    explicit VideoBaseDeviceEvents(IDevice* device) : m_device(device) {}

    void Release() override { delete this; }

    IDeviceEventsQuery* getQuery() override { return &m_query; }
    DMResult regCbDeviceEvents(IDeviceEventsCallback* cb) override { return m_deviceEvents.subscribe(cb); }
    DMResult unregCbDeviceEvents(IDeviceEventsCallback* cb) override {
        return m_deviceEvents.cancel_subscription(cb);
    }
    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    ~VideoBaseDeviceEvents() override = default;

    IDevice* const m_device;
    std::vector<USAGE> m_previousUsages; ///< active in the last report; for the report thread only
    DMEvent<IDeviceEventsCallback> m_deviceEvents;
    DeviceEventsQuery m_query{this};
};
