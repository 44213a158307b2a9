#pragma once

#include "Api/Devices/IBatteryWatcher.h"

#include <chrono>

class IDevice;

/// What the battery watcher knows of the products.

/// Whether the product is a USB adapter that reaches a headset over Bluetooth.
bool isBluetoothAdapter(int productId);
/// Whether the product reports battery information with a talk time.
bool checkPids(int productId);
/// Whether the product has a battery state that can be shown at all.
bool hasBatteryToShow(int productId);

/// Whether the device is a base whose headset is switched off, so that nobody knows a battery.
bool lacksHeadset(IDevice& device);

/// Fills the derived fields: percentages, hours and minutes of talk time, `btFromInfo`.
void getBatteryCorrectedData(BatteryWatcherData& data, int productId);

/// How long this data may be used before the device is asked again.
std::chrono::minutes getBatteryInfoPullInterval(const BatteryWatcherData& data);
