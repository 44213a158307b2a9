#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IConnectedDeviceAddress.h"
#include "Api/Devices/IConnectedDeviceCallback.h"
#include "Api/Devices/IConnectedDeviceSettings.h"

#include <cstdint>

/// A headset, a phone or a further adapter that is reached through an attached base or adapter. It belongs to
/// the extension of the attached device (`IDeviceExt`), which ends it when the device goes away; `Release`
/// ends it earlier. A getter whose value is not known yet asks the device and waits for the answer. The
/// getters may be called from any thread.
class IConnectedDevice : public IDisposable {
public:
    /// Returns 0 for a device without a product id, such as a phone.
    virtual int32_t getProductID() = 0;
    virtual int32_t getVendorID() = 0;
    /// Texts are written with a terminator. The getters return DM_RESULT_BUFFER_TOO_SMALL when a text does
    /// not fit.
    virtual DMResult getProductName(wchar_t* buffer, int length) = 0;
    virtual DMResult getSerialNumber(unsigned char* buffer, int length) = 0; ///< 16 raw bytes
    virtual DMResult getVersion(VersionType type, wchar_t* buffer, unsigned int length) = 0;
    virtual DMResult getManufacturerName(wchar_t* buffer, int length) = 0;
    virtual DMResult getModelID(unsigned short& id) = 0;

    /// The caller gives the settings back with `Release`.
    virtual DMResult getDeviceSettings(IConnectedDeviceSettings** out) = 0;

    virtual DMResult registerCallback(IConnectedDeviceCallback* listener) = 0;
    virtual DMResult unregisterCallback(IConnectedDeviceCallback* listener) = 0;

    virtual bool IsConnected() = 0;
    virtual bool IsMobilePhone() = 0;
    virtual bool IsHeadset() = 0;

    /// Returns a new object on every call, which the caller ends with `Release`.
    virtual IConnectedDeviceAddress* getAddress() = 0;
    /// The listeners of this device, for whoever decodes its events.
    virtual DMEvent<IConnectedDeviceCallback>& getConnectedDeviceEvents() = 0;
};

/// The operations that only the attached device's extension calls.
class IConnectedDeviceInternal : public IConnectedDevice {
public:
    /// Ends this device and those behind it, and removes them from the extension of `device`. With
    /// `stillInUse` the object stays alive for now, because its settings are in use. It does nothing when
    /// `device` is not its own attached device.
    virtual DMResult ReleaseInternal(IDevice* device, bool& stillInUse) = 0;
    /// Returns true when the port's technology cannot lead to a headset, a phone or an adapter.
    virtual bool ignorablePort(uint8_t port) = 0;
};
