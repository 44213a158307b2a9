#pragma once

#include "Api/Devices/EventRecords.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceExt.h"
#include "DeviceManager/Manager/BatteryWatcher.h"
#include "Portico/Clock.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

class HeadsetRange;

/// The two kinds of device that the battery watcher holds. They are made, used and destroyed on its work
/// thread; their callbacks only store what came and leave everything else to that thread.

/// Battery data with its age.
class BatteryRecord {
public:
    BatteryWatcherData data() const;
    bool isValid() const; ///< false until the device has told something
    /// Whether the device should be asked again.
    bool isDue() const;
    /// Lets `change` edit the data, which then counts as fresh. It stays fresh for `extra` longer than usual.
    template <typename Change>
    void update(Change change, Platform::Duration extra = {}) {
        const std::lock_guard lock(m_mutex);
        change(m_data);
        m_lastUpdate = Platform::now() + extra;
        m_valid = true;
    }
    /// Lets `change` edit the data, and leaves its age as it is.
    template <typename Change>
    void adjust(Change change) {
        const std::lock_guard lock(m_mutex);
        change(m_data);
    }
    /// Forgets the data, for a headset that takes the place of another.
    void reset(bool fromInfo);

private:
    mutable std::mutex m_mutex;
    BatteryWatcherData m_data;
    Platform::TimePoint m_lastUpdate;
    bool m_valid = false;
};

/// An attached device that reports its battery.
class BatteryWatcherDeviceEventsExtCallback : public IDeviceEventsExtCallback {
public:
    BatteryWatcherDeviceEventsExtCallback(BatteryWatcher& owner, OwnedDevice device);
    ~BatteryWatcherDeviceEventsExtCallback() override;

    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;

    /// Asks the device when its data is too old, and returns the result. Returns nothing when it did not ask.
    std::optional<DMResult> pull();
    /// Whether its headset is switched off or out of range. Nobody knows the battery then.
    bool isAway() const { return m_isAway; }

    const int productId;
    const std::wstring serialNumber;
    BatteryRecord record;

private:
    void takeCharging();

    BatteryWatcher& m_owner;
    const OwnedDevice m_device;
    const std::shared_ptr<HeadsetRange> m_range;
    IDeviceEventsExt* m_events = nullptr;
    std::atomic<bool> m_isAway = false;
};

/// A Bluetooth adapter with the headset that it reaches, whose battery is recorded.
class BatteryWatcherConnectedDeviceCallback
    : public IConnectedDeviceCallback,
      public std::enable_shared_from_this<BatteryWatcherConnectedDeviceCallback> {
public:
    BatteryWatcherConnectedDeviceCallback(BatteryWatcher& owner, OwnedDevice adapter);
    ~BatteryWatcherConnectedDeviceCallback();

    /// Asks the adapter to report what is connected to it, and listens.
    void registerForCallbacks();
    void unregisterConnectedCallbacks();

    void onConnected(IConnectedDeviceAddress* const& address) override;
    void onDisconnected(IConnectedDeviceAddress* const& address) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    IDeviceExt* extension() const { return m_extension; }
    IConnectedDevice* child() const { return m_child.get(); }
    void setChild(IConnectedDevice* child);
    std::optional<DMResult> pull();

    BatteryRecord record;

private:
    using Task = void (BatteryWatcher::*)(const std::shared_ptr<BatteryWatcherConnectedDeviceCallback>&,
                                          IConnectedDeviceAddress*);
    void queue(IConnectedDeviceAddress* address, Task task);

    BatteryWatcher& m_owner;
    const OwnedDevice m_adapter;
    IDeviceExt* m_extension = nullptr;
    std::unique_ptr<IConnectedDevice, IDisposableDeleter> m_child;
};
