#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceManager.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

namespace {

/// Returns an empty text when there is no such device.
std::wstring attachedPath(PID_T productId, const std::wstring& serialNumber) {
    IDeviceManager* manager = nullptr;
    IDeviceGroup* found = nullptr;
    if (getDeviceManager(&manager) == DM_RESULT_SUCCESS) manager->getDevices(&found);
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (const OwnedDevice device{group ? group->getDevice() : nullptr}) {
        const DeviceDecorator decorator(device.get());
        if (device->getProductID() == static_cast<int>(productId) &&
            decorator.getSerialNumber() == serialNumber)
            return decorator.getDevicePath();
    }
    return {};
}

} // namespace

DeviceSettingsCoordinator::DeviceSettingsCoordinator(std::function<bool()> isInDfuMode)
    : m_isInDfuMode(std::move(isInDfuMode)) {
    FUNCLOG;
}

// --- Reading -----------------------------------------------------------------------------------------------

std::vector<DevSettingDataLockable>
DeviceSettingsCoordinator::GetDevSettings(PID_T productId, std::vector<NDevSettingId> ids,
                                          std::shared_ptr<IConnectedDevice> device) {
    FUNCLOG;
    LOG_DEBUG("GetDevSettings device PID: %x", productId);
    if (ids.empty())
        for (int id = 0; id < SETTING_NONE; ++id)
            ids.push_back(static_cast<NDevSettingId>(id));
    return read(start(productId, device ? device : findChild(productId)), ids);
}

DevSettingDataLockable DeviceSettingsCoordinator::GetDevSetting(PID_T productId, NDevSettingId id,
                                                                std::shared_ptr<IConnectedDevice> device) {
    FUNCLOG;
    LOG_DEBUG("GetDevSettings device PID: %x", productId);
    const std::vector<DevSettingDataLockable> found = read(start(productId, device), {id});
    return found.empty() ? DevSettingDataLockable() : found.front();
}

std::optional<DevSettingDataLockable> DeviceSettingsCoordinator::GetDevSett(PID_T productId,
                                                                            NDevSettingId id) {
    FUNCLOG;
    const std::vector<DevSettingDataLockable> found = GetDevSettings(productId, {id}, nullptr);
    return found.empty() ? std::nullopt : std::optional(found.front());
}

std::vector<DevSettingDataLockable>
DeviceSettingsCoordinator::GetDeviceSettings(PID_T productId, std::shared_ptr<IConnectedDevice> device) {
    return GetDevSettings(productId, {}, std::move(device));
}

std::vector<DevSettingDataLockable> DeviceSettingsCoordinator::read(DeviceSettingSetter setter,
                                                                    const std::vector<NDevSettingId>& ids) {
    std::vector<DevSettingDataLockable> found;
    for (const NDevSettingId id : ids) {
        DevSettingDataLockable record;
        record.id = id;
        const SettingAnswer answer = setter.Get(record);
        if (answer == SettingAnswer::Silence) break;
        if (answer == SettingAnswer::Value) found.push_back(record);
    }
    setter.restoreLockedValues();
    return found;
}

// --- Setters -----------------------------------------------------------------------------------------------

DeviceSettingSetter DeviceSettingsCoordinator::StartDeviceSettings(PID_T productId) {
    FUNCLOG;
    return start(productId, nullptr);
}

DeviceSettingSetter DeviceSettingsCoordinator::StartDeviceSettings(const std::wstring& devicePath) {
    FUNCLOG;
    DeviceSettingSetter setter;
    void_xcptnet([&] { setter = {DeviceSettings::BoundDevice::attached(devicePath, isInDfuMode()), *this}; });
    return setter;
}

DeviceSettingSetter
DeviceSettingsCoordinator::StartConnectedDeviceSettings(PID_T productId,
                                                        const std::shared_ptr<IConnectedDevice>& device) {
    FUNCLOG;
    return device ? start(productId, device) : DeviceSettingSetter();
}

