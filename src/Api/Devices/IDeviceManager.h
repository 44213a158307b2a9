#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"
#include "Portico/Export.h"

#include <cstdint>
#include <memory>

class IDevice;
class IDeviceBaseExt;

using eVendorID = uint16_t;
using eProductID = uint16_t;

/// The vendors whose devices are served.
constexpr eVendorID kCorvexVendorId = 0x047F;
constexpr eVendorID kOrvanecomVendorId = 0x095D;
constexpr eVendorID kDellVendorId = 0x413C;

/// Ids of `IDeviceManager::setOption`; the device manager supports none so far.
enum DMOption : int32_t {};

/// An audio device of another maker. Longer texts are cut to 255 characters.
struct NonCvxDeviceArgs {
    wchar_t idText[256] = {};
    wchar_t nameText[256] = {};
    uint32_t productId = 0;
    uint32_t vendorId = 0;
};

/// Holds a device object that came from a look-up or an arrival, and releases it.
using OwnedDevice = std::unique_ptr<IDevice, IDisposableDeleter>;

/// Devices found by one look-up, handed out one by one. Not for use by several threads.
class IDeviceGroup : public IDisposable {
public:
    /// Returns the next device, which the caller then owns and ends with `Release`, or null after the last.
    virtual IDevice* getDevice() = 0;
    /// How many are still to be handed out. `Release` of the group releases these.
    virtual int32_t numDevices() = 0;
};

/// Receives the arrival and removal of devices. The callbacks run on the device manager's notification
/// thread, or on the thread that calls `IDeviceManagerInternal::cancelAPB`. Keep them short. Never call an
/// accessor of the runtime, such as `getConfigManager`, from them: the shutdown waits for a running callback.
class IDeviceManagerCallback {
public:
    /// The receiver owns `device` and ends it with `Release`; every listener gets an object of its own.
    virtual void onDeviceAdded(IDevice* device, const wchar_t* path) = 0;
    /// Is called for every HID device that is removed, even one whose arrival was never announced.
    virtual void onDeviceRemoved(const wchar_t* path) = 0;
    virtual void onSystemSuspending() = 0;
    virtual void onSystemResuming() = 0;

protected:
    virtual ~IDeviceManagerCallback() = default;
};

/// Receives the events of raw USB devices, which have no device object, and of other makers' audio devices.
class IGenericDeviceCallback {
public:
    virtual void onGenericDeviceAdded(IDevice* device, const wchar_t* path) = 0;
    virtual void onGenericDeviceRemoved(const wchar_t* path) = 0;
    virtual void onGenericSystemSuspending() = 0;
    virtual void onGenericSystemResuming() = 0;
    virtual void onNonCvxDeviceAdded(NonCvxDeviceArgs args) = 0;
    virtual void onNonCvxDeviceRemoved(NonCvxDeviceArgs args) = 0;

protected:
    virtual ~IGenericDeviceCallback() = default;
};

/// Gives access to the attached devices. All operations may be called from any thread. A look-up builds a new
/// device object on the caller's thread, which may take as long as the device needs to answer. The caller
/// owns every `IDevice` and `IDeviceGroup` that it receives, and ends it with `Release`.
class IDeviceManager : public IDisposable {
public:
    /// Finds the first attached device with these ids. Stores null and returns DM_RESULT_NOT_FOUND when there
    /// is none. Returns DM_RESULT_ILLEGAL_ARGUMENT for a null `out`.
    virtual DMResult getDevice(eVendorID vendorId, eProductID productId, IDevice** out) = 0;
    virtual DMResult getDevice(eVendorID vendorId, IDevice** out) = 0;
    /// Stores null and returns DM_RESULT_FAIL when the device cannot be opened or is not supported. Returns
    /// DM_RESULT_ILLEGAL_ARGUMENT for a null argument.
    virtual DMResult getDevice(const wchar_t* path, IDevice** out) = 0;

