#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <set>

class WQAddress;

/// The ids that a device's metadata lists and the host knows.
struct WQCapabilities {
    bool isCommandSupported(uint16_t id) const { return commands.contains(id); }
    bool isSettingSupported(uint16_t id) const { return settings.contains(id); }
    bool isEventSupported(uint16_t id) const { return events.contains(id); }

    std::set<uint16_t> events;
    std::set<uint16_t> commands;
    std::set<uint16_t> settings;
    std::set<uint8_t> byteIds;
};

/// A device behind the attached one, as the target of an exchange. It has no lock: do not change a record
/// that an exchange may be using, but hand out copies.
class WQConnectedDeviceData : public WQCapabilities {
public:
    virtual ~WQConnectedDeviceData() = default;

    std::shared_ptr<WQAddress> address;
    /// All copies share it. An exchange stops waiting for a device that has left.
    std::shared_ptr<std::atomic<bool>> hasLeft = std::make_shared<std::atomic<bool>>(false);
};

/// How a port is connected, in the numbers that devices report.
enum eWQPortTechnology : int32_t {
    WQ_PORT_TECHNOLOGY_UNKNOWN = 0,
    WQ_PORT_TECHNOLOGY_HEADSET = 3,
};