DeviceSettingSetter
DeviceSettingsCoordinator::StartDeviceOrConnectedDeviceSettings(PID_T productId,
                                                                const std::wstring& serialNumber) {
    FUNCLOG;
    if (serialNumber.empty()) return start(productId, findChild(productId));
    const std::wstring path = attachedPath(productId, serialNumber);
    return path.empty() ? StartConnectedDeviceSettings(productId, findChild(productId, serialNumber))
                        : StartDeviceSettings(path);
}

DeviceSettingSetter DeviceSettingsCoordinator::start(PID_T productId,
                                                     const std::shared_ptr<IConnectedDevice>& child) {
    DeviceSettingSetter setter;
    void_xcptnet([&] {
        setter = child ? DeviceSettingSetter(productId, child, *this) : DeviceSettingSetter(productId, *this);
    });
    return setter;
}

void DeviceSettingsCoordinator::RegisterConnectedDeviceProvider(IConnectedDeviceProvider* provider) {
    FUNCLOG;
    m_connectedDeviceProvider.replace(provider);
}

std::shared_ptr<IConnectedDevice> DeviceSettingsCoordinator::findChild(PID_T productId,
                                                                       const std::wstring& serialNumber) {
    std::vector<std::shared_ptr<IConnectedDevice>> children;
    m_connectedDeviceProvider.use([&](IConnectedDeviceProvider& provider) {
        void_xcptnet([&] { children = provider.getConnectedDevices(productId); });
    });
    const auto meant = std::ranges::find_if(children, [&](const auto& child) {
        return serialNumber.empty() ||
               ConnectedDeviceDecorator(child.get()).getSerialNumber() == serialNumber;
    });
    return meant == children.end() ? nullptr : *meant;
}

bool DeviceSettingsCoordinator::mayRestoreLockedValue(const DeviceSettings::BoundDevice& device,
                                                      NDevSettingId id) {
    constexpr int kMostRestores = 3;
    const LockedSetting setting{device.path(), device.serialNumber(), device.productId(), id};
    const std::lock_guard lock(m_restoresMutex);
    return ++m_restores[setting] <= kMostRestores;
}

void DeviceSettingsCoordinator::lockedValueHolds(const DeviceSettings::BoundDevice& device,
                                                 NDevSettingId id) {
    const LockedSetting setting{device.path(), device.serialNumber(), device.productId(), id};
    const std::lock_guard lock(m_restoresMutex);
    m_restores.erase(setting);
}

// --- Listeners ---------------------------------------------------------------------------------------------

void DeviceSettingsCoordinator::DeviceSettingsChanged(PID_T productId, const std::wstring& serialNumber,
                                                      const std::wstring& devicePath) {
    FUNCLOG;
    m_listeners.fire_to_all(&DeviceSettingsCoordinatorListener::DeviceSettingsChanged);
    tellStatusListener(productId, serialNumber, devicePath);
}

void DeviceSettingsCoordinator::OnRestoreDefaultsApplied(PID_T productId, const std::wstring& serialNumber,
                                                         const std::wstring& devicePath) {
    FUNCLOG;
    tellStatusListener(productId, serialNumber, devicePath);
}

void DeviceSettingsCoordinator::tellStatusListener(PID_T productId, const std::wstring& serialNumber,
                                                   const std::wstring& devicePath) {
    m_statusListener.use([&](IDeviceSettingsStatusListener& listener) {
        void_xcptnet([&] { listener.DeviceSettingsChanged(productId, serialNumber.c_str(), devicePath); });
    });
}

void DeviceSettingsCoordinator::SetDevSettStatusListener(IDeviceSettingsStatusListener* listener) {
    FUNCLOG;
    m_statusListener.replace(listener);
}

int DeviceSettingsCoordinator::RegisterListener(
    const std::shared_ptr<DeviceSettingsCoordinatorListener>& listener) {
    FUNCLOG;
    return m_listeners.subscribe(listener) == Listeners::RESULT_DONE ? 0 : -1;
}

int DeviceSettingsCoordinator::UnRegisterListener(
    const std::shared_ptr<DeviceSettingsCoordinatorListener>& listener) {
    FUNCLOG;
    return m_listeners.cancel_subscription(listener) == Listeners::RESULT_DONE ? 0 : -1;
}
