#pragma once

#include <memory>
#include <string>

class IDevice;

/// Hands out shares of the call manager's devices: a device lives as long as somebody holds one. Implemented
/// by the call manager; reached by a dynamic cast from `ICallManager`. May be called from any thread, also
/// from a device's own callbacks; it never waits for a call command.
class IDeviceSource {
public:
    /// Returns the device with this path, or the active device for an empty path, or null when there is none.
    virtual std::shared_ptr<IDevice> shareDevice(const std::wstring& path) = 0;

protected:
    virtual ~IDeviceSource() = default;
};
