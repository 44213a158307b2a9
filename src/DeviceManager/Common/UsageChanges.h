#pragma once

#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/ReportCaps.h"

#include <cstdint>
#include <optional>
#include <vector>

/// How an input report, read as a list of the active usages of one page, differs from the one before it.
struct UsageChanges {
    std::vector<USAGE> active; ///< pass these as `previous` with the next report
    std::vector<USAGE> made;   ///< became active, in the order of `active`
    std::vector<USAGE> broken; ///< became inactive, in the order of `previous`
};

/// Returns nothing when no input report of the device can hold such usages. A usage that a short report lacks
/// counts as inactive. Throws DevMgrExc when the report cannot be read.
std::optional<UsageChanges> readUsageChanges(IDeviceUsage& input, const std::vector<USAGE>& previous,
                                             const uint8_t* report, int32_t length,
                                             uint16_t page = kVendorPage);
