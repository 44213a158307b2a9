#pragma once

#include "Api/Devices/IDisposable.h"

#include <cstdint>

class IConnectedDeviceInternal;
class IDevice;

/// Where a connected device is: the route to it through an attached device. Whoever receives an address from
/// an operation ends it with `Release`; one that comes with an event belongs to the event.
class IConnectedDeviceAddress : public IDisposable {
public:
    /// The same route; the attached device takes no part.
    virtual bool isEqual(IConnectedDeviceAddress* other) = 0;
    /// Whether `other` lies at or behind this one.
    virtual bool contains(IConnectedDeviceAddress* other) = 0;
    virtual IConnectedDeviceAddress* clone() = 0;
    /// Found while asking for the devices that were connected already.
    virtual bool fromEnumeration() = 0;
    /// The attached device through which it is reached (the using device when one is set); not owned.
    virtual IDevice* getOriginDevice() = 0;
    virtual IDevice* getUsingDevice() = 0;
    virtual void setUsingDevice(IDevice* device) = 0;
};

/// What the extension of the attached device needs of it.
class IConnectedDeviceExternalAddress : public IConnectedDeviceAddress {
public:
    /// A new device object, owned by the caller. It opens the connection first, which takes seconds; null
    /// when that fails.
    virtual IConnectedDeviceInternal* createConnectedDevice() = 0;
    /// The parent's port by which the device hangs on it.
    virtual uint8_t getUpStreamPort() = 0;
    /// The parent's address; null when it hangs on the attached device itself.
    virtual IConnectedDeviceExternalAddress* getUpStreamParentAddress() = 0;
};
