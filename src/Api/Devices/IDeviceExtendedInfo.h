#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The identity of a device and its parts. `length` is the size of `buffer` on entry, and the length written
/// on return.
class IDeviceExtendedInfo {
public:
    virtual DMResult getProductSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setProductSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length) = 0;
    virtual DMResult getProductBuildCode(SerNumDevType type, uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setProductBuildCode(SerNumDevType type, const uint8_t* data, int32_t length) = 0;
    virtual DMResult getModelID(SerNumDevType type, int32_t& id) const = 0;
    virtual DMResult setSetID(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth) = 0;
    virtual DMResult getSetID(uint16_t& first, uint16_t& second, uint16_t& third, uint16_t& fourth) const = 0;
    virtual DMResult setSetIDWriteMode(bool on) = 0;
    virtual DMResult getSetIDWriteMode(bool& on) const = 0;
    virtual DMResult setBootloaderVersion(uint16_t major, uint16_t minor) = 0;
    virtual DMResult getBootloaderVersion(uint16_t& major, uint16_t& minor) const = 0;
    virtual DMResult getLanguageVersion(uint16_t& language, uint16_t& version) const = 0;
    /// `component` selects the part: 1 is the USB firmware, 2 the bootloader, 3 the tuning, 5 the tuning
    /// package and 6 the language. The device's answer may overwrite it.
    virtual DMResult getComponentVersion(uint8_t& component, uint16_t& version, uint16_t& second) const = 0;
    virtual DMResult getTeamsSKU(bool& value) const = 0;
    virtual DMResult getUSBTypeC(bool& value) const = 0;

protected:
    virtual ~IDeviceExtendedInfo() = default;
};
