#pragma once

#include "Plugins/Firmware/Alder/BTSettingsUtils.h"

/// The file "usersettings.xml", which holds a module's keys until they are written to it. There is one for
/// all modules. Failures are logged.
namespace KeyBackup {

bool save(const BTSettingsUtils::Records& keys);
/// A failure leaves `keys` as they were.
bool load(BTSettingsUtils::Records& keys);
void remove();

/// Notes that a download is about to reset the keys of this module, so that the file is their only copy. The
/// note holds until the next `save` or `remove`.
void markAsOnlyCopy(uint16_t productId, uint32_t locationId);
bool isOnlyCopy(uint16_t productId, uint32_t locationId);

} // namespace KeyBackup
