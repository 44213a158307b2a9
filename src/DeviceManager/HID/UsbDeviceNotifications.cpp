#include "DeviceManager/HID/UsbDeviceNotifications.h"

#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Protocols/UsbDfu/XJUsbDiscovery.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>
#include <vector>

using Platform::UsbDeviceInfo;
using Platform::UsbWatch;

namespace {

constexpr uint16_t kCsrInDfuMode[] = {0x0001, 0xFFFF};

template <typename Items, typename Item>
bool contains(const Items& items, const Item& item) {
    return std::ranges::find(items, item) != std::end(items);
}

std::string pathOf(const char* kind, uint16_t vendor, uint16_t product, uint32_t location,
                   uint16_t deviceClass, uint16_t protocol, uint16_t subClass) {
    char path[127];
    std::snprintf(path, sizeof(path), "%s_Device:vid_%04hx_pid_%04hx_lid_%x_dc_%04hx_dp_%04hx_dsc_%04hx",
                  kind, vendor, product, location, deviceClass, protocol, subClass);
    return path;
}

bool ConfigureAnchorDevice(Platform::UsbConnection& device) {
    if (device.info().configurations.empty()) return false;
    const uint8_t value = device.info().configurations[0].value;
    const int error = device.setConfiguration(value);
    if (error != 0)
        LOG_ERROR(
            "hidal:PNXDeviceNotification:ConfigureAnchorDevice: Unable to set configuration to value: %d, "
            "error: 0x%x",
            value, error);
    return error == 0;
}

void configurePnx(const UsbDeviceInfo& device) {
    if (device.configurationValue == 0) {
        int error = 0;
        const auto connection = Platform::openUsbDevice(device, &error);
        if (!connection) {
            LOG_ERROR("hidal:PNXDeviceNotification:RawDeviceAdded: Unable to open USB device, error: 0x%x",
                      error);
            return;
        }
        if (!ConfigureAnchorDevice(*connection)) {
            LOG_ERROR(
                "hidal:PNXDeviceNotification:RawDeviceAdded: Unable to configure device, error: 0xffffffff");
            return;
        }
    }
    LOG_DEBUG(
        "hidal:PNXDeviceNotification:RawDeviceAdded: PNX device successfully configured as a HID deivce");
}

void reanimate(const UsbDeviceInfo& device) {
    int error = 0;
    const auto connection = Platform::openUsbDevice(device, &error);
    if (!connection) {
        LOG_ERROR("HIDAL_DeviceReanimator:reanimateDevices: Unable to open USB device, error: 0x%x", error);
        return;
    }
    // The interfaces are claimed first. Otherwise the HID driver would stay bound through the reset, and its
    // devices would neither leave nor arrive.
    constexpr uint8_t kHidClass = 3;
    if (const Platform::UsbConfigurationInfo* const configuration = device.activeConfiguration())
        for (const Platform::UsbInterfaceInfo& interface : configuration->interfaces)
            if (interface.interfaceClass == kHidClass) connection->claim(interface.number);
    connection->reset();
}

} // namespace

bool USBRawDeviceNotification::startListen() {
    if (m_watch) return true;
    m_watch = UsbWatch::start(
        "USBRawDevice_Monitor_Thread", [this](UsbWatch::Event event, const UsbDeviceInfo& device) {
            if (event == UsbWatch::Event::Removed)
                m_delegate.USBRawDeviceNotificationListenerEventHandler(DeviceRemoval, "");
            if (event != UsbWatch::Event::Arrived) return;
            const std::string path = pathOf("USB", device.vendorId, device.productId, device.locationId,
                                            device.deviceClass, device.protocol, device.subClass);
            m_delegate.USBRawDeviceNotificationListenerEventHandler(DeviceArrival, path);
        });
    return m_watch != nullptr;
}

