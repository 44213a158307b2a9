#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Api/Updates/ScheduledUpdates.h"
#include "Updates/Common/UpdatesStatus.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class IConnectedDevice;

/// What the trigger and the silent updater both need to know of an archive and of the attached devices.
namespace UnattendedUpdate {

struct ArchiveFacts {
    uint16_t pid = 0; ///< of the first component; 0 for all but a firmware archive
    std::string version;
    bool shouldReplug = true; ///< also when the archive cannot be read
};

/// Warns of an archive without a rules file.
ArchiveFacts examine(const std::string& archive);

/// Returns a record for "UpdatesStatus.json". It names the device that an earlier run has found.
ScheduledUpdateStatusPayload statusOf(const ScheduledUpdatePayload& entry, IUpdateStatus::Phase phase);

/// For an update whose archive has been damaged: reports its failure, deletes the archive and takes it out of
/// the schedule.
void dropDamaged(const ScheduledUpdatePayload& entry);

/// Returns the attached devices of the product, whichever vendor they name.
std::vector<OwnedDevice> devicesOf(IDeviceManager& manager, uint16_t pid);

/// Visits the devices that are connected behind the attached ones, until `visit` returns false. The child is
/// borrowed for that call. A device without children may take 5 seconds. Returns false when the devices
/// cannot be listed.
bool forEachChild(IDeviceManager& manager, const std::function<bool(IConnectedDevice&)>& visit);

} // namespace UnattendedUpdate
