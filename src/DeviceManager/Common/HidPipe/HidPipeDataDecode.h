#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceEvents.h"
#include "DeviceManager/Common/HidPipe/HidPipeFormat.h"

#include <cstdint>
#include <optional>
#include <vector>

/// Puts together the messages by which a display device tells the calls it knows of, and hands them to its
/// subscribers. Owned by the device's events object.
///
/// Reports are handed in on the device's report thread only; the callbacks come there too. A message that
/// misses a report is dropped, and so is a caller name that does not fit into one report.
class HidPipeDataDecode : public IMOCEventsExt {
public:
    /// Takes one input report of the HID pipe, its report id in byte 0.
    void setHidPipeInputReport(const uint8_t* report, int32_t length);

    DMResult regCbMOCEventsExt(IMOCEventsExtCallback* callback) override;
    DMResult unregCbMOCEventsExt(IMOCEventsExtCallback* callback) override;

private:
    void firstReport(const uint8_t* report, size_t length);
    void nextReport(const uint8_t* report, size_t length);
    void deliver(HIDPipeCommand message);

    std::optional<HIDPipeCommand> m_message; // the message that waits for further reports
    uint32_t m_sequence = 0;                 // the sequence number of that message's last report
    size_t m_total = 0;
    std::vector<uint8_t> m_payload;
    DMEvent<IMOCEventsExtCallback> m_callbacks;
};
