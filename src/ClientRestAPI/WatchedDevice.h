#pragma once

#include "Api/Devices/IBatteryWatcher.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceListener.h"
#include "Base/SerialQueue.h"
#include "Base/Timer.h"
#include "ClientRestAPI/ChangeQueue.h"
#include "ClientRestAPI/SettingValues.h"
#include "ClientRestAPI/SettingsToRead.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class DeviceSettingSetter;
class DeviceSettingsCoordinator;
class IDevice;
class IDeviceExt;
class IDeviceManager;

class IConfigurationManager;

namespace LocalApi {

/// What is known of an attached device, or of a child behind it.
struct DeviceFacts {
    std::string path;
    int productId = 0;
    std::string name;
    const char* kind = "headset";
    std::string serialNumber;
    std::map<std::string, std::string> versions;
    bool callControl = true; ///< false for a device that the call manager passes over
    bool muted = false;
    std::optional<BatteryWatcherData> battery;
    KnownSettings settings;

    // Only a child has these. They keep its attached device open, so drop a copy soon.
    std::shared_ptr<IConnectedDevice> child;
    std::shared_ptr<IConnectedDeviceAddress> address;
};

/// One attached device and its children. It asks them on a thread of its own and keeps the answers, so a
/// device that is silent delays nobody else. The public operations may be called from any thread and never
/// wait for the device; the destructor waits for the question that is being asked.
class WatchedDevice : private IDeviceListenerCallback,
                      private IBaseEventsCallback,
                      private IConnectedDeviceCallback {
public:
    /// They outlive every watched device. The coordinator, the battery watcher and the configuration may be
    /// null.
    struct Surroundings {
        IDeviceManager* deviceManager;
        DeviceSettingsCoordinator* coordinator;
        IBatteryWatcher* batteries;
        IConfigurationManager* configuration;
        ChangeQueue* changes;
        /// Runs on the device's thread, once a child can be found.
        std::function<void(int productId, int originProductId)> childArrived;
    };

    WatchedDevice(std::shared_ptr<IDevice> device, const Surroundings& surroundings);
    ~WatchedDevice() override;

    /// The attached device first, then its children.
    std::vector<DeviceFacts> facts() const;

    // These queue their work. `path` is that of the device or of one of its children.
    void readBatteries();
    void readSettings();
    void readAnew(); ///< the settings, and then the versions of the attached device
    void write(const std::string& path, const DevSettingData& change);
    void restoreDefaults(const std::string& path);

    /// Drops the queued work, so that the destructor waits as briefly as possible. Changes that have not been
    /// written are reported as refused.
    void abandon();

private:
    using Task = void (WatchedDevice::*)();

    void post(std::function<void()> task);
    void post(Platform::SerialQueue& worker, std::function<void()> task);
    void postOnce(std::atomic<bool>& isQueued, Task task);
    void readOn();
    bool givesWay() const;
    void beginWrite();
    void endWrite();
    /// Returns nothing for a device that has left.
    std::optional<DeviceFacts> factsOf(const std::string& path) const;
    void change(const std::string& path, const char* kind, const std::function<void(DeviceFacts&)>& edit);

    // These run on the device's thread.
    void open();
    void askKind();
    void askIdentityAndChildren();
    void askIdentity();
    void askVersions(bool withTuning);
    void askBatteries();
    std::optional<BatteryWatcherData> askOwnBattery() const;
    void askSettings();
    bool askSettingsOf(const DeviceFacts& device);
    std::vector<uint16_t> askLanguagesOf(const DeviceFacts& device) const;
    bool canRestoreDefaults(const DeviceFacts& device) const;
    void addChild(const std::shared_ptr<IConnectedDeviceAddress>& address);
    void tellOfChangedSettings(int productId);
    DeviceSettingSetter setterFor(const DeviceFacts& facts) const;

    void askMute();                                     ///< on the thread for the mute
    void removeChild(IConnectedDeviceAddress& address); ///< on any thread

    // IDeviceListenerCallback
    void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override {}
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

    // IConnectedDeviceCallback, of the extension and of each child
    void onConnected(IConnectedDeviceAddress* const& address) override;
    void onDisconnected(IConnectedDeviceAddress* const& address) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override { readBatteries(); }
    void onBaseEventReceived(const BaseEventArgs& args) override; ///< also IBaseEventsCallback
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override { readBatteries(); }
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) override;

    const std::shared_ptr<IDevice> m_device;
    const Surroundings m_surroundings;
    const std::wstring m_widePath;
    const std::string m_path;
    IDeviceListener* m_listener = nullptr;
    IBaseEvents* m_baseEvents = nullptr;
    IDeviceExt* m_extension = nullptr;
    int m_childrenSeen = 0;
    /// Since its settings were last read to the end. Only the device's thread uses it.
    bool m_wasSilent = false;
    std::map<std::string, SettingsToRead> m_toRead; ///< by path; only the device's thread uses it

    mutable std::mutex m_mutex; ///< guards m_facts and m_unfinishedWrites
    std::vector<DeviceFacts> m_facts;
    int m_unfinishedWrites = 0;

    std::atomic<bool> m_abandoned{false};
    std::condition_variable m_abandonment;
    std::atomic<bool> m_identityQueued{false};
    std::atomic<bool> m_batteriesQueued{false};
    std::atomic<bool> m_settingsQueued{false};
    std::atomic<bool> m_readsAnew{false}; ///< whether the next reading begins with the first setting
    Platform::SerialQueue m_worker{"PageDevice"};
    Platform::SerialQueue m_muteWorker{"PageDeviceMute"}; ///< so that the mute waits for no settings
    Corvex::Timer m_silence{"PageDeviceSilence"};         ///< runs while a device does not answer
};

} // namespace LocalApi
