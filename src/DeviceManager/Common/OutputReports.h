#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

class DeviceMute;
class IDevice;
class IDeviceUsage;

/// What was last written into the output reports of one device. A write sends a whole report, so all host
/// commands of the device share this object (`sharedByDevice`): none undoes what another has set.
///
/// The device changes its mute and its lines by itself too. Each report repeats them as they are now
/// (`DeviceMute`), not as they were written last.
class OutputReports {
public:
    using Step = std::function<DMResult()>;

    explicit OutputReports(IDevice* device);

    /// Fills `report` with the bytes that were last written under this id, and calls `change` and, when that
    /// succeeded, `send`. With `keep`, later writes start from the changed bytes, whether or not the device
    /// took them.
    ///
    /// Some devices act on a mute or link bit only when it differs from the last report. Where `change` sets
    /// it to what that report said, but the device has changed since, `send` is called twice: first for the
    /// present state.
    DMResult write(IDeviceUsage& report, uint8_t id, bool keep, const Step& change, const Step& send);
    /// Forgets what was written, so that the next write starts from an empty report, with the mute and the
    /// audio link as they are.
    void forget();

private:
    using Bytes = std::vector<uint8_t>;
    struct Report {
        Bytes kept; ///< the next write starts from these
        Bytes sent;
    };

    const std::shared_ptr<DeviceMute> m_mute;
    /// Used only while a `DeviceMute::Report` is held.
    std::map<uint8_t, Report> m_reports;
};
