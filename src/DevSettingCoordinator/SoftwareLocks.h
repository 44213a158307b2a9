#pragma once

#include "Api/Settings/DeviceSettingDefs.h"

#include <map>
#include <set>

/// Not every device can hold every lock, so the locked settings of each product are also kept in a file of
/// the user, such as "deviceAC01.config". The values that an administrator has given them lie beside it, in
/// "lockedValuesAC01.config", because a device may lose them. These functions run on any thread and log their
/// failures.
namespace DeviceSettings {

using Locks = std::set<NDevSettingId>;

/// A file that is missing or holds no JSON locks nothing.
Locks loadswlocks(int32_t productId);
/// Replaces the file in one step, and creates its folder if that is missing.
void saveswlocks(const Locks& locked, int32_t productId);

using LockedValues = std::map<NDevSettingId, DevSettingData>;

LockedValues loadLockedValues(int32_t productId);
void saveLockedValues(const LockedValues& values, int32_t productId);

} // namespace DeviceSettings
