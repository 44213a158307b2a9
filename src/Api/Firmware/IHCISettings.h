#pragma once

#include "Api/Devices/DMResult.h"

/// One setting in the persistent store of a Bluetooth module. Both texts are terminated.
struct HCISetting {
    char name[256] = {};
    char value[256] = {};
};

/// The second interface of the Bluetooth module's firmware-update handler, reached by a `dynamic_cast`.
///
/// Both operations open the module in its update mode, restart it, and wait up to 20 seconds for the device
/// to come back. They return DM_RESULT_NOT_FOUND when the handler has no key map for the device, and
/// DM_RESULT_FAIL for a null array, after three failed attempts, and when the device stays away.
class IHCISettings {
public:
    virtual DMResult setHCISettings(HCISetting* settings, const unsigned int& count) = 0;
    /// `count` is the room in `settings` on entry, and the number of entries filled on return.
    virtual DMResult getHCISettings(HCISetting* settings, unsigned int& count) = 0;

protected:
    virtual ~IHCISettings() = default;
};
