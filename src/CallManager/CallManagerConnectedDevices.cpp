// Headsets and phones that are connected behind the active device.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"

#include <algorithm>

namespace Corvex {

namespace {

using Address = std::shared_ptr<IConnectedDeviceAddress>;

std::vector<IConnectedDevice*> devicesBehind(IDeviceExt& extension) {
    std::vector<IConnectedDevice*> devices;
    IConnectedDeviceGroup* group = nullptr;
    if (extension.getConnectedDevices(&group) != DM_RESULT_SUCCESS || !group) return devices;
    while (IConnectedDevice* const device = group->getConnectedDevice())
        devices.push_back(device);
    group->Release();
    return devices;
}

bool isAt(IConnectedDevice* device, const Address& address) {
    const Address own(device->getAddress(), IDisposableDeleter());
    return own && own->isEqual(address.get());
}

} // namespace

/// Asking takes seconds when the device is silent, and calls must not wait for it.
void CallManager::askForConnectedDevices(const DeviceInfo& device) {
    m_worker.post([share = device.m_iDevice] {
        if (IDeviceExt* const extension = extensionOf(share.get())) extension->getAllConnectedDevices();
    });
}

void CallManager::onConnected(IConnectedDeviceAddress* const& address) {
    DoConnectDisconnectForWQConnectedDevices(address->clone(), true);
}

void CallManager::onDisconnected(IConnectedDeviceAddress* const& address) {
    DoConnectDisconnectForWQConnectedDevices(address->clone(), false);
}

void CallManager::DoConnectDisconnectForWQConnectedDevices(IConnectedDeviceAddress* address, bool connect) {
    FUNCLOG;
    const Address where(address, IDisposableDeleter());
    m_worker.post([this, where, connect] {
        const std::shared_ptr<IDevice> base = m_shares.of(where->getOriginDevice());
        IDeviceExt* const extension = extensionOf(base.get());
        if (!extension) return;
        if (connect) {
            // Asking for the connected device makes it available. That takes seconds, so the main lock is not
            // held.
            IConnectedDevice* device = nullptr;
            extension->getConnectedDevice(where.get(), &device);
            return;
        }
        const std::lock_guard lock(m_mutex); // UnregisterForConnectedDevices releases them, too
        for (IConnectedDevice* const device : devicesBehind(*extension)) {
            if (!isAt(device, where)) continue;
            device->Release();
            return;
        }
    });
}

void CallManager::letConnectedDevicesGo(DeviceInfo* device) {
    const std::lock_guard lock(m_mutex);
    const bool hasPhoneCall = std::ranges::any_of(m_calls, [=](const auto& entry) {
        return entry.second->m_device == device && entry.second->m_lineType != LINE_TYPE_VOIP;
    });
    if (device != m_activeDevice && !hasPhoneCall) UnregisterForConnectedDevices(device->m_iDevice.get());
}

void CallManager::UnregisterForConnectedDevices(IDevice* device) {
    FUNCLOG;
    IDeviceExt* const extension = extensionOf(device);
    if (!extension) return;
    const std::lock_guard lock(m_mutex);
    // Go through the list only once, because a device may stay listed after its release. Releasing a device
    // also ends those behind it, so check that each is still there.
    for (IConnectedDevice* const child : devicesBehind(*extension)) {
        const auto stillThere = devicesBehind(*extension);
        if (std::ranges::find(stillThere, child) != stillThere.end()) child->Release();
    }
    extension->unregisterCallback(this);
}

} // namespace Corvex
