#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDevice.h"

#include <string>

class IDeviceAttributes;
class IDeviceEvents;
class IDeviceListener;
class IHostCommand;

/// A convenience wrapper for an `IDevice`: it returns texts by value and throws where an object is missing.
/// It does not own the device, which must not be null and must outlive it.
class DeviceDecorator {
public:
    explicit DeviceDecorator(IDevice* device) : m_device(device) {}
    virtual ~DeviceDecorator() = default;

    /// The texts are empty when the device fails.
    std::wstring getDevicePath() const;
    std::wstring getProductName() const;
    std::wstring getManufacturerName() const;
    std::wstring getSerialNumber() const; ///< of its USB interface
    /// Returns the 16-byte ("quell") serial number of the base or the headset as 32 lower-case hexadecimal
    /// digits, or an empty text when there is none. It asks the device and waits up to 300 ms.
    std::wstring getSerialNumberExt(SerNumDevType type) const;

    /// The device owns these objects. The getters throw DevMgrExc when it does not hand them out.
    IHostCommand* getHostCommand() const;
    IDeviceEvents* getDeviceEvents() const;
    IDeviceListener* getDeviceListener() const;
    IDeviceAttributes* getDeviceAttributes() const;

    BatteryLevel getBatteryLevel() const; ///< BATTERY_LEVEL_EMPTY when unknown
    /// Returns DM_RESULT_DATA_NOT_AVAILABLE when the device has no battery information. `talkTime` is in
    /// minutes.
    DMResult getBatteryInfo(BTBatteryStatus& status, int& talkTime, BTChargingStatus& charging) const;
    DMResult getBatteryInfo(BTBatteryStatus& status, int& talkTime, BTChargingStatus& charging,
                            BatteryLevel* level, int* levelIndex, int* levelCount) const;

    IDevice* device() const { return m_device; }

private:
    IDevice* m_device;
};
