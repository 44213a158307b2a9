#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/ReportCaps.h"
#include "DeviceManager/Common/DeviceMute.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class IDevice;
class IDeviceAttributes;
class IDeviceUsage;

/// The usages of one vendor page in the feature reports of one device. Every operation asks the device.
///
/// A write changes one usage in a report that the device keeps, so it reads the report first and sends it
/// back whole, as a `DeviceMute::Report`, with what was written just now; reads take no lock. May be used
/// from any thread, also from the one that reads the device's input reports. The device outlives the object,
/// and must have its attributes when the object is made.
///
/// The operations return DM_RESULT_FAIL without attributes, DM_RESULT_NOT_SUPPORTED when no feature report
/// carries the usage, and otherwise the result of the request. Output parameters are written on success only.
/// Exceptions pass through.
class FeatureUsages {
public:
    explicit FeatureUsages(IDevice* device, uint16_t page = kVendorPage);

    DMResult readButton(uint16_t usage, bool& on) const;
    DMResult writeButton(uint16_t usage, bool on) const;
    DMResult readValue(uint16_t usage, uint32_t& value) const;
    DMResult writeValue(uint16_t usage, uint32_t value) const;
    DMResult readArray(uint16_t usage, std::vector<uint8_t>& bytes) const; ///< a value longer than 32 bits
    /// For values that several settings share: writes what `change` makes of the present value. Nothing is
    /// written when that cannot be read.
    DMResult changeValue(uint16_t usage, const std::function<uint32_t(uint32_t)>& change) const;
    /// Writes the report back as the device has it.
    DMResult repeat(uint16_t usage) const;
    /// Keeps other writes away, for a value that is read here and written back through another report.
    [[nodiscard]] DeviceMute::Report lock() const { return {*m_mute, false}; }

private:
    class RecentWrites;

    DMResult write(uint16_t usage, const std::function<DMResult(IDeviceUsage&)>& change) const;
    bool liesBesideMute(uint16_t usage) const;

    const uint16_t m_page;
    IDeviceAttributes* m_attributes = nullptr;
    const std::shared_ptr<DeviceMute> m_mute;
    const std::shared_ptr<RecentWrites> m_recentWrites; ///< used only while a `DeviceMute::Report` is held
};
