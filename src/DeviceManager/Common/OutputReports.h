#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

class IDeviceUsage;

/// What was last written into the output reports of one device. A write sends a whole report, so all host
/// commands of the device share this object (`sharedByDevice`): none undoes what another has set.
class OutputReports {
public:
    /// Fills `report` with the bytes that were last written under this id, and calls `send`, which changes
    /// and sends it. With `keep`, later writes start from the changed bytes, whether or not the device took
    /// them.
    DMResult write(IDeviceUsage& report, uint8_t id, bool keep, const std::function<DMResult()>& send);
    /// Forgets what was written, so that the next write starts from an empty report, as a device does after
    /// it has been plugged in again.
    void forget();

private:
    std::mutex m_mutex; ///< held for a whole write
    std::map<uint8_t, std::vector<uint8_t>> m_last;
};
