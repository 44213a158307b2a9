#include "Protocols/UsbDfu/UsbDfuConfiguration.h"

#include <vector>

namespace xj {
namespace {

enum DescriptorType { kConfiguration = 2, kInterface = 4, kDfuFunctional = 0x21 };
constexpr uint16_t kDfuVersion10 = 0x0100;
constexpr uint8_t kDfuModeProtocol = 2;

bool isDfuClass(uint8_t usbClass, uint8_t subClass) {
    return usbClass == 0xFE && subClass == 0x01;
}

} // namespace

IOReturn UsbDfuConfiguration::load(uint32_t locationId, uint8_t defaultConfiguration) {
    invalidate();
    UsbDevice device;
    const IOReturn error = device.bindLocation(locationId);
    return error ? error : load(device, defaultConfiguration);
}

IOReturn UsbDfuConfiguration::load(const UsbIdentifier& id, uint8_t defaultConfiguration) {
    invalidate();
    UsbDevice device;
    const IOReturn error = device.bind(id);
    return error ? error : load(device, defaultConfiguration);
}

IOReturn UsbDfuConfiguration::load(const UsbDevice& device, uint8_t defaultConfiguration) {
    invalidate();
    if (!device.isBound()) return kIOReturnNotAttached;
    const Platform::UsbDeviceInfo& info = device.service();
    const size_t index = (device.isConfigured() ? info.configurationValue : defaultConfiguration) - 1U;
    if (index >= info.configurations.size()) return kIOReturnNotFound;

    m_valid = true;
    m_idVendor = info.vendorId;
    m_idProduct = info.productId;
    m_bcdDevice = info.release;
    const std::vector<uint8_t>& descriptors = info.configurations[index].descriptors;
    m_dfuCapable = parseConfig(descriptors.data(), descriptors.size());
    // Version 1.0 of the standard does not tell the mode by the interface's protocol.
    m_dfuMode =
        m_dfuCapable && (m_bcdDFUVersion == kDfuVersion10 ? isDfuClass(info.deviceClass, info.subClass)
                                                          : m_bInterfaceProtocol == kDfuModeProtocol);
    return kIOReturnSuccess;
}

bool UsbDfuConfiguration::parseConfig(const uint8_t* bytes, size_t length) {
    UsbDescriptorParser parser;
    if (!parser.start(bytes, length) || parser.length() <= 8 || parser.type() != kConfiguration) return false;
    if (parser.getU16(2) < parser.length() || parser.getU16(2) > length) return false;

    UsbDescriptorParser interface;
    while (parser.next()) {
        if (parser.type() == kInterface) interface = parser;
        if (parser.type() != kDfuFunctional || parser.length() <= 6) continue;
        if (!isDfuClass(interface.getU8(5), interface.getU8(6))) continue;
        m_bInterfaceNumber = interface.getU8(2);
        m_bInterfaceProtocol = interface.getU8(7);
        m_bmAttributes = parser.getU8(2);
        m_wDetachTimeOut = parser.getU16(3);
        m_wTransferSize = parser.getU16(5);
        m_bcdDFUVersion = parser.length() > 8 ? parser.getU16(7) : kDfuVersion10;
        return true;
    }
    return false;
}

} // namespace xj
