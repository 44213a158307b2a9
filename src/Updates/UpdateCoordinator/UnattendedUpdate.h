#pragma once

#include <cstdint>
#include <functional>
#include <string>

class IConnectedDevice;
class IDeviceManager;

/// What the trigger and the silent updater both need to know of an archive and of the attached devices.
namespace UnattendedUpdate {

struct ArchiveFacts {
    uint16_t pid = 0; ///< of the first component; 0 for all but a firmware archive
    std::string version;
    bool shouldReplug = true; ///< also when the archive cannot be read
};

/// Warns of an archive without a rules file.
ArchiveFacts examine(const std::string& archive);

/// Visits the devices that are connected behind the attached ones, until `visit` returns false. The child is
/// borrowed for that call. A device without children may take 5 seconds. Returns false when the devices
/// cannot be listed.
bool forEachChild(IDeviceManager& manager, const std::function<bool(IConnectedDevice&)>& visit);

} // namespace UnattendedUpdate
