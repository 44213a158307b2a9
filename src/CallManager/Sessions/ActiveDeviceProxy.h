#pragma once

#include "Api/Devices/IDevice.h"

#include <memory>
#include <mutex>
#include <string>

class ICallManager;

/// A stand-in for a device. It passes each call on to the device that the call manager has under the proxy's
/// path at that moment, or to the active device for an empty path. When there is no such device it answers
/// like a NullDevice.
///
/// What a device hands out (host command, listener …) stays valid until a later call reaches another device
/// or the proxy is released. May be used from any thread.
class ActiveDeviceProxy : public IDevice {
public:
    /// `callManager` is not owned and may be null; so may `path`.
    ActiveDeviceProxy(ICallManager* callManager, const wchar_t* path);

    void Release() override;
    int32_t getProductID() override;
    int32_t getVendorID() override;
    int32_t getVersionNumber() override;
    DMResult getDevicePath(wchar_t* buffer, int length) override;
    DMResult getInternalName(wchar_t* buffer, int length) override;
    DMResult getProductName(wchar_t* buffer, int length) override;
    DMResult getManufacturerName(wchar_t* buffer, int length) override;
    DMResult getSerialNumber(wchar_t* buffer, int length) override;
    bool isAttached() override;
    bool attach() override;
    bool detach() override;
    bool isSupported(unsigned short usage) override;
    DMResult getDeviceAttributes(IDeviceAttributes** out) override;
    DMResult getHostCommand(IHostCommand** out) override;
    DMResult getDeviceEvents(IDeviceEvents** out) override;
    DMResult getDeviceListener(IDeviceListener** out) override;
    DMResult setOption(DeviceOption option, int value) override;
    DMResult getOption(DeviceOption option, int* value, short size, short* count) override;
    DMResult registerCallback(IDeviceCallback* listener) override;
    DMResult unregisterCallback(IDeviceCallback* listener) override;
    DMResult getDeviceType(unsigned int* count, DeviceType* types) override;
    IDeviceManager* getDeviceManager() override;

private:
    std::shared_ptr<IDevice> resolve(); ///< never null

    const std::wstring m_path;
    ICallManager* const m_callManager;
    std::mutex m_mutex;
    std::shared_ptr<IDevice> m_device; ///< the one reached last
};
