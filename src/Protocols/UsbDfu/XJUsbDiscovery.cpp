#include "Protocols/UsbDfu/XJUsbDiscovery.h"

#include <cstdio>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace {

xj::UsbFilter filterOf(const XJUsbFilter& filter) {
    return filter.getUsbFilter();
}

xj::UsbFilter filterOf(const XJUsbDictionary& device) {
    xj::UsbFilter filter;
    if (const auto id = xj_UsbDictionaryNumber(device, "VendorID")) filter.vendorId().set(*id & UINT16_MAX);
    if (const auto id = xj_UsbDictionaryNumber(device, "ProductID")) filter.productId().set(*id & UINT16_MAX);
    if (const auto id = xj_UsbDictionaryNumber(device, "LocationID"))
        filter.locationId().set(*id & UINT32_MAX);
    return filter;
}

XJUsbDictionary dictionaryOf(const xj::UsbDiscovery::DeviceInfo& info) {
    // clang-format off
    return {
        {"DeviceName",         info.name},
        {"ManufacturerString", info.manufacturer},
        {"ProductString",      info.product},
        {"SerialNumberString", info.serialNumber},
        {"LocationID",         info.locationId},
        {"VendorID",           info.vendorId},
        {"ProductID",          info.productId},
        {"DeviceRelease",      info.deviceRelease},
        {"DeviceClass",        info.deviceClass},
        {"DeviceSubClass",     info.deviceSubClass},
        {"DeviceProtocol",     info.deviceProtocol},
    };
    // clang-format on
}

} // namespace

std::optional<uint64_t> xj_UsbDictionaryNumber(const XJUsbDictionary& device, const std::string& key) {
    const auto found = device.find(key);
    if (found == device.end() || !std::holds_alternative<uint64_t>(found->second)) return std::nullopt;
    return std::get<uint64_t>(found->second);
}

bool xj_UsbDictionaryToUsbIdentifiers(uint16_t& vendor, uint16_t& product, uint32_t& location,
                                      const XJUsbDictionary& device) {
    const auto vendorId = xj_UsbDictionaryNumber(device, "VendorID");
    const auto productId = xj_UsbDictionaryNumber(device, "ProductID");
    const auto locationId = xj_UsbDictionaryNumber(device, "LocationID");
    vendor = static_cast<uint16_t>(vendorId.value_or(0));
    product = static_cast<uint16_t>(productId.value_or(0));
    location = static_cast<uint32_t>(locationId.value_or(0));
    return vendorId && productId && locationId;
}

template <typename Number>
void XJUsbFilter::Range<Number>::setString(const std::string& text) {
    unsigned long long first = 0, second = 0;
    char separator = 0;
    if (std::sscanf(text.c_str(), "%llu %c %llu", &first, &separator, &second) < 3) second = first;
    set(static_cast<Number>(first), static_cast<Number>(second));
}

template <typename Number>
std::string XJUsbFilter::Range<Number>::string() const {
    return low == high ? std::to_string(low) : std::to_string(low) + "-" + std::to_string(high);
}

template struct XJUsbFilter::Range<uint16_t>;
template struct XJUsbFilter::Range<uint32_t>;

xj::UsbFilter XJUsbFilter::getUsbFilter() const {
    xj::UsbFilter filter;
    filter.vendorId().set(vendorId.low, vendorId.high);
    filter.productId().set(productId.low, productId.high);
    filter.deviceRelease().set(deviceRelease.low, deviceRelease.high);
    filter.locationId().set(locationId.low, locationId.high);
    return filter;
}

XJUsbDiscovery::XJUsbDiscovery(Platform::SerialQueue& runLoop) : m_calls(runLoop) {
    m_discovery.setCallback(
        [this](const xj::UsbIdentifier&, bool) { m_calls.post([this] { sendDelegateNotification(); }); });
}

void XJUsbDiscovery::setDelegate(Delegate delegate) {
    const std::lock_guard lock(m_mutex);
    m_delegate.swap(delegate);
}

void XJUsbDiscovery::sendDelegateNotification() {
    std::unique_lock lock(m_mutex);
    const Delegate delegate = m_delegate;
    lock.unlock();
    if (delegate) delegate(*this);
}

void XJUsbDiscovery::setFilter(const std::vector<Filter>& filters) {
    std::vector<xj::UsbFilter> list;
    for (const Filter& filter : filters)
        list.push_back(std::visit([](const auto& given) { return filterOf(given); }, filter));
    m_discovery.setFilter(list);
}

std::vector<XJUsbDictionary> XJUsbDiscovery::knownDevices() const {
    std::list<xj::UsbIdentifier> ids;
    m_discovery.getDevices(ids);
    std::vector<XJUsbDictionary> devices;
    for (const xj::UsbIdentifier& id : ids)
        if (xj::UsbDiscovery::DeviceInfo info; m_discovery.getDeviceInfo(info, id))
            devices.push_back(dictionaryOf(info));
    return devices;
}
