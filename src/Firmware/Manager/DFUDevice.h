#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Firmware/ChosenDevice.h"
#include "Api/Firmware/FirmwareTypes.h"

#include <optional>
#include <string>
#include <vector>

class OwnedDeviceDecorator;

/// The questions that a firmware update has about the attached devices. Every call looks them up afresh, on
/// the caller's thread, and holds no lock. Looking for a product behind other devices may take 5 seconds for
/// each. A question with a `port` is about the devices at that USB location, or about all when it is 0.
namespace DFUHelper::DFUDevice {

/// Returns the path under which a handler opens the product: its own, that of the base or adapter behind
/// which it sits, or that of its bootloader. The path is empty when the product is not found.
std::wstring GetDevPath(PID_T pid, uint32_t port = 0);

/// Returns the paths of the attached devices of the product, and of those behind which one is connected.
std::vector<std::wstring> pathsTo(PID_T pid);

/// Chooses the device that `GetDevPath` reaches.
ChosenDevice choose(PID_T pid, uint32_t port = 0);

/// Where a chosen device is now.
struct Place {
    bool isWorking() const { return !path.empty() && !isInBootloader; }

    std::wstring path; ///< as `GetDevPath` gives it; empty when the device is away
    PID_T pid = 0;     ///< the product that it shows, or the first that was asked for
    std::wstring serialNumber = {};
    bool isInBootloader = false;
};

/// Finds the chosen device, which is the product `pid` and is to become `wanted`.
Place find(const ChosenDevice& chosen, PID_T pid, PID_T wanted);

/// Returns the path of the first device in a bootloader that may be this product, or an empty path when there
/// is none.
std::wstring GetNonopDevPath(PID_T pid, uint32_t port = 0);

/// Some bases report this HeadsetType when there is no headset, and others HEADSET_TYPE_UNKNOWN.
constexpr int kNoHeadset = 0xFF;

/// Waits up to 5 seconds for the device to report the type, and leaves it attached. Throws DevMgrExc when the
/// device has no host command.
HeadsetType GetHeadsetID(OwnedDeviceDecorator& device, PID_T pid);

/// Returns whether an attached base has no headset to update. It is false for a device that cannot tell.
bool isHeadsetAway(PID_T basePid);

/// Returns false when the battery lasts less than an hour or, for a device that reports no minutes, when its
/// level is low. Throws DevMgrExc when the device has no host command.
bool IsBatteryOK(OwnedDeviceDecorator& device, PID_T pid);

/// Returns DFU_START_OK when exactly one such product is attached and fit for an update. `recovery` must be
/// true if the product is in its bootloader, and false otherwise.
DFUStartStatus CheckDevicePrereq(const PID_T& pid, bool recovery, uint32_t port = 0);

/// Returns the serial number of the product, or of one that is updated over the air behind an attached
/// device. It is empty when the product has none. Returns nothing when the product is away or in its
/// bootloader.
std::optional<std::wstring> serialNumberOf(PID_T pid, uint32_t port = 0);

/// Returns the USB location of the product or of its bootloader. It is 0 when that is away, and for a headset
/// behind another device.
uint32_t portOf(PID_T pid);

/// Returns whether more than one device may be the product, counting those in a bootloader and the headsets
/// behind one base.
bool isAttachedTwice(PID_T pid, uint32_t port = 0);

/// Whether the device is a peripheral that sits behind a KVA6xx adapter, which is updated through it.
bool isBehindKVA6xx(IDevice& device);

namespace detail {

std::vector<OwnedDevice> GetUsbDevices(IDeviceManager* manager);
/// Returns the devices with these ids. The manager's filter is set to `filter` for the time of the look-up.
std::vector<OwnedDevice> findDevices(IDeviceManager* manager, eVendorID vendorId, eProductID productId,
                                     bool filter);
/// Returns the device with these ids at the port of `devicePath`, as it is after a restart, or null. An empty
/// path stands for no port in particular, and then there must be only one.
OwnedDevice findAtPort(IDeviceManager* manager, eVendorID vendorId, eProductID productId, bool filter,
                       const std::wstring& devicePath);
/// Takes all devices out of the group, which may be null, and releases it.
std::vector<OwnedDevice> takeDevices(IDeviceGroup* group);
/// Returns the product behind which this one sits, or nothing when it is attached directly or is not found.
std::optional<PID_T> GetParent(PID_T pid);
/// Returns the path of the product, or else that of its bootloader.
std::wstring GetUsbDevPath(PID_T pid, uint32_t port = 0);
/// Returns the attached devices that are in a bootloader, or nothing when the device manager does not answer.
std::optional<std::vector<IDeviceManagerInternal::NonOperDevice>> GetNonopDevices(int32_t atMost);

} // namespace detail

} // namespace DFUHelper::DFUDevice
