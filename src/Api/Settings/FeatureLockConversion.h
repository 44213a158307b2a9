#pragma once

#include "Api/Devices/EventRecords.h"
#include "Api/Settings/DeviceSettingDefs.h"

#include <set>

/// These pure functions convert the settings that an administrator has locked between the devices' own
/// formats and sets of `NDevSettingId`.

/// Returns the locked settings that a second-generation device's report lists. Unknown codes are skipped.
std::set<unsigned int> hid2_feature_lock_data_to_settings(const FeatureLock* entries, int count);

/// Writes the settings as 16-bit codes into `data`, which has room for `length` bytes, and their size into
/// `length`. Returns false and changes neither when there is too little room. Settings without a code are
/// left out.
bool hid2_feature_lock_settings_to_data(const std::set<unsigned int>& ids, unsigned char* data, int& length);

/// Some settings share a code. Returns those that a second-generation device also reports as locked when it
/// is told to lock `ids`.
std::set<unsigned int> hid2_locked_along_with(const std::set<unsigned int>& ids);

/// Returns the lock bit of a first-generation device, or 0 for a setting that such a device cannot lock.
unsigned int to_feature_mask(NDevSettingId id);
