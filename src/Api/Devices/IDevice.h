#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"

#include <cstdint>

class IDeviceAttributes;
class IDeviceCallback;
class IDeviceEvents;
class IDeviceListener;
class IDeviceManager;
class IHostCommand;

/// Ids of `IDevice::setOption`; devices support none so far.
enum DeviceOption : int32_t {};

/// One attached device. The device manager makes a new object for every caller, who ends it with `Release`.
/// The identity may be read on any thread; only the owner calls `attach`, `detach` and `Release`.
///
/// Texts are written, with a terminator, into a buffer of `length` characters. When a text does not fit, the
/// getter returns DM_RESULT_BUFFER_TOO_SMALL and leaves the buffer unchanged. It returns
/// DM_RESULT_ILLEGAL_ARGUMENT for a negative length and DM_RESULT_FAIL for a null buffer.
class IDevice : public IDisposable {
public:
    enum DeviceType : int32_t {
        DEVICE_BT_HEADSET = 0,
        DEVICE_CORDED = 2,
    };

    /// These return the 16-bit USB ids, or -1 when there is no device.
    virtual int32_t getProductID() = 0;
    virtual int32_t getVendorID() = 0;
    virtual int32_t getVersionNumber() = 0;

    virtual DMResult getDevicePath(wchar_t* buffer, int length) = 0;
    /// The name of the device's family, as the installed-devices file gives it.
    virtual DMResult getInternalName(wchar_t* buffer, int length) = 0;
    virtual DMResult getProductName(wchar_t* buffer, int length) = 0;
    virtual DMResult getManufacturerName(wchar_t* buffer, int length) = 0;
    virtual DMResult getSerialNumber(wchar_t* buffer, int length) = 0;

    virtual bool isAttached() = 0;
    /// Starts the delivery of input reports. Returns false when that fails, and also when the device is
    /// attached already.
    virtual bool attach() = 0;
    /// Stops the delivery of input reports and waits for a listener that is running, so never call it under a
    /// lock that a listener takes.
    virtual bool detach() = 0;

    /// Whether the device declares this usage on its own vendor page (0xFFA0 or 0xFFA2).
    virtual bool isSupported(unsigned short usage) = 0;

    /// These four objects belong to the device and live as long as it. For one that the device lacks, the
    /// getter stores null and still returns DM_RESULT_SUCCESS. It returns DM_RESULT_ILLEGAL_ARGUMENT for a
    /// null `out`.
    virtual DMResult getDeviceAttributes(IDeviceAttributes** out) = 0;
    virtual DMResult getHostCommand(IHostCommand** out) = 0;
    virtual DMResult getDeviceEvents(IDeviceEvents** out) = 0;
    virtual DMResult getDeviceListener(IDeviceListener** out) = 0;

    virtual DMResult setOption(DeviceOption option, int value) = 0;
    virtual DMResult getOption(DeviceOption option, int* value, short size, short* count) = 0;

    /// Adds a listener for raw input reports, which the device does not own. Returns DM_RESULT_FAIL when it
    /// is registered already, and DM_RESULT_ILLEGAL_ARGUMENT for null.
    virtual DMResult registerCallback(IDeviceCallback* listener) = 0;
    /// Returns DM_RESULT_NOT_FOUND when the listener is not registered. Waits for a running call of the
    /// listener on another thread.
    virtual DMResult unregisterCallback(IDeviceCallback* listener) = 0;

    /// Writes the types that apply into `types`, which has room for `*count`. Returns
    /// DM_RESULT_BUFFER_TOO_SMALL when they do not fit. Entries that are not needed keep what they held.
    virtual DMResult getDeviceType(unsigned int* count, DeviceType* types) = 0;

    virtual IDeviceManager* getDeviceManager() = 0;
};
