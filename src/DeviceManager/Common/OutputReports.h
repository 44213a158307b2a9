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
    /// Fills the report as it was last written under this id; `send` then changes and sends it. With `keep`
    /// later writes repeat what it holds then, whether the device took it or not.
    DMResult write(IDeviceUsage& report, uint8_t id, bool keep, const std::function<DMResult()>& send);
    /// The next write begins anew, as the device does when it comes back.
    void forget();

private:
    std::mutex m_mutex; ///< held for a whole write
    std::map<uint8_t, std::vector<uint8_t>> m_last;
};
