#pragma once

#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/ReportCaps.h"

#include <cstdint>
#include <initializer_list>
#include <memory>

class IDeviceAttributes;

/// Whole reports of one device, and the usages of its input reports, on the vendor page of either generation.
/// It keeps no state and may be used from any thread. Without attributes every operation returns
/// DM_RESULT_FAIL. Exceptions pass through. Callers must not pass a negative length, or null data with a
/// length above 0.
class VendorReports {
public:
    using Report = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

    /// The codes that both generations understand in the command report, which carries usage 0x30.
    enum Command : uint8_t {
        SetPassword = 0x10,
        GetPassword = 0x11,
        SetBaseSerialNumber = 'Q',
        SetHeadsetSerialNumber = 'S',
    };

    /// The attributes are borrowed and may be null.
    VendorReports(IDeviceAttributes* attributes, uint16_t page) : m_attributes(attributes), m_page(page) {}

    /// Returns a new, empty report, or null.
    Report make(ReportType kind) const;
    /// Returns DM_RESULT_NOT_FOUND when no report of this kind carries the usage.
    DMResult getReportIdForUsage(uint16_t usage, ReportType kind, uint8_t& id) const;
    /// The size includes the report id. It is 0 when the device has no attributes.
    int32_t getOutputReportSize() const;

    /// Sends one output report of the full size: `head`, the data, then zeros. Returns DM_RESULT_FAIL, with
    /// nothing sent, when they do not fit.
    DMResult writeOutput(std::initializer_list<uint8_t> head, const uint8_t* data = nullptr,
                         int32_t length = 0) const;
    /// These send a command report under the id of the input report that brings the answer. The second form
    /// puts the length before the data. Without such a report they return DM_RESULT_NOT_SUPPORTED, with
    /// nothing sent.
    DMResult sendCommand(uint8_t code) const;
    DMResult sendCommand(uint8_t code, const uint8_t* data, int32_t length) const;
    /// Sends the caller's report, which begins with its id.
    DMResult writeRawData(const uint8_t* data, int32_t length) const;
    /// Reads the input report whose id and length are the first two bytes of `request`, and drops it.
    DMResult readRawData(const uint8_t* request, int32_t length) const;

    /// Looks into the latest input report that carries the usage; see `IDeviceUsage::ReadInput`.
    DMResult readInputButton(uint16_t usage, bool& on) const;
    /// Returns DM_RESULT_NOT_SUPPORTED when no report has the usage, and DM_RESULT_FAIL when the read fails.
    DMResult readInputValue(uint16_t usage, uint32_t& value) const;
    /// Reads a button or a value. Returns DM_RESULT_NOT_SUPPORTED when no report has it, DM_RESULT_FAIL when
    /// the report cannot be prepared, and DM_RESULT_DATA_NOT_AVAILABLE when it cannot be read.
    DMResult readInputData(uint16_t usage, uint32_t& value) const;

private:
    DMResult findAnswerReport(uint8_t& id) const;

    IDeviceAttributes* const m_attributes;
    const uint16_t m_page;
};
