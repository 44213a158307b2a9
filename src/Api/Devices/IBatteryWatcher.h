#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

class IConnectedDeviceAddress;

/// Whether a battery in that state is shown as charging, which includes a charge that has failed.
constexpr bool isChargingStatus(BTChargingStatus status) {
    return status >= BT_CHARGING_STATUS_CONNECTED_AND_TRICKLE_CHARGING &&
           status <= BT_CHARGING_STATUS_CONNECTED_AND_CHARGE_ERROR;
}

/// What is known of one device's battery.
struct BatteryWatcherData {
    BTBatteryStatus batteryStatus = {};
    BTChargingStatus chargingStatus = {};
    int32_t batteryLife = 0; ///< talk time left in minutes; 0xFFFF when the device does not report it
    bool btFromInfo = false; ///< comes from the device's battery information, which carries a talk time
    bool isCharging = false;
    BatteryLevel batteryLevel = {};
    int32_t levelIndex = 0;           ///< the level step that the device reports, from 0
    int32_t levelCount = 1;           ///< the number of level steps that the device has
    int32_t batteryLevelSpecific = 0; ///< `batteryLevel` in steps of 25, 0 to 100
    int32_t batteryPercent = 0;       ///< 0 to 100
    int32_t talkTimeH = 0;            ///< `batteryLife` in hours and minutes
    int32_t talkTimeMin = 0;
};

enum eBatteryWatcherStatus : int32_t {
    BATTERY_WATCHER_OK = 1,        ///< data delivered, or the watch removed
    BATTERY_WATCHER_NO_DATA = 2,   ///< the path is not watched, or no data can be given
    BATTERY_WATCHER_NOT_FOUND = 4, ///< no device manager, or nothing to remove
};

/// Is notified when battery data changes, on the thread that noticed the change. It may call
/// `GetDeviceWatcherData`.
class IBatteryWatcherListener {
public:
    virtual void OnBatteryEvent() = 0;

protected:
    virtual ~IBatteryWatcherListener() = default;
};

/// Keeps the battery state of the attached devices. All operations may be called from any thread.
class IBatteryWatcher {
public:
    /// Stores the battery data of the device at `path`. With a non-null `child` it stores that of the headset
    /// behind the Bluetooth adapter at `path`. It may ask the device when the last data is old.
    virtual eBatteryWatcherStatus GetDeviceWatcherData(const wchar_t* path, BatteryWatcherData& out,
                                                       IConnectedDeviceAddress* child) = 0;
    virtual void RegisterListener(IBatteryWatcherListener* listener) = 0;
    virtual void UnregisterListener(IBatteryWatcherListener* listener) = 0;
    /// Calls every listener on the caller's thread.
    virtual void RaiseEvent() = 0;

protected:
    virtual ~IBatteryWatcher() = default;
};

class IBatteryWatcherCorrectedData : public IBatteryWatcher {
public:
    /// Fills the derived fields (percentages, hours and minutes, `btFromInfo`) for the device at `path`.
    virtual void getBatteryCorrectedDataDevicePath(BatteryWatcherData& data, const wchar_t* path) = 0;

protected:
    virtual ~IBatteryWatcherCorrectedData() = default;
};
