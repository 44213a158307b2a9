#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"

#include "Api/Devices/DevMgrExc.h"

#include <memory>
#include <string>
#include <vector>

DeviceSettingsCoordinator::DeviceSettingsCoordinator(std::function<bool()> isInDfuMode)
    : m_isInDfuMode(std::move(isInDfuMode)) {
    FUNCLOG;
}

// --- Reading -----------------------------------------------------------------------------------------------

std::vector<DevSettingDataLockable>
DeviceSettingsCoordinator::GetDevSettings(PID_T productId, std::vector<NDevSettingId> ids,
                                          std::shared_ptr<IConnectedDevice> device) {
    FUNCLOG;
    std::vector<DevSettingDataLockable> found;
    try {
        LOG_DEBUG("GetDevSettings device PID: %x", productId);
        read(start(productId, device ? device : findChild(productId)), std::move(ids), found);
    } catch (...) {
        LOG_ERROR("GetDevSettings error device PID: %x", productId);
    }
    return found;
}

DevSettingDataLockable DeviceSettingsCoordinator::GetDevSetting(PID_T productId, NDevSettingId id,
                                                                std::shared_ptr<IConnectedDevice> device) {
    FUNCLOG;
    std::vector<DevSettingDataLockable> found;
    try {
        LOG_DEBUG("GetDevSettings device PID: %x", productId);
        read(start(productId, device), {id}, found);
    } catch (...) {
        LOG_ERROR("GetDevSetting error device PID: %x", productId);
    }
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

std::vector<DevSettingDataLockable>
DeviceSettingsCoordinator::GetDeviceSettings(const std::wstring& devicePath) {
    FUNCLOG;
    std::vector<DevSettingDataLockable> found;
    void_xcptnet([&] { read(StartDeviceSettings(devicePath), {}, found); });
    return found;
}

/// Reads all settings for an empty list. Appends to `found`, so that what has been read survives an
/// exception.
void DeviceSettingsCoordinator::read(const DeviceSettingSetter& setter, std::vector<NDevSettingId> ids,
                                     std::vector<DevSettingDataLockable>& found) {
    if (!setter.m_device) return;
    if (ids.empty())
        for (int id = 0; id < SETTING_NONE; ++id)
            ids.push_back(static_cast<NDevSettingId>(id));
    for (const NDevSettingId id : ids) {
        DevSettingDataLockable record;
        record.id = id;
        record.lockState = setter.m_locked.contains(id) ? LOCK_STATE_LOCKED : LOCK_STATE_UNLOCKED;
        const DMResult result = setter.m_device->read(record);
        if (result == DM_RESULT_SUCCESS) found.push_back(record);
        if (result == DM_RESULT_FAIL && setter.isHIDValid()) {
            LOG_WARN("Reading the settings of device %x ended at id = %d", setter.m_device->productId(), id);
            return;
        }
    }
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

DeviceSettingSetter DeviceSettingsCoordinator::StartDeviceOrConnectedDeviceSettings(PID_T productId) {
    FUNCLOG;
    return start(productId, findChild(productId));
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

std::shared_ptr<IConnectedDevice> DeviceSettingsCoordinator::findChild(PID_T productId) {
    std::shared_ptr<IConnectedDevice> child;
    m_connectedDeviceProvider.use([&](IConnectedDeviceProvider& provider) {
        void_xcptnet([&] {
            if (const auto known = provider.getConnectedDeviceFromPid(productId)) child = known->device;
        });
    });
    return child;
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
