#pragma once

#include "Api/Devices/IDisposable.h"

#include <cstdint>

class IConnectedDeviceInternal;
class IDevice;

/// Where a connected device is: the route to it through an attached device. Whoever receives an address from
/// an operation ends it with `Release`; one that comes with an event belongs to the event.
class IConnectedDeviceAddress : public IDisposable {
public:
    /// Compares the routes only, and ignores the attached device.
    virtual bool isEqual(IConnectedDeviceAddress* other) = 0;
    /// Returns whether `other` is this address or lies behind it.
    virtual bool contains(IConnectedDeviceAddress* other) = 0;
    virtual IConnectedDeviceAddress* clone() = 0;
    /// Returns whether the device was found by a search for the devices that were connected already.
    virtual bool fromEnumeration() = 0;
    /// Returns the attached device through which this address is reached: the one given to `setUsingDevice`,
    /// or else the one that found it. The caller does not own it.
    virtual IDevice* getOriginDevice() = 0;
    virtual IDevice* getUsingDevice() = 0;
    virtual void setUsingDevice(IDevice* device) = 0;
};

/// The operations that only the attached device's extension calls.
class IConnectedDeviceExternalAddress : public IConnectedDeviceAddress {
public:
    /// Opens the connection, which takes seconds, and returns a new device object that the caller owns.
    /// Returns null when the connection fails.
    virtual IConnectedDeviceInternal* createConnectedDevice() = 0;
    /// The port of the parent to which the device is connected.
    virtual uint8_t getUpStreamPort() = 0;
    /// Returns the parent's address. For a child of the attached device that is the root address.
    virtual IConnectedDeviceExternalAddress* getUpStreamParentAddress() = 0;
};