    /// Finds the devices of all served vendors.
    virtual DMResult getDevices(IDeviceGroup** out) = 0;
    /// Finds the devices with this top-level usage page, of any vendor and whether they are supported or not.
    virtual DMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** out) = 0;
    /// Finds the devices of this vendor. Those of Orvanecom and Dell are always included.
    virtual DMResult getDevices(eVendorID vendorId, IDeviceGroup** out) = 0;
    virtual DMResult getDevices(eVendorID vendorId, eProductID productId, IDeviceGroup** out) = 0;

    virtual DMResult setOption(DMOption option, int32_t value) = 0;
    virtual DMResult getOption(DMOption option, int32_t* value, int16_t size, int16_t* count) = 0;

    /// Returns DM_RESULT_FAIL for a null listener or one that is registered already. The listener is not
    /// owned.
    virtual DMResult registerCallback(IDeviceManagerCallback* listener) = 0;
    /// Returns DM_RESULT_FAIL for a listener that is not registered. It waits for a call of the listener that
    /// runs on another thread, so never call it under a lock that the listener takes.
    virtual DMResult unregisterCallback(IDeviceManagerCallback* listener) = 0;
    virtual DMResult registerCallback(IGenericDeviceCallback* listener) = 0;
    virtual DMResult unregisterCallback(IGenericDeviceCallback* listener) = 0;

    /// With the filter off, look-ups find devices that are not supported too. Firmware updates need that for
    /// a while. Such devices are never announced to listeners.
    virtual DMResult setDeviceFilterEnabled(bool enabled) = 0;
    virtual bool getDeviceFilterEnabled() = 0;

    /// Returns the object that keeps the devices connected behind `device`; it implements `IDeviceExt` and
    /// `IDeviceExtInternal`. It belongs to the device and is made on the first request, whatever `create`
    /// says. Returns null for a null device.
    virtual IDeviceBaseExt* getDeviceExtension(IDevice* device, bool create) = 0;
};

/// What firmware updates and the framework itself need beyond `IDeviceManager`. The same object implements
/// both.
class IDeviceManagerInternal {
public:
    /// An attached device in its bootloader, with the products whose firmware may bring it back.
    struct NonOperDevice {
        uint16_t vendorId = 0; ///< 0 when there is no such device
        uint16_t productId = 0;
        wchar_t serialNumber[65] = {};
        wchar_t devicePath[261] = {};
        uint16_t candidateCount = 0;
        uint16_t candidateProductIds[65] = {};
    };

    /// Writes at most `maxCount` records to `devices` and their number to `count`. Returns
    /// DM_RESULT_ILLEGAL_ARGUMENT when either pointer is null.
    virtual DMResult getNonOperDeviceInfo(int32_t maxCount, int32_t* count, NonOperDevice* devices) = 0;

    /// Writes the version of the library that holds the product's handlers, or "0" when there is no such
    /// library or it carries no version. Returns DM_RESULT_NOT_FOUND for a product without an entry in the
    /// installed-devices file.
    virtual DMResult GetHandlerVersion(eProductID productId, int32_t size, char* version) = 0;
    /// Unloads the library that holds the product's handlers. Returns DM_RESULT_FAIL while objects of that
    /// library are alive.
    virtual DMResult UnloadHandler(eProductID productId) = 0;

    /// From now on arrivals of this device are kept back instead of announced. An empty or null serial number
    /// stands for every device of the product. Always succeeds.
    virtual DMResult issueAPB(int32_t productId, const wchar_t* serialNumber) = 0;
    /// Stops keeping arrivals back. Those of devices that are still attached are announced on the caller's
    /// thread. It always succeeds.
    virtual DMResult cancelAPB(int32_t productId, const wchar_t* serialNumber) = 0;

    /// Stores the other makers' audio devices as an array that the caller frees with `delete[]`. `devices`
    /// stays untouched when there are none. Returns DM_RESULT_FAIL when they cannot be listed.
    virtual DMResult getNonCvxDevices(NonCvxDeviceArgs** devices, int32_t& count) = 0;

protected:
    virtual ~IDeviceManagerInternal() = default;
};

/// Stores the device manager, which is made on first use. Stores null and returns DM_RESULT_FAIL when it
/// cannot be made or is being destroyed. It lives until its `Release`; only the runtime's shut-down calls
/// that.
TESSEL_API DMResult getDeviceManager(IDeviceManager** out);
TESSEL_API DMResult getDeviceManagerInternal(IDeviceManagerInternal** out);
