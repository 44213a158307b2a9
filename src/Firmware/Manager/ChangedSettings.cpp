#include "Firmware/Manager/ChangedSettings.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Api/Devices/IWQSettings.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

/// A headset on a cable or behind a base.
struct Headset {
    OwnedDevice attached;               ///< the headset itself, or its base
    IConnectedDevice* behind = nullptr; ///< the headset behind the base, which owns it
};

std::vector<OwnedDevice> attachedDevices() {
    IDeviceManager* manager = nullptr;
    return getDeviceManager(&manager) == DM_RESULT_SUCCESS
               ? DFUHelper::DFUDevice::detail::GetUsbDevices(manager)
               : std::vector<OwnedDevice>();
}

uint32_t portOf(const DeviceDecorator& device) {
    return hidal_private_get_location_id(device.getDevicePath());
}

/// An update may change the product id, so that counts only without a serial number. The port is 0 behind a
/// base.
bool isOf(const FWUConfig& record, int productId, const std::wstring& serialNumber, uint32_t port) {
    if (!record.SerialNumber.empty() && !serialNumber.empty()) return record.SerialNumber == serialNumber;
    return isOrMayBecome(record.getPID(), productId) && port == record.Port;
}

std::optional<Headset> headsetOf(const FWUConfig& record) {
    std::vector<OwnedDevice> devices = attachedDevices();
    // Of two with the same serial number, the one at the port of the update is meant.
    std::ranges::stable_partition(devices, [&](const OwnedDevice& device) {
        return portOf(DeviceDecorator(device.get())) == record.Port;
    });
    for (OwnedDevice& device : devices) {
        const DeviceDecorator shown(device.get());
        if (isOf(record, device->getProductID(), shown.getSerialNumber(), portOf(shown)))
            return Headset{std::move(device)};
    }
    for (OwnedDevice& device : devices)
        for (const BorrowedConnectedDevice& child : GetConnectedDevices(device.get()))
            if (isOf(record, child->getProductID(), ConnectedDeviceDecorator(child.get()).getSerialNumber(),
                     0))
                return Headset{std::move(device), child.get()};
    return std::nullopt;
}

/// Calls `use` with the headset's settings, which are of another type behind a base. Returns whether that
/// succeeds.
template <typename Use>
bool withSettings(const Headset& headset, Use use) {
    if (headset.behind) {
        ConnectedDeviceDecorator parts(headset.behind);
        IConnectedDeviceSettings* const settings = parts.getDeviceSettings();
        return settings && use(*settings) == DM_RESULT_SUCCESS;
    }
    headset.attached->attach(); // the answers come as input reports
    auto* const settings =
        interfaceOf<IAdvanceSettingsExt>(DeviceDecorator(headset.attached.get()).getHostCommand());
    return settings && use(*settings) == DM_RESULT_SUCCESS;
}

bool setSecureConnection(const Headset& headset, bool isOn) {
    const bool isSet =
        withSettings(headset, [=](auto& settings) { return settings.setBTSecureConnection(isOn); });
    if (isSet)
        LOG_INFO("Secure Connection set to %s.", isOn ? "ON" : "OFF");
    else
        LOG_ERROR("Secure Connection failed to be set to %s.", isOn ? "ON" : "OFF");
    return isSet;
}

/// Lets the base take every headset. Returns false for a device that knows no such lock.
bool unlock(IDevice& base) {
    base.attach();
    auto* const command = interfaceOf<IWQCommandInternal>(DeviceDecorator(&base).getHostCommand());
    return command && command->getWQSettings()->setSingleRemoteLock(false) == DM_RESULT_SUCCESS;
}

/// Names a base by its serial number, or else by its port.
std::wstring nameOf(IDevice& base) {
    const DeviceDecorator shown(&base);
    const std::wstring serialNumber = shown.getSerialNumber();
    return serialNumber.empty() ? std::to_wstring(portOf(shown)) : serialNumber;
}

bool unlock(const std::wstring& base) {
    for (const OwnedDevice& device : attachedDevices())
        if (nameOf(*device) == base) return unlock(*device);
    return false;
}

} // namespace

void ChangedSettings::prepare(const RecoveryStore::Record& record) {
    void_xcptnet([&] {
        const std::optional<Headset> headset = headsetOf(RecoveryStore::read(record));
        if (!headset) return;
        bool isOn = false;
        const bool isRead =
            withSettings(*headset, [&](auto& settings) { return settings.getBTSecureConnection(isOn); });
        const bool isLocked = headset->behind && unlock(*headset->attached);
        RecoveryStore::change(record, [&](FWUConfig& config) {
            if (isRead && isOn) config.SecureConnection = true;
            if (isLocked) config.LockedBase = nameOf(*headset->attached);
        });
        if (isRead && isOn) setSecureConnection(*headset, false);
    });
}

bool ChangedSettings::writeBack(const RecoveryStore::Record& record) {
    return xcptnet(false, [&] {
        const FWUConfig config = RecoveryStore::read(record);
        const bool mustUnlock = !config.LockedBase.empty(), mustSecure = config.SecureConnection;
        const bool isUnlocked = mustUnlock && unlock(config.LockedBase);
        const std::optional<Headset> headset = mustSecure ? headsetOf(config) : std::nullopt;
        const bool isSecure = headset && setSecureConnection(*headset, true);
        if (isUnlocked || isSecure)
            RecoveryStore::change(record, [=](FWUConfig& changed) {
                if (isUnlocked) changed.LockedBase.clear();
                if (isSecure) changed.SecureConnection = false;
                if (isSecure) changed.StillWorks = true;
            });
        return isUnlocked == mustUnlock && isSecure == mustSecure;
    });
}

void ChangedSettings::writeBackAll() {
    for (const RecoveryStore::Record& record : RecoveryStore::recordsOfChanges())
        writeBack(record);
}
