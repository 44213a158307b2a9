#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "ClientRestAPI/WatchedDevice.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace LocalApi {

/// The service "devices". It watches every attached device, except while a firmware update runs, and is
/// therefore also the one that knows their children.
class DeviceRestService : public RestService,
                          public IConnectedDeviceProvider,
                          private IDeviceManagerCallback,
                          private INotificationManagerIntEvents,
                          private ISessionManagerEvents,
                          private IBatteryWatcherListener {
public:
    /// Each may be null, and outlives the service.
    struct Framework {
        IDeviceManager* deviceManager;
        ISessionManager* sessions;
        ISessionManagerInt* sessionsInternal;
        DeviceSettingsCoordinator* coordinator;
        INotificationManagerInt* notifications;
        IBatteryWatcher* batteries;
        IConfigurationManager* configuration;
    };

    DeviceRestService(const Framework& framework, ChangeQueue& changes);
    /// Waits until every device has been let go.
    ~DeviceRestService() override;

    Json::Value execute(const std::string& command, const Fields& fields) override;

    // IConnectedDeviceProvider
    std::shared_ptr<IConnectedDeviceData> getConnectedDeviceFromPid(int32_t productId) override;
    std::vector<std::shared_ptr<IConnectedDevice>> getConnectedDevices(int32_t productId) override;
    std::vector<int32_t> getListOfConnectedDevices(int32_t originProductId) override;
    void registerConnectedDeviceProviderListener(IConnectedDeviceProviderListener* listener) override;
    void unregisterConnectedDeviceProviderListener(IConnectedDeviceProviderListener* listener) override;

private:
    class SettingsListener;
    using ModuleSettings = std::map<std::string, std::string>;

    Json::Value list(const Fields& fields);
    Json::Value setActive(const Fields& fields);
    Json::Value getAllSettings(const Fields& fields);
    Json::Value readSettings(const Fields& fields);
    Json::Value setSetting(const Fields& fields);
    Json::Value restoreDefaults(const Fields& fields);
    Json::Value getModuleSettings(const Fields& fields);
    Json::Value readModuleSettings(const Fields& fields);
    Json::Value setModuleSetting(const Fields& fields);

    /// Calls `use` under the lock with the device that the field "path" names, or throws Refusal.
    Json::Value withDevice(const Fields& fields,
                           const std::function<Json::Value(WatchedDevice&, const DeviceFacts&)>& use);
    std::vector<std::vector<DeviceFacts>> allFacts();
    void forEachDevice(void (WatchedDevice::*request)());
    KnownModuleSettings& moduleOf(const DeviceFacts& device);
    Json::Value visitModule(const DeviceFacts& device, const ModuleSettings& toWrite);

    void watch(std::shared_ptr<IDevice> device);
    void watchAttachedDevices();
    void letGo(const std::function<bool(const std::wstring& path)>& isMeant);
    void letAllGo();

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;
    bool OnCallStateChanged(const CallStateEventArgs&) override {
        m_changes.add("calls");
        return true;
    }
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override;
    void OnBatteryEvent() override { forEachDevice(&WatchedDevice::readBatteries); }

    const Framework m_framework;
    ChangeQueue& m_changes;
    const std::shared_ptr<SettingsListener> m_settingsListener;
    Observable<IConnectedDeviceProviderListener> m_providerListeners;

    std::mutex m_mutex; ///< guards the devices' state below; under it, work for a device is only queued
    std::map<std::wstring, std::shared_ptr<WatchedDevice>> m_devices;
    std::string m_activePath;
    bool m_isPaused = false;
    /// By product id, because the device leaves and arrives anew whenever its module is read.
    std::map<int, KnownModuleSettings> m_modules;

    Platform::SerialQueue m_closings{"PageClosings"}; ///< ends the devices that are off the list
    Platform::SerialQueue m_arrivals{"PageArrivals"}; ///< changes the list, in the order of the events
    Platform::SerialQueue m_commands{"PageCommands"}; ///< the choice of the active device, and the modules
};

} // namespace LocalApi
