#pragma once

#include "Firmware/Manager/RecoveryStore.h"

/// What an update changes beside the firmware, for its time: it turns the headset's Bluetooth secure
/// connection off, locks the headset's base to it, and needs some bases in narrow band and without audio
/// sensing. The recovery record keeps all that until it is as before, so it survives a cut update and the end
/// of the program. The functions look for the devices on the caller's thread, which may take 5 seconds for
/// each.
namespace ChangedSettings {

/// Notes the audio settings of the attached base, and returns the record. Call it once for each update,
/// before they are changed. Does nothing for a product that keeps them.
RecoveryStore::Record noteAudio(PID_T pid);

/// Notes in the record the headset's secure connection, which it turns off, and its base, which the update
/// may lock. A device in its bootloader has no settings, so do not call it for a recovery.
void prepare(const RecoveryStore::Record& record);

/// Sets right what the record's update has left changed. Returns false when something stays changed, because
/// its device is away or does not answer. Call it only while no update runs. Without a serial number the
/// device at the record's port counts as its own.
bool writeBack(const RecoveryStore::Record& record);

/// Does so for all records, and notes which of their devices work again. A device without a serial number may
/// have been replaced by another one since its update was cut. So only its base is unlocked.
void writeBackAll();

} // namespace ChangedSettings
