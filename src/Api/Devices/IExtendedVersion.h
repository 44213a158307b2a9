#pragma once

#include <cstdint>

/// The product id and version number that the device itself reports. Both are 0 until it has done so.
class IExtendedVersion {
public:
    virtual int32_t getProductId() const = 0;
    virtual int32_t getVersionNumber() const = 0;

protected:
    virtual ~IExtendedVersion() = default;
};
