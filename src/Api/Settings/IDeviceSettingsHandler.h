#pragma once

#include "Api/Settings/DeviceSettingDefs.h"

#include <memory>
#include <string>
#include <vector>

class IConnectedDevice;

/// Hears which device's settings have been written or restored, on the thread that did it.
class IDeviceSettingsStatusListener {
public:
    /// For a child, `devicePath` is that of the attached device that carries it.
    virtual void DeviceSettingsChanged(PID_T productId, const wchar_t* serialNumber,
                                       std::wstring devicePath) = 0;

protected:
    ~IDeviceSettingsStatusListener() = default;
};

/// What the cloud connectors need of the settings coordinator. It may be called from any thread except one
/// that delivers device events.
class IDeviceSettingsHandler {
public:
    /// Reads all settings that the device has. When `device` is null, it reads the child with this product id
    /// if one is known, or else the attached device. The list is empty when there is no such device.
    virtual std::vector<DevSettingDataLockable>
    GetDeviceSettings(PID_T productId, std::shared_ptr<IConnectedDevice> device) = 0;

    /// Replaces the one status listener, which is not owned; null removes it. Waits for the calls of the old
    /// one that run on other threads, so never call it under a lock that the listener takes.
    virtual void SetDevSettStatusListener(IDeviceSettingsStatusListener* listener) = 0;

protected:
    ~IDeviceSettingsHandler() = default;
};
