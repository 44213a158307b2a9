#include "Platform/Usb.h"

#include "Base/Trace.h"
#include "Platform/PollLoop.h"
#include "Platform/Udev.h"
#include "Platform/UsbLocation.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <stdexcept>

namespace Platform {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kDeviceLength = 18;
constexpr size_t kConfigurationLength = 9;
constexpr size_t kInterfaceLength = 9;
constexpr size_t kEndpointLength = 7;
constexpr uint8_t kInterfaceType = 4;
constexpr uint8_t kEndpointType = 5;

constexpr const char* kVendorLists[] = {"/usr/share/misc/usb.ids", "/usr/share/hwdata/usb.ids"};

uint16_t wordAt(Bytes bytes, size_t offset) {
    return static_cast<uint16_t>(bytes[offset] | bytes[offset + 1] << 8);
}

std::vector<UsbInterfaceInfo> interfacesOf(Bytes rest) {
    std::vector<UsbInterfaceInfo> interfaces;
    for (; rest.size() >= 2 && rest[0] >= 2 && rest[0] <= rest.size(); rest = rest.subspan(rest[0])) {
        if (rest[1] == kInterfaceType && rest[0] >= kInterfaceLength)
            interfaces.push_back({rest[2], rest[3], rest[5], rest[6], rest[7]});
        if (rest[1] == kEndpointType && rest[0] >= kEndpointLength && !interfaces.empty())
            interfaces.back().endpoints.push_back(
                {rest[2], static_cast<uint8_t>(rest[3] & 3), wordAt(rest, 4), rest[6]});
    }
    return interfaces;
}

uint8_t numberOf(const std::string& text) {
    return static_cast<uint8_t>(std::strtoul(text.c_str(), nullptr, 10));
}

/// Unlike a stream's iterator, `get` throws nothing when the device leaves in the middle.
std::vector<uint8_t> contentsOf(const std::string& path) {
    std::vector<uint8_t> bytes;
    std::ifstream file(path, std::ios::binary);
    for (char byte = 0; file.get(byte);)
        bytes.push_back(static_cast<uint8_t>(byte));
    return bytes;
}

/// Returns nothing for an interface, and for a device that has just left.
std::optional<UsbDeviceInfo> describe(udev_device* device) {
    if (textOf(udev_device_get_devtype(device)) != "usb_device") return std::nullopt;
    UsbDeviceInfo info;
    info.systemPath = textOf(udev_device_get_syspath(device));
    if (!info.readDescriptors(contentsOf(info.systemPath + "/descriptors"))) return std::nullopt;
    info.bus = numberOf(attributeOf(device, "busnum"));
    info.address = numberOf(attributeOf(device, "devnum"));
    info.locationId = usbLocationId(textOf(udev_device_get_sysname(device)));
    if (info.locationId == 0) info.locationId = usbLocationId(info.bus, nullptr, 0); // a root hub
    info.manufacturer = attributeOf(device, "manufacturer");
    info.product = attributeOf(device, "product");
    info.serialNumber = attributeOf(device, "serial");
    info.configurationValue = numberOf(attributeOf(device, "bConfigurationValue"));
    return info;
}

std::string vendorNameIn(const std::filesystem::path& list, uint32_t vendorId) {
    char start[16];
    const size_t length = std::snprintf(start, sizeof(start), "%04x  ", vendorId);
    std::ifstream file(list);
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(start)) return line.substr(length);
    return {};
}

class UdevUsbWatch : public UsbWatch {
public:
    UdevUsbWatch(const std::string& threadName, Callback callback)
        : m_callback(std::move(callback)), m_loop(threadName) {
        for (const Udev<udev_device>& device : presentDevices(m_monitor.context(), "usb"))
            add(device.get(), Event::Present);
        m_monitor.watch(m_loop, std::bind_front(&UdevUsbWatch::onEvent, this));
    }

private:
    void onEvent(const std::string& action, udev_device* device) {
        if (action == "add") add(device, Event::Arrived);
        if (action != "remove") return;
        if (const auto known = m_devices.extract(textOf(udev_device_get_syspath(device))))
            m_callback(Event::Removed, known.mapped());
    }

