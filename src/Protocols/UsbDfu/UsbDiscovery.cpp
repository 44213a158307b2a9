#include "Protocols/UsbDfu/UsbDiscovery.h"

#include <optional>
#include <string>
#include <vector>

namespace xj {

using Platform::UsbDeviceInfo;
using Platform::UsbWatch;

void UsbDiscovery::setFilter(const std::vector<UsbFilter>& filters) {
    const std::lock_guard lock(m_mutex);
    m_filters = filters;
}

void UsbDiscovery::setFilter(const UsbIdentifier& id) {
    UsbFilter filter(id.vendorId(), id.productId());
    filter.locationId().set(id.locationId());
    setFilter(filter);
}

void UsbDiscovery::setLocationFilter(uint32_t location) {
    UsbFilter filter;
    filter.locationId().set(location);
    setFilter(filter);
}

void UsbDiscovery::setCallback(Callback callback) {
    const std::lock_guard starting(m_startMutex);
    const bool wasActive = m_active;
    stop();
    m_callback = std::move(callback);
    if (wasActive) start();
}

bool UsbDiscovery::start() {
    const std::lock_guard starting(m_startMutex);
    if (m_active.exchange(true)) return true;
    m_watch = UsbWatch::start("UsbDiscovery", [this](UsbWatch::Event event, const UsbDeviceInfo& device) {
        if (event == UsbWatch::Event::Removed)
            removeDevice(device);
        else if (passesFilter(device))
            addDevice(device);
    });
    return m_active = m_watch != nullptr;
}

void UsbDiscovery::stop() {
    const std::lock_guard stopping(m_startMutex);
    m_watch.reset();
    m_active = false;
    const std::lock_guard lock(m_mutex);
    m_records.clear();
}

bool UsbDiscovery::passesFilter(const UsbDeviceInfo& device) const {
    const std::lock_guard lock(m_mutex);
    return m_filters.empty() || std::ranges::any_of(m_filters, [&](const UsbFilter& filter) {
               return filter.matches(device.vendorId, device.productId, device.release, device.locationId);
           });
}

void UsbDiscovery::addDevice(const UsbDeviceInfo& device) {
    const DeviceInfo info{.locationId = device.locationId,
                          .vendorId = device.vendorId,
                          .productId = device.productId,
                          .deviceRelease = device.release,
                          .deviceClass = device.deviceClass,
                          .deviceSubClass = device.subClass,
                          .deviceProtocol = device.protocol,
                          .manufacturer = device.manufacturer,
                          .product = device.product,
                          .serialNumber = device.serialNumber,
                          .name = device.product.empty() ? "Unidentified device from " +
                                                               UsbDevice::lookupVendorName(device.vendorId)
                                                         : device.product};
    {
        const std::lock_guard lock(m_mutex);
        m_records.push_back({device.systemPath, info});
    }
    if (m_callback) m_callback(info.identifier(), true);
}

void UsbDiscovery::removeDevice(const UsbDeviceInfo& device) {
    std::unique_lock lock(m_mutex);
    const bool wasKnown = std::erase_if(
        m_records, [&](const DeviceRecord& record) { return record.systemPath == device.systemPath; });
    lock.unlock();
    if (wasKnown && m_callback) m_callback({device.vendorId, device.productId, device.locationId}, false);
}

size_t UsbDiscovery::deviceCount() const {
    const std::lock_guard lock(m_mutex);
    return m_records.size();
}

void UsbDiscovery::getDevices(std::list<UsbIdentifier>& devices) const {
    devices.clear();
    const std::lock_guard lock(m_mutex);
    for (const DeviceRecord& record : m_records)
        devices.push_back(record.info.identifier());
}

bool UsbDiscovery::getDeviceInfo(DeviceInfo& info, const UsbIdentifier& id) const {
    const std::lock_guard lock(m_mutex);
    const auto found =
        std::ranges::find(m_records, id, [](const DeviceRecord& record) { return record.info.identifier(); });
    info = found == m_records.end() ? DeviceInfo() : found->info;
    return found != m_records.end();
}

bool UsbDiscovery::isDevicePresent(const UsbIdentifier& id) const {
    DeviceInfo info;
    return getDeviceInfo(info, id);
}

bool UsbDiscovery::getDriverInfo(std::string& name, std::vector<std::string>& drivers,
                                 const UsbIdentifier& id) {
    return UsbDevice::getDriverInfo(name, drivers, id.vendorId(), id.productId(), id.locationId()) ==
           kIOReturnSuccess;
}

bool UsbDiscovery::getDeviceAtLocation(UsbIdentifier& id, uint32_t location) {
    const std::optional<UsbDeviceInfo> device = Platform::usbDeviceAt(location);
    id = device ? UsbIdentifier(device->vendorId, device->productId, location) : UsbIdentifier();
    return device.has_value();
}

} // namespace xj
