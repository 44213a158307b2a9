#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"
#include "Api/Devices/ReportCaps.h"

#include <cstdint>

/// The button and value capabilities of one report kind, in the order of the report descriptor.
class ICapabilities : public IDisposable {
public:
    virtual void AddButtonCap(const ButtonCap& cap) = 0;
    virtual void AddValueCap(const ValueCap& cap) = 0;
    /// These return the first capability of this usage, or null when there is none. `GetValueUsage` skips
    /// capabilities that describe a range of usages.
    virtual const ButtonCap* GetButtonUsage(uint16_t page, uint16_t usage) const = 0;
    virtual const ValueCap* GetValueUsage(uint16_t page, uint16_t usage) const = 0;
    virtual DMResult GetButtonCaps(const ButtonCap** out, unsigned int* count) const = 0;
    virtual DMResult GetValueCaps(const ValueCap** out, unsigned int* count) const = 0;
    virtual unsigned GetButtonCapsCount() const = 0;
    virtual unsigned GetValueCapsCount() const = 0;
};
