#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// Firmware versions as the device reports them. A version that it does not report is absent.
struct DeviceFirmwareVersions {
    std::optional<std::wstring> usbFW;
    std::optional<std::wstring> baseFW;
    std::optional<std::wstring> headsetFW;
    std::optional<std::wstring> tuningFW;
};

struct ConnectedDeviceFirmwareVersion {
    std::optional<std::wstring> usbFW;
};

template <typename Firmware>
struct BaseDeviceInfo {
    int32_t productId = 0;
    std::wstring productName;
    Firmware firmware;
    std::wstring serialNumber;
};

/// A device that is reached through an attached one.
struct CachedConnectedDeviceInfo : BaseDeviceInfo<ConnectedDeviceFirmwareVersion> {};

/// An attached device with the devices behind it.
struct CachedDeviceInfo : BaseDeviceInfo<DeviceFirmwareVersions> {
    bool isCorded = false;
    std::map<uint64_t, CachedConnectedDeviceInfo> connectedDevices;
};

/// Names, serial numbers and versions of the attached devices, for services that must not wait for a busy
/// device. All operations may be called from any thread; they return copies and never fail.
class IDeviceCache {
public:
    virtual std::vector<CachedDeviceInfo> GetCachedDevicesInfo() const = 0;
    virtual std::optional<CachedDeviceInfo> GetCachedDevice(unsigned int productId) const = 0;
    /// Looks a device up by its exact path.
    virtual std::optional<CachedDeviceInfo> GetCachedDevice(const std::wstring& path) const = 0;
    virtual ~IDeviceCache() = default;
};
