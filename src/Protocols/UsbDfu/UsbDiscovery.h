#pragma once

#include "Protocols/UsbDfu/UsbDevice.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace xj {

/// Four inclusive ranges, which match everything at first.
class UsbFilter {
public:
    struct Range {
        uint32_t low = 0;
        uint32_t high = UINT32_MAX;

        void set(uint32_t value) { set(value, value); }
        void set(uint32_t a, uint32_t b) { *this = {std::min(a, b), std::max(a, b)}; }
        void wildcard() { *this = {}; }
        void clear() { wildcard(); }
        bool matches(uint32_t value) const { return low <= value && value <= high; }
    };

    UsbFilter() = default;
    explicit UsbFilter(uint16_t vendor) { m_vendorId.set(vendor); }
    UsbFilter(uint16_t vendor, uint16_t product) : UsbFilter(vendor) { m_productId.set(product); }

    Range& vendorId() { return m_vendorId; }
    Range& productId() { return m_productId; }
    Range& deviceRelease() { return m_deviceRelease; }
    Range& locationId() { return m_locationId; }
    void clear() { *this = {}; }
    bool matches(uint16_t vendor, uint16_t product, uint16_t release, uint32_t location) const {
        return m_vendorId.matches(vendor) && m_productId.matches(product) &&
               m_deviceRelease.matches(release) && m_locationId.matches(location);
    }

private:
    Range m_vendorId;
    Range m_productId;
    Range m_deviceRelease;
    Range m_locationId;
};

/// Keeps a record of each USB device that passes its filters, and reports arrivals and removals. It opens no
/// device. Any thread may call; the callback may call everything but `start`, `stop`, `setCallback` and
/// `clearCallback`.
class UsbDiscovery {
public:
    /// Runs inside `start` for the devices that are present, later on the discovery's thread.
    using Callback = std::function<void(const UsbIdentifier&, bool arrived)>;

    struct DeviceInfo {
        uint32_t locationId = 0;
        uint16_t vendorId = 0;
        uint16_t productId = 0;
        uint16_t deviceRelease = 0;
        uint8_t deviceClass = 0;
        uint8_t deviceSubClass = 0;
        uint8_t deviceProtocol = 0;
        std::string manufacturer;
        std::string product;
        std::string serialNumber;
        std::string name; ///< never empty

        void clear() { *this = {}; }
        UsbIdentifier identifier() const { return {vendorId, productId, locationId}; }
    };

    ~UsbDiscovery() { stop(); }

    /// A device passes when there is no filter or one matches. A change counts only for later arrivals.
    void setFilter(const std::vector<UsbFilter>& filters);
    void setFilter(const UsbFilter& filter) { setFilter(std::vector{filter}); }
    void setFilter(uint16_t vendor) { setFilter(UsbFilter(vendor)); }
    void setFilter(uint16_t vendor, uint16_t product) { setFilter(UsbFilter(vendor, product)); }
    void setFilter(const UsbIdentifier& id);
    void setLocationFilter(uint32_t location);
    void clearFilter() { setFilter(std::vector<UsbFilter>()); }

    /// An active discovery starts anew, and so reports the present devices to the new callback.
    void setCallback(Callback callback);
    template <typename T>
    void setCallback(T& object, void (T::*function)(const UsbIdentifier&, bool)) {
        setCallback(std::bind_front(function, &object));
    }
    void clearCallback() { setCallback(nullptr); }

    /// Returns false when udev is missing.
    bool start();
    /// Forgets the records without a report, and waits for a running callback.
    void stop();
    bool isActive() const { return m_active; }

    size_t deviceCount() const;
    /// Lists the devices in the order of their arrival.
    void getDevices(std::list<UsbIdentifier>& devices) const;
    /// Clears `info` when there is no such record.
    bool getDeviceInfo(DeviceInfo& info, const UsbIdentifier& id) const;
    bool isDevicePresent(const UsbIdentifier& id) const;

    /// `getDriverInfo` and `getDeviceAtLocation` ask the system, not the records.
    static bool getDriverInfo(std::string& name, std::vector<std::string>& drivers, const UsbIdentifier& id);
    static bool getDeviceAtLocation(UsbIdentifier& id, uint32_t location);

private:
    struct DeviceRecord {
        std::string systemPath;
        DeviceInfo info;
    };

    bool passesFilter(const Platform::UsbDeviceInfo& device) const;
    void addDevice(const Platform::UsbDeviceInfo& device);
    void removeDevice(const Platform::UsbDeviceInfo& device);

    std::recursive_mutex m_startMutex; ///< guards the watch; the discovery's thread never takes it
    std::unique_ptr<Platform::UsbWatch> m_watch;
    Callback m_callback; ///< changes only while there is no watch
    std::atomic<bool> m_active = false;

    mutable std::mutex m_mutex;
    std::vector<DeviceRecord> m_records;
    std::vector<UsbFilter> m_filters;
};

} // namespace xj
