#pragma once

#include "Firmware/Manager/RecoveryStore.h"

/// What an update changes beside the firmware, for its time: it turns the headset's Bluetooth secure
/// connection off, and locks the headset's base to it. The recovery record keeps both until they are as
/// before, so they survive a cut update and the end of the program. The functions look for the devices on the
/// caller's thread, which may take 5 seconds for each.
namespace ChangedSettings {

/// Notes in the record what the update of its headset changes, and turns the secure connection off. It does
/// nothing for a device in its bootloader.
void prepare(const RecoveryStore::Record& record);

/// Sets right what the record's update has left changed. Returns false when something stays changed, because
/// its device is away or does not answer. Call it only while no update runs.
bool writeBack(const RecoveryStore::Record& record);

/// Does so for all records.
void writeBackAll();

} // namespace ChangedSettings
