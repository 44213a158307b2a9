#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"
#include "Portico/Export.h"

#include <cstdint>
#include <memory>
#include <vector>

class IConnectedDevice;
class IConnectedDeviceAddress;
class IConnectedDeviceCallback;
class IConnectedDeviceExternalAddress;
class IConnectedDeviceInternal;
class IDevice;
struct ConnectedDeviceSettingsChangedEventArgs;

/// The devices connected behind a base, a dongle or an adapter, handed out one by one. They stay owned by the
/// device's extension; only the group is the caller's.
class IConnectedDeviceGroup : public IDisposable {
public:
    /// Returns the next device, or null after the last.
    virtual IConnectedDevice* getConnectedDevice() = 0;
    /// How many are still to be handed out.
    virtual int numDevices() = 0;
};

/// The base class of what `IDeviceManager::getDeviceExtension` returns. Cast it to one of the interfaces
/// below.
class IDeviceBaseExt {
public:
    virtual ~IDeviceBaseExt() = default;
};

/// The devices connected behind one attached device. Belongs to that device and ends with it.
/// All operations may be called from any thread.
class IDeviceExt : public IDeviceBaseExt {
public:
    /// Asks the device to report what is connected behind it; the answers come as `onConnected`.
    virtual DMResult getAllConnectedDevices() = 0;
    /// Hands out a group of the devices known so far. Stores null and returns DM_RESULT_NOT_FOUND when there
    /// are none.
    virtual DMResult getConnectedDevices(IConnectedDeviceGroup** out) = 0;
    /// Stores the device at this address, whose object is made on the first request. It stays owned by the
    /// extension.
    virtual DMResult getConnectedDevice(IConnectedDeviceAddress* address, IConnectedDevice** out) = 0;
    /// `onConnected` and `onDisconnected` come one at a time on one thread for the whole process. The event
    /// owns the address: clone it to keep it.
    virtual DMResult registerCallback(IConnectedDeviceCallback* listener) = 0;
    /// Waits for a running call of the listener on another thread.
    virtual DMResult unregisterCallback(IConnectedDeviceCallback* listener) = 0;
};

/// The operations that only the device object and the protocol layers call.
class IDeviceExtInternal : public IDeviceExt {
public:
    /// From now on connect and disconnect events are refused.
    virtual void PreRelease() = 0;
    /// Ends all connected devices. Returns true when the device object is still needed; the connect worker
    /// destroys it then.
    virtual bool Release() = 0;
    virtual DMResult getConnectedDeviceFromExternalAddress(IConnectedDeviceExternalAddress* address,
                                                           IConnectedDeviceInternal** out) = 0;
    /// Queues a connect or disconnect event. On success the event owns the address; otherwise the caller
    /// keeps it. Returns DM_RESULT_FAIL after `PreRelease`, DM_RESULT_ILLEGAL_ARGUMENT for a null address,
    /// and DM_RESULT_NOT_FOUND for the disconnect of an unknown device.
    virtual DMResult ConnectedDisconnectedDeviceEvent(IConnectedDeviceExternalAddress* address,
                                                      bool connected) = 0;
    /// Takes the device out of the list without releasing it.
    virtual DMResult RemoveConnectedDevice(IConnectedDeviceExternalAddress* address,
                                           IConnectedDeviceInternal** out) = 0;
    /// Takes out every device at or behind the address, and releases them when `release` is set.
    virtual DMResult RemoveConnectedDeviceSubtree(IConnectedDeviceExternalAddress* address, bool release) = 0;
    /// Notifies the listeners on the caller's thread.
    virtual DMResult ConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) = 0;
    virtual void InvokeCallbacks(bool connected, IConnectedDeviceAddress* address) = 0;
    virtual IDevice* getDevice() = 0;
    virtual DMResult getConnectedDeviceInternal(IConnectedDeviceAddress* address, IConnectedDevice** out,
                                                IDevice* device) = 0;
};

using BorrowedConnectedDevice = std::unique_ptr<IConnectedDevice, IDisposableNoOpDeleter>;

/// Asks for the devices connected behind `device`, waits up to 5 seconds until all have been announced, and
/// returns them. The list is empty when there are none. They stay owned by the device's extension.
TESSEL_API std::vector<BorrowedConnectedDevice> GetConnectedDevices(IDevice* device);
