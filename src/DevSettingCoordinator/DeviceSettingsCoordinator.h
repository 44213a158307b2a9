#pragma once

#include "Api/Settings/IConnectedDeviceProvider.h"
#include "Api/Settings/IDeviceSettingsHandler.h"
#include "Base/Observable.h"
#include "DevSettingCoordinator/DeviceSettingSetter.h"
#include "DevSettingCoordinator/Replaceable.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

/// Hears that settings of some device have been written, on the thread that wrote them.
class DeviceSettingsCoordinatorListener {
public:
    virtual ~DeviceSettingsCoordinatorListener() = default;
    virtual void DeviceSettingsChanged() = 0;
};

/// Reads device settings by their neutral ids and hands out the setters that write them, for attached devices
/// of both generations and for the children behind them. The runtime owns the one coordinator and gives it to
/// the services that it makes later.
///
/// Nothing is cached: every read binds the device anew and waits for it. All operations may be called from
/// any thread, but those that read or make a setter not from one that delivers device events. None throws.
class DeviceSettingsCoordinator final : public IDeviceSettingsHandler {
public:
    /// `isInDfuMode` tells whether the client mode is "DFU", in which no attached device is signed on or
    /// asked for its locks. Without it, the mode is never "DFU".
    explicit DeviceSettingsCoordinator(std::function<bool()> isInDfuMode = {});

    /// Reads the settings in order, or all for an empty list, and returns those that the device has. When
    /// `device` is null, it reads the child that the provider knows by this product id, or else the attached
    /// device. A setting that brings no value is left out; a device that falls silent ends the list.
    std::vector<DevSettingDataLockable> GetDevSettings(PID_T productId, std::vector<NDevSettingId> ids,
                                                       std::shared_ptr<IConnectedDevice> device);
    /// Reads one setting of `device`, or of the attached device when that is null; it never asks the
    /// provider. The lock state is LOCK_STATE_UNDETERMINED when nothing was read.
    DevSettingDataLockable GetDevSetting(PID_T productId, NDevSettingId id,
                                         std::shared_ptr<IConnectedDevice> device);
    /// Finds the device as `GetDevSettings` does.
    std::optional<DevSettingDataLockable> GetDevSett(PID_T productId, NDevSettingId id);

    // IDeviceSettingsHandler
    std::vector<DevSettingDataLockable> GetDeviceSettings(PID_T productId,
                                                          std::shared_ptr<IConnectedDevice> device) override;
    void SetDevSettStatusListener(IDeviceSettingsStatusListener* listener) override;

    /// Replaces the one provider, which is not owned; null removes it. Waits for the calls of the old one
    /// that run on other threads, so never call it under a lock that the provider takes.
    void RegisterConnectedDeviceProvider(IConnectedDeviceProvider* provider);

    /// These return an unusable setter when the device cannot be bound.
    DeviceSettingSetter StartDeviceSettings(PID_T productId);
    DeviceSettingSetter StartConnectedDeviceSettings(PID_T productId,
                                                     const std::shared_ptr<IConnectedDevice>& device);
    /// Takes the attached device with this serial number, or else the child with it that the provider knows.
    /// Without a serial number it prefers the first child, and takes any attached device of the product.
    DeviceSettingSetter StartDeviceOrConnectedDeviceSettings(PID_T productId,
                                                             const std::wstring& serialNumber = {});

    /// Names an attached device by its path, which tells two of the same product apart.
    DeviceSettingSetter StartDeviceSettings(const std::wstring& devicePath);

    /// Tells the listeners, and then the status listener.
    void DeviceSettingsChanged(PID_T productId, const std::wstring& serialNumber,
                               const std::wstring& devicePath);
    /// Tells only the status listener.
    void OnRestoreDefaultsApplied(PID_T productId, const std::wstring& serialNumber,
                                  const std::wstring& devicePath);

    /// The caller keeps the listener alive. Both return 0, or -1 when the listener is null or nothing
    /// changes.
    int RegisterListener(const std::shared_ptr<DeviceSettingsCoordinatorListener>& listener);
    int UnRegisterListener(const std::shared_ptr<DeviceSettingsCoordinatorListener>& listener);

    bool isInDfuMode() const { return m_isInDfuMode && m_isInDfuMode(); }

    // For the setters. A device may refuse a locked value for good, so the writes that give it back are
    // counted until the device is found with all of its locked values.
    bool mayRestoreLockedValue(const DeviceSettings::BoundDevice& device, NDevSettingId id);
    void lockedValueHolds(const DeviceSettings::BoundDevice& device, NDevSettingId id);

private:
    using Listeners = detail::ObservableBase<DeviceSettingsCoordinatorListener,
                                             std::shared_ptr<DeviceSettingsCoordinatorListener>>;

    std::shared_ptr<IConnectedDevice> findChild(PID_T productId, const std::wstring& serialNumber = {});
    DeviceSettingSetter start(PID_T productId, const std::shared_ptr<IConnectedDevice>& child);
    static std::vector<DevSettingDataLockable> read(DeviceSettingSetter setter,
                                                    const std::vector<NDevSettingId>& ids);
    void tellStatusListener(PID_T productId, const std::wstring& serialNumber,
                            const std::wstring& devicePath);

    /// The path, the serial number, which tells two children of one base apart, the product and the setting.
    using LockedSetting = std::tuple<std::wstring, std::wstring, PID_T, NDevSettingId>;

    const std::function<bool()> m_isInDfuMode;
    std::mutex m_restoresMutex;
    std::map<LockedSetting, int> m_restores;
    Listeners m_listeners;
    DeviceSettings::Replaceable<IDeviceSettingsStatusListener> m_statusListener;
    DeviceSettings::Replaceable<IConnectedDeviceProvider> m_connectedDeviceProvider;
};