bool PNXDeviceNotification::startListen() {
    if (m_watch) return true;
    m_watch =
        UsbWatch::start("PNXDevice_Monitor_Thread", [](UsbWatch::Event event, const UsbDeviceInfo& device) {
            if (event != UsbWatch::Event::Removed && device.vendorId == kPnxVendorId &&
                device.productId == ProductId::kPnxBootloader)
                configurePnx(device);
        });
    return m_watch != nullptr;
}

// --- CSR chips ---------------------------------------------------------------------------------------------

CSRDeviceNotification::CSRDeviceNotification(CSRDeviceNotificationListener& listener,
                                             Platform::SerialQueue& runLoop)
    : m_delegate(listener), m_usbDiscovery(std::make_unique<XJUsbDiscovery>(runLoop)) {
    m_usbDiscovery->setDelegate([this](XJUsbDiscovery&) { usbDiscoveryKnownDevicesDidChange(); });
    m_usbDiscovery->setFilter({XJUsbFilter(kCorvexVendorId)});
}

CSRDeviceNotification::~CSRDeviceNotification() = default;

bool CSRDeviceNotification::startListen() {
    LOG_DEBUG("hidal:CSRDeviceNotification:startListen");
    if (m_usbDiscovery->isActive()) return true;
    if (!m_usbDiscovery->start()) {
        LOG_ERROR("hidal:CSRDeviceNotification:startListen failed");
        return false;
    }
    m_knownDevices = presentPaths();
    return true;
}

void CSRDeviceNotification::stopListen() {
    LOG_DEBUG("hidal:CSRDeviceNotification:stopListen");
    m_usbDiscovery->stop();
    m_knownDevices.clear();
}

std::vector<std::string> CSRDeviceNotification::presentPaths() const {
    std::vector<std::string> paths;
    for (const XJUsbDictionary& device : m_usbDiscovery->knownDevices()) {
        const auto number = [&](const char* key) { return xj_UsbDictionaryNumber(device, key).value_or(0); };
        if (contains(kCsrInDfuMode, number("ProductID")))
            paths.push_back(pathOf("CSR", number("VendorID"), number("ProductID"), number("LocationID"),
                                   number("DeviceClass"), number("DeviceProtocol"),
                                   number("DeviceSubClass")));
    }
    return paths;
}

std::vector<std::wstring> CSRDeviceNotification::getAllAttachedCSRDevicesPaths() const {
    std::vector<std::wstring> paths;
    for (const std::string& path : presentPaths())
        paths.push_back(wide(path));
    return paths;
}

void CSRDeviceNotification::usbDiscoveryKnownDevicesDidChange() {
    const std::vector<std::string> before = std::exchange(m_knownDevices, presentPaths());
    for (const std::string& path : before)
        if (!contains(m_knownDevices, path))
            m_delegate.CSRDeviceNotificationListenerEventHandler(DeviceRemoval, path);
    for (const std::string& path : m_knownDevices)
        if (!contains(before, path))
            m_delegate.CSRDeviceNotificationListenerEventHandler(DeviceArrival, path);
}

// --- After sleep -------------------------------------------------------------------------------------------

bool HIDAL_DeviceReanimator::needsReanimation(const std::wstring& path) {
    return isIn(ProductSet::kResetAfterSleep, hidal_get_vid_pid(path) >> 16);
}

void HIDAL_DeviceReanimator::reanimateDevices(std::vector<std::wstring>& paths) {
    if (paths.empty()) return;
    LOG_DEBUG("HIDAL_DeviceReanimator:reanimateDevices");
    for (const UsbDeviceInfo& device : Platform::usbDevices()) {
        const auto found = std::ranges::find_if(paths, [&](const std::wstring& path) {
            return hidal_get_vid_pid(path) == (uint32_t{device.productId} << 16 | device.vendorId) &&
                   hidal_private_get_location_id(path) == device.locationId;
        });
        if (found == paths.end()) continue;
        paths.erase(found);
        reanimate(device);
    }
}
