#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

class IDevice;
class IDeviceAttributes;

/// The vendor usages (page 0xFFA0) in the feature reports of one device. Every operation asks the device.
///
/// A write changes one usage in a report that the device keeps, so it reads the report first and sends it
/// back whole. All objects of the process for the same device share one lock for that; reads take none. May
/// be used from any thread, also from the one that reads the device's input reports. The device outlives the
/// object and has its attributes before.
///
/// DM_RESULT_FAIL without attributes, DM_RESULT_NOT_SUPPORTED when no feature report carries the usage, else
/// the device's answer. A value handed in is written on success only. Exceptions pass.
class FeatureUsages {
public:
    explicit FeatureUsages(IDevice* device);

    DMResult readButton(uint16_t usage, bool& on) const;
    DMResult writeButton(uint16_t usage, bool on) const;
    DMResult readValue(uint16_t usage, uint32_t& value) const;
    DMResult writeValue(uint16_t usage, uint32_t value) const;
    DMResult readArray(uint16_t usage, std::vector<uint8_t>& bytes) const; ///< a value longer than 32 bits
    /// For values that several settings share: writes what `change` makes of the present value. Nothing is
    /// written when that cannot be read.
    DMResult changeValue(uint16_t usage, const std::function<uint32_t(uint32_t)>& change) const;

private:
    IDeviceAttributes* m_attributes = nullptr;
    const std::shared_ptr<std::recursive_mutex> m_writeMutex;
};
