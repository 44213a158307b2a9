#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDisplayDeviceCall.h"
#include "DeviceManager/Common/HidPipe/HidPipeFormat.h"

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

class IDeviceSettings;

/// Writes display messages to one device with a screen, over HID reports. May be used from any thread: the
/// reports of two messages never mix.
///
/// Every operation returns the result of the first report that could not be written, or DM_RESULT_SUCCESS.
/// Nothing is repeated; the device then sees a message that stops early.
class HidPipeDataEncode {
public:
    /// `settings` is the device's host command, which outlives this object; without it every operation
    /// returns DM_RESULT_NOT_SUPPORTED. `reportSize` counts the report id.
    HidPipeDataEncode(IDeviceSettings* settings, int32_t reportSize, uint8_t reportId);

    DMResult SetLocale(int32_t locale);
    DMResult SetDateTime(const DM_DateTime& dateTime);
    DMResult SetPresence(DDSoftphoneID softphone, DDPresence presence);
    DMResult SetDefaultSoftphone(DDSoftphoneID softphone);
    DMResult SetDateTimeFormat(uint32_t format); ///< always sends the built-in pattern
    DMResult SetSoftphoneName(DDSoftphoneID softphone, const std::wstring& name);
    /// Sends the states of all calls, then their names. Nothing else is sent in between.
    DMResult SetMultiCallState(int32_t count, IDisplayDeviceCall** calls);
    /// Returns DM_RESULT_ILLEGAL_ARGUMENT for more than 65535 bytes.
    DMResult SetDfuData(const uint8_t* data, unsigned long length);

private:
    using Bytes = std::vector<uint8_t>;

    DMResult send(HIDPipeCommand command, const Bytes& payload);
    // The caller of these holds m_mutex.
    DMResult sendmsg(HIDPipeCommand command, const Bytes& payload);
    DMResult SendCallerName(IDisplayDeviceCall* call);
    DMResult SendFriendlyName(IDisplayDeviceCall* call);

    IDeviceSettings* const m_settings;
    const int32_t m_reportSize;
    const uint8_t m_reportId;
    std::mutex m_mutex; // one message at a time
};
