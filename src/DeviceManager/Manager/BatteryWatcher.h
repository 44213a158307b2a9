#pragma once

#include "Api/Devices/IBatteryWatcher.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Base/Observable.h"
#include "Base/SerialQueue.h"
#include "Base/Timer.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

class BatteryWatcherConnectedDeviceCallback;
class BatteryWatcherDeviceEventsExtCallback;
class IConnectedDevice;

/// Keeps the battery state of every attached device that reports one, and of the headset behind a USB
/// Bluetooth adapter. Devices report changes themselves, and every 10 seconds those whose data is too old are
/// asked. During a firmware update it holds no device.
///
/// All work with devices runs on one thread, and listeners are called on another. Whoever asks for data waits
/// only for the work thread, so a listener may ask too. The managers may be null; they outlive this object.
class BatteryWatcher : public IDeviceManagerCallback,
                       public INotificationManagerIntEvents,
                       public IBatteryWatcherCorrectedData {
public:
    /// What the host's configuration says about watching.
    struct Settings {
        bool callControl = true; ///< without call control nothing is watched
        bool updatesOnly = false;
    };

    BatteryWatcher(IDeviceManager* deviceManager, INotificationManagerInt* notificationManager);
    ~BatteryWatcher() override;

    /// Starts watching. `settings` hold until `onCallControlChanged`; nothing later reads the configuration,
    /// because the callbacks must not wait for a start or shut-down of the runtime.
    void Init(const Settings& settings);
    /// Lets go of every device before it returns.
    void Exit();
    void onCallControlChanged(const bool& enabled);

    static bool isCharging(BTChargingStatus status) { return isChargingStatus(status); }

    eBatteryWatcherStatus GetDeviceWatcherData(const wchar_t* path, BatteryWatcherData& out,
                                               IConnectedDeviceAddress* child) override;
    void RegisterListener(IBatteryWatcherListener* listener) override;
    void UnregisterListener(IBatteryWatcherListener* listener) override;
    void RaiseEvent() override;
    void getBatteryCorrectedDataDevicePath(BatteryWatcherData& data, const wchar_t* path) override;

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override;
    void onSystemResuming() override;
    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;

private:
    friend class BatteryWatcherDeviceEventsExtCallback;
    friend class BatteryWatcherConnectedDeviceCallback;
    using AttachedDevice = std::unique_ptr<BatteryWatcherDeviceEventsExtCallback>;
    using Adapter = std::shared_ptr<BatteryWatcherConnectedDeviceCallback>;

    void start();
    void raiseEventLater();

    // The operations from here on run on the work thread only.
    void rescan();
    void watchHeadsetsOnCable();
    void Disconnect();
    void WatchDevice(const std::wstring& path);
    void watchAdapter(const std::wstring& path);
    bool IsConnectedAsBTDevice(int productId, const std::wstring& serialNumber) const;
    void RemoveWatch(const std::wstring& path);
    /// Ends the watch of the same headset on its cable.
    void stopWatchingOnCable(IConnectedDevice& child);
    void deviceRemoved(const std::wstring& path);
    void startTimer();
    void BatteryInfoPull();
    void ScanForConnectedDevices();
    void childConnected(const Adapter& adapter, IConnectedDeviceAddress* address);
    void childDisconnected(const Adapter& adapter, IConnectedDeviceAddress* address);
    eBatteryWatcherStatus readDeviceData(const std::wstring& path, BatteryWatcherData& out);
    eBatteryWatcherStatus readChildData(const std::wstring& path, BatteryWatcherData& out);

    IDeviceManager* const m_deviceManager;
    INotificationManagerInt* const m_notificationManager;
    Observable<IBatteryWatcherListener> m_listeners;
    std::atomic<bool> m_callControl{true};
    std::atomic<bool> m_updatesOnly{false};
    std::atomic<bool> m_started{false};

    // Owned by the work thread.
    std::map<std::wstring, AttachedDevice> m_watched; ///< by device path
    std::map<std::wstring, Adapter> m_adapters;       ///< by device path
    bool m_childrenScanned = false;

    std::atomic<bool> m_pullQueued{false};
    Corvex::Timer m_timer{"Timer_Battery_Watcher"};
    Platform::SerialQueue m_events{"BatteryEvents"};
    Platform::SerialQueue m_work{"BatteryWatcher"}; ///< declared last: its tasks use all other members
};