    void add(udev_device* device, Event event) {
        const std::optional<UsbDeviceInfo> info = describe(device);
        // A late event may find the device's successor at the port, whose own event is still to come.
        if (!info || info->address != numberOf(propertyOf(device, "DEVNUM"))) return;
        if (m_devices.emplace(info->systemPath, *info).second) m_callback(event, *info);
    }

    const Callback m_callback;
    UdevMonitor m_monitor{"usb", "usb_device"};
    /// Only the loop's thread uses it once the monitor is watched.
    std::map<std::string, UsbDeviceInfo> m_devices;
    PollLoop m_loop; ///< last, so that it ends first
};

} // namespace

bool UsbDeviceInfo::readDescriptors(Bytes descriptors) {
    if (descriptors.size() < kDeviceLength) return false;
    deviceClass = descriptors[4];
    subClass = descriptors[5];
    protocol = descriptors[6];
    vendorId = wordAt(descriptors, 8);
    productId = wordAt(descriptors, 10);
    release = wordAt(descriptors, 12);
    manufacturerIndex = descriptors[14];
    productIndex = descriptors[15];
    serialNumberIndex = descriptors[16];

    configurations.clear();
    for (Bytes rest = descriptors.subspan(kDeviceLength); rest.size() >= kConfigurationLength;) {
        const Bytes own = rest.first(std::clamp<size_t>(wordAt(rest, 2), kConfigurationLength, rest.size()));
        configurations.push_back({own[5], std::vector(own.begin(), own.end()), interfacesOf(own)});
        rest = rest.subspan(own.size());
    }
    return true;
}

const UsbConfigurationInfo* UsbDeviceInfo::activeConfiguration() const {
    const auto found = std::ranges::find(configurations, configurationValue, &UsbConfigurationInfo::value);
    return configurationValue == 0 || found == configurations.end() ? nullptr : &*found;
}

std::vector<UsbDeviceInfo> usbDevices() {
    std::vector<UsbDeviceInfo> devices;
    const Udev<udev> context(udev_new());
    for (const Udev<udev_device>& device : presentDevices(context.get(), "usb"))
        if (std::optional<UsbDeviceInfo> info = describe(device.get())) devices.push_back(std::move(*info));
    return devices;
}

std::optional<UsbDeviceInfo> usbDeviceAt(uint32_t locationId) {
    for (UsbDeviceInfo& device : usbDevices())
        if (device.locationId == locationId) return std::move(device);
    return std::nullopt;
}

std::vector<std::string> usbDriversOf(const UsbDeviceInfo& device) {
    std::vector<std::string> drivers;
    const Udev<udev> context(udev_new());
    for (const Udev<udev_device>& interface : presentDevices(context.get(), "usb")) {
        udev_device* const parent = udev_device_get_parent(interface.get());
        const std::string driver = propertyOf(interface.get(), "DRIVER");
        if (!driver.empty() && parent && textOf(udev_device_get_syspath(parent)) == device.systemPath &&
            textOf(udev_device_get_devtype(interface.get())) == "usb_interface")
            drivers.push_back(driver);
    }
    return drivers;
}

std::string usbVendorName(uint32_t vendorId, const std::filesystem::path& list) {
    if (!list.empty()) return vendorNameIn(list, vendorId);
    for (const char* const systemList : kVendorLists)
        if (std::string name = vendorNameIn(systemList, vendorId); !name.empty()) return name;
    return {};
}

std::unique_ptr<UsbWatch> UsbWatch::start(const std::string& threadName, Callback callback) {
    try {
        return std::make_unique<UdevUsbWatch>(threadName, std::move(callback));
    } catch (const std::runtime_error& error) {
        LOG_WARN("USB devices are not watched: %s", error.what());
        return nullptr;
    }
}

} // namespace Platform
