#pragma once

#include "Protocols/UsbDfu/UsbDevice.h"

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// What a driver shield tells of itself. The layout is fixed.
struct com_corvex_driver_CorvexDriverShieldInfo {
    static constexpr uint16_t kMajorVersion = 4;
    static constexpr uint16_t kMinorVersion = 5;

    /// Fills in the record, with this client's version. A long description is cut, and null counts as an
    /// empty one.
    void init(uint16_t clients, uint16_t targets, uint32_t value, const char* description);
    void clear() { *this = {}; }

    bool isValid() const { return majorVersion != 0 && text[sizeof(text) - 1] == '\0'; }
    bool isCompatible() const { return isValid() && majorVersion == kMajorVersion; }
    bool isOlder() const { return isValid() && version() < std::pair(kMajorVersion, kMinorVersion); }
    bool isNewer() const { return isValid() && version() > std::pair(kMajorVersion, kMinorVersion); }
    std::pair<uint16_t, uint16_t> version() const { return {majorVersion, minorVersion}; }

    uint16_t majorVersion = 0;
    uint16_t minorVersion = 0;
    uint16_t maxClients = 0;
    uint16_t maxTargets = 0;
    uint32_t driverValue = 0;
    uint32_t reserved = 0;
    char text[112] = {};
};

/// Describes the devices to keep from the system's drivers. A new object matches all devices. The layout is
/// fixed.
class com_corvex_driver_CorvexDriverShieldTarget {
public:
    struct Range {
        void set(uint32_t value) { set(value, value); }
        void set(uint32_t a, uint32_t b) { *this = {std::min(a, b), std::max(a, b)}; }
        bool matches(uint32_t value) const { return low <= value && value <= high; }

        uint32_t low = 0;
        uint32_t high = 0xFFFFFFFF;
    };

    com_corvex_driver_CorvexDriverShieldTarget() = default;
    explicit com_corvex_driver_CorvexDriverShieldTarget(uint16_t vendor) : m_vendorId{vendor, vendor} {}
    com_corvex_driver_CorvexDriverShieldTarget(uint16_t vendor, uint16_t product)
        : m_vendorId{vendor, vendor}, m_productId{product, product} {}
    void clear() { *this = {}; }

    Range& vendorId() { return m_vendorId; }
    Range& productId() { return m_productId; }
    Range& deviceRelease() { return m_deviceRelease; }
    Range& locationId() { return m_locationId; }
    bool matches(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location) const {
        return m_vendorId.matches(vendor) && m_productId.matches(product) &&
               m_deviceRelease.matches(release) && m_locationId.matches(location);
    }

private:
    [[maybe_unused]] uint16_t m_reserved[4] = {};
    Range m_vendorId, m_productId, m_deviceRelease, m_locationId;
};

namespace xj {

using DriverShieldInfo = com_corvex_driver_CorvexDriverShieldInfo;
using DriverShieldTarget = com_corvex_driver_CorvexDriverShieldTarget;

/// One client's connection to a driver shield, which keeps the system's drivers away from a device.
class DriverShieldConnection {
public:
    virtual ~DriverShieldConnection() = default;

    virtual IOReturn userClientGetInfo(DriverShieldInfo& info) = 0;
    virtual IOReturn userClientOpen() = 0;
    virtual IOReturn userClientClose() = 0;
    /// Replaces the list of targets.
    virtual IOReturn userClientSetTargets(std::span<const DriverShieldTarget> targets) = 0;
    /// When `capture` is false, it only asks whether the device could be captured.
    virtual IOReturn userClientCaptureDevice(bool capture, uint16_t vendor, uint16_t product,
                                             uint16_t release, uint32_t location) = 0;
};

/// The shield that is shipped. Claiming an interface already takes it from its driver, so this one lives in
/// the process, only keeps its targets, and grants the capture of every device that is present.
std::unique_ptr<DriverShieldConnection> connectToBuiltInShield();

/// The client of a driver shield, for one thread at a time. A failure returns false. When the shield refuses
/// to open, to change its targets or to capture a device, a line also goes to standard error.
class DriverShield {
public:
    /// Gives null while no shield is installed.
    using Connector = std::function<std::unique_ptr<DriverShieldConnection>()>;

    explicit DriverShield(Connector connector = connectToBuiltInShield) : m_connector(std::move(connector)) {}
    ~DriverShield() { disconnect(); }

    bool connect();
    void disconnect();
    /// Connects first if needed. A shield of another major version never opens.
    bool open();
    void close();

    /// These connect, and read the shield's record once for each connection.
    bool getDriverInfo();
    bool isDriverInstalled() { return getDriverInfo(); }
    bool isDriverCompatible() { return getDriverInfo() && m_info.isCompatible(); }
    bool isDriverOlder() { return getDriverInfo() && m_info.isOlder(); }
    bool isDriverNewer() { return getDriverInfo() && m_info.isNewer(); }
    uint16_t maxClients() { return getDriverInfo() ? m_info.maxClients : 0; }
    uint16_t maxTargets() { return getDriverInfo() ? m_info.maxTargets : 0; }

    /// These need an open client. A list of more than `maxTargets` is refused whole.
    bool setTargets(std::span<const DriverShieldTarget> targets);
    bool setTargets(const DriverShieldTarget& target) { return setTargets({&target, 1}); }
    bool clearTargets();
    bool canCaptureDevice(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location);
    bool captureDevice(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location);

private:
    const Connector m_connector;
    std::unique_ptr<DriverShieldConnection> m_connection;
    bool m_isOpen = false;
    DriverShieldInfo m_info;
};

} // namespace xj

/// An open driver shield that takes its targets as plain values.
class XJDriverShield {
public:
    /// Exact values under "VendorID", "ProductID", "DeviceRelease" and "LocationID"; an absent key matches
    /// any value.
    using Target = std::map<std::string, uint32_t>;

    /// Returns null when the shield cannot be opened.
    static std::unique_ptr<XJDriverShield>
    create(xj::DriverShield::Connector connector = xj::connectToBuiltInShield);

    bool setTargetVendorID(uint16_t vendor) { return m_shield.setTargets(xj::DriverShieldTarget(vendor)); }
    bool setTargetVendorID(uint16_t vendor, uint16_t product) {
        return m_shield.setTargets(xj::DriverShieldTarget(vendor, product));
    }
    bool setTargetLocationID(uint32_t location) { return setTargets({Target{{"LocationID", location}}}); }
    bool setTargets(const std::vector<Target>& targets);
    bool clearTargets() { return m_shield.clearTargets(); }

private:
    explicit XJDriverShield(xj::DriverShield::Connector connector) : m_shield(std::move(connector)) {}

    xj::DriverShield m_shield;
};
