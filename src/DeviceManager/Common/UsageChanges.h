#pragma once

#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/ReportCaps.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

class DeviceMute;
class IDevice;

/// How an input report, read as a list of the active usages of one page, differs from the last one with the
/// same id.
struct UsageChanges {
    std::vector<USAGE> made;   ///< became active, in the order of the new report
    std::vector<USAGE> broken; ///< became inactive, in the order of the last one
    /// No report with this id has come before, so all that is active counts as made. That is right for keys.
    /// But a headset may have been out of its stand or on its cord all the time. Undocking it answers a call
    /// and plugging it in resumes one, so these two do not count.
    bool isFirst = false;
};

/// The usages that are active in the input reports of one device. A device may spread its usages over several
/// reports, so a report says nothing of the usages of another id.
///
/// It belongs to a decoder and is used on the device's report thread only. `DeviceMute` hears from it of each
/// press of the mute button, and of each change of a link. A first report counts as such a change when it
/// tells of nothing but links.
class ActiveUsages {
public:
    explicit ActiveUsages(IDevice* device, uint16_t page = kVendorPage);

    /// Compares the report with the last one of its id, and keeps it for the next call. A usage that a short
    /// report lacks counts as inactive. Returns nothing when no input report of the device can hold usages of
    /// the page. Throws DevMgrExc when the report cannot be read; the last one then stays.
    std::optional<UsageChanges> update(IDeviceUsage& input, const uint8_t* report, int32_t length);

private:
    const uint16_t m_page;
    const std::shared_ptr<DeviceMute> m_mute;
    std::map<uint8_t, std::vector<USAGE>> m_active; ///< by report id
};
