#pragma once

#include "Api/Devices/ICapabilities.h"
#include "Api/Devices/ReportCaps.h"

#include <cstdint>

class IDeviceUsage;

/// What the report descriptor of a device declares. Belongs to the device and lives as long as it; may be
/// read from any thread. Operations without a page argument use `kVendorPage`, unless noted otherwise.
class IDeviceAttributes {
public:
    virtual const DeviceCaps* GetDeviceCaps() const = 0;
    virtual ICapabilities* GetInputCaps() = 0;
    virtual ICapabilities* GetOutputCaps() = 0;
    virtual ICapabilities* GetFeatureCaps() = 0;

    /// The pause in milliseconds that the device needs after a report. Every `IDeviceUsage` uses the value
    /// that was set when it was made.
    virtual int GetDelayTime() const = 0;
    virtual void SetDelayTime(int milliseconds) = 0;

    /// Whether any report has the usage. The form without a page uses the device's own page, and only when
    /// that is one of the two vendor pages (0xFFA0 or 0xFFA2).
    virtual bool HasUsage(uint16_t usage) const = 0;
    virtual bool HasUsage(uint16_t page, uint16_t usage) const = 0;
    virtual bool HasBtnUsage(uint16_t usage, ReportType type) const = 0;
    virtual bool HasValUsage(uint16_t usage, ReportType type) const = 0;
    virtual bool HasBtnUsage(uint16_t page, uint16_t usage, ReportType type) const = 0;
    virtual bool HasValUsage(uint16_t page, uint16_t usage, ReportType type) const = 0;

    /// Returns a new object, or null when it cannot be made. The caller ends it with `Release` before the
    /// device is destroyed.
    virtual IDeviceUsage* GetDeviceUsage(ReportType type) = 0;

    /// Whether the device declares this feature usage as unchangeable.
    virtual bool IsConstant(uint16_t usage) const = 0;
    /// Returns the size in bytes of the report that holds this value array, report id included, or 0xFFFF
    /// when there is no such report.
    virtual uint16_t GetReportBufferSizeForUsage(uint16_t page, uint16_t usage, ReportType type) const = 0;

protected:
    ~IDeviceAttributes() = default;
};
