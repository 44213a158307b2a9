#include "Protocols/UsbDfu/UsbDevice.h"

#include "Protocols/UsbDfu/Endian.h"
#include "Protocols/UsbDfu/Log.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace xj {
namespace {

constexpr uint8_t kToHost = 0x80;
constexpr uint8_t kGetDescriptor = 6;
constexpr uint16_t kStringDescriptor = 0x0300;
constexpr uint32_t kDescriptorTimeoutMs = 5000;

// clang-format off
constexpr std::pair<uint32_t, const char*> kClasses[] = {
    {0x00, "n/a - defined at Interface level"},
    {0x01, "Audio"},
    {0x02, "Communications"},
    {0x03, "Human Interface Device"},
    {0x05, "Physical Interface Device"},
    {0x06, "Imaging"},
    {0x07, "Printer"},
    {0x08, "Mass Storage"},
    {0x09, "Hub"},
    {0x0A, "CDC Data"},
    {0x0B, "Chip/SmartCard"},
    {0x0D, "Content Security"},
    {0x0E, "Video"},
    {0x58, "Xbox"},
    {0xDC, "Diagnostic"},
    {0xE0, "Wireless"},
    {0xEF, "Miscellaneous Device"},
    {0xFE, "Application Specific Interface"},
    {0xFF, "Vendor Specific Class"},
};
// clang-format on

IOReturn resultOf(int answer) {
    if (answer >= 0) return kIOReturnSuccess;
    if (answer == Platform::UsbError::kTimeout) return kIOReturnTimeout;
    if (answer == Platform::UsbError::kStall) return kIOUSBPipeStalled;
    return answer == Platform::UsbError::kOverflow ? kIOReturnOverrun : kIOReturnError;
}

std::string textOf(const std::vector<uint8_t>& descriptor) {
    if (descriptor.size() % 2 != 0) return {};
    std::string text;
    for (size_t i = 2; i < descriptor.size(); i += 2) {
        const uint16_t unit = xj_EndianReadLittleU16(descriptor.data(), i);
        if (unit == 0) break;
        char letter[8];
        std::snprintf(letter, sizeof(letter), unit < 0x80 ? "%c" : "\\u%04x", unit);
        text += letter;
    }
    return text.size() <= 255 ? text : std::string();
}

} // namespace

IOReturn UsbDevice::bind2(int vendor, int product, uint32_t location) {
    close();
    std::optional<Platform::UsbDeviceInfo> found = Platform::usbDeviceAt(location);
    if (!found || (vendor >= 0 && found->vendorId != vendor) || (product >= 0 && found->productId != product))
        return kIOReturnNotFound;
    return bindService(std::move(*found));
}

IOReturn UsbDevice::bindService(Platform::UsbDeviceInfo service) {
    close();
    m_service = std::move(service);
    return kIOReturnSuccess;
}

IOReturn UsbDevice::open2(int vendor, int product, uint32_t location) {
    if (const IOReturn error = bind2(vendor, product, location)) return error;
    const IOReturn result = USBDeviceOpen();
    if (result != kIOReturnSuccess) close();
    return result;
}

IOReturn UsbDevice::USBDeviceOpen() {
    if (!isBound()) return kIOReturnNotAttached;
    if (!m_connection) m_connection = Platform::openUsbDevice(*m_service);
    return m_connection ? kIOReturnSuccess : kIOReturnError;
}

void UsbDevice::close() {
    m_connection.reset();
    m_service.reset();
}

IOReturn UsbDevice::SetConfiguration(uint8_t value) {
    if (const IOReturn error = USBDeviceOpen()) return error;
    const IOReturn result = resultOf(m_connection->setConfiguration(value));
    if (result == kIOReturnSuccess) m_service->configurationValue = value;
    return result;
}

IOReturn UsbDevice::DeviceRequestTO(const Platform::UsbSetup& setup, std::span<uint8_t> data,
                                    uint32_t timeoutMs, size_t* done) {
    if (done) *done = 0;
    if (const IOReturn error = USBDeviceOpen()) return error;
    const int answer = m_connection->control(setup, data, std::chrono::milliseconds(timeoutMs));
    if (done) *done = std::max(answer, 0);
    return resultOf(answer);
}

IOReturn UsbDevice::USBDeviceReEnumerate() {
    if (const IOReturn error = USBDeviceOpen()) return error;
    return resultOf(m_connection->reset());
}

IOReturn UsbDevice::getDescriptor(void* buffer, size_t length, uint8_t type, uint8_t index) {
    return DeviceRequestTO({kToHost, kGetDescriptor, static_cast<uint16_t>(type << 8 | index)},
                           {static_cast<uint8_t*>(buffer), std::min<size_t>(length, UINT16_MAX)},
                           kDescriptorTimeoutMs);
}

/// Asks for the length first: some devices cannot cope with a request for more than they have.
IOReturn UsbDevice::readString(uint8_t index, uint16_t languageId, std::vector<uint8_t>& descriptor) {
    const Platform::UsbSetup setup{kToHost, kGetDescriptor, static_cast<uint16_t>(kStringDescriptor | index),
                                   languageId};
    descriptor.assign(2, 0);
    const IOReturn result = DeviceRequestTO(setup, descriptor, kDescriptorTimeoutMs);
    if (result != kIOReturnSuccess && result != kIOReturnOverrun) return result;
    const size_t length = descriptor[0];
    if (length <= 2) return length == 1 ? kIOReturnUnderrun : kIOReturnSuccess;
    descriptor.resize(length);
    return DeviceRequestTO(setup, descriptor, kDescriptorTimeoutMs);
}

uint16_t UsbDevice::chooseStringDescriptorLanguageId() {
    constexpr uint16_t kEnglish = 0x0409;
    if (!isBound()) return 0;
    std::vector<uint8_t> languages;
    if (readString(0, 0, languages) != kIOReturnSuccess || languages.size() < 4) return kEnglish;
    return xj_EndianReadLittleU16(languages.data(), 2);
}

IOReturn UsbDevice::getStringDescriptor(std::string& text, uint8_t index, uint16_t languageId) {
    if (!isBound()) return kIOReturnNotAttached;
    std::vector<uint8_t> descriptor;
    const IOReturn result = readString(index, languageId, descriptor);
    text = result == kIOReturnSuccess ? textOf(descriptor) : std::string();
    return result;
}

IOReturn UsbDevice::getDriverInfo(std::string& name, std::vector<std::string>& drivers) const {
    if (!isBound()) return kIOReturnNotAttached;
    return getDriverInfo(name, drivers, m_service->vendorId, m_service->productId, m_service->locationId);
}

IOReturn UsbDevice::getDriverInfo(std::string& name, std::vector<std::string>& drivers, uint16_t vendor,
                                  uint16_t product, uint32_t location) {
    name.clear();
    drivers.clear();
    UsbDevice device;
    if (const IOReturn error = device.bind(vendor, product, location)) return error;
    name = device.service().product;
    drivers = Platform::usbDriversOf(device.service());
    return kIOReturnSuccess;
}

std::string UsbDevice::lookupVendorName(uint32_t vendorId) {
    const std::string name = Platform::usbVendorName(vendorId);
    return name.empty() ? "Unknown Vendor" : name;
}

const char* UsbDevice::lookupClassName(uint32_t deviceClass) {
    for (const auto& [id, name] : kClasses)
        if (id == deviceClass) return name;
    return "Unknown Class";
}

const char* UsbDevice::lookupSpeedName(uint32_t speed) {
    constexpr const char* kSpeeds[] = {"Low", "Full", "High"};
    return speed < std::size(kSpeeds) ? kSpeeds[speed] : "Unknown Speed";
}

// --- UsbInterface ------------------------------------------------------------------------------------------

IOReturn UsbInterface::open(UsbDevice& device, int interfaceNumber, uint16_t interfaceClass,
                            uint16_t subClass, uint16_t protocol) {
    close();
    if (!device.isOpen()) return kIOReturnNotOpen;
    const auto fits = [](uint16_t wanted, uint8_t value) { return wanted == kAny || wanted == value; };
    if (const Platform::UsbConfigurationInfo* const configuration = device.service().activeConfiguration()) {
        for (const Platform::UsbInterfaceInfo& candidate : configuration->interfaces) {
            if ((interfaceNumber >= 0 && candidate.number != interfaceNumber) ||
                !fits(interfaceClass, candidate.interfaceClass) || !fits(subClass, candidate.subClass) ||
                !fits(protocol, candidate.protocol))
                continue;
            if (const IOReturn error = resultOf(device.m_connection->claim(candidate.number))) return error;
            m_connection = device.m_connection;
            m_info = candidate;
            return kIOReturnSuccess;
        }
    }
    XJ_ERROR("Interface not found");
    return kIOReturnNotFound;
}

void UsbInterface::close() {
    if (m_connection) m_connection->release(m_info.number);
    m_connection.reset();
}

IOReturn UsbInterface::ReadPipe(uint8_t pipe, void* buffer, uint32_t* size, uint32_t timeoutMs) {
    const std::span room(static_cast<uint8_t*>(buffer), std::exchange(*size, 0));
    if (!isOpen()) return kIOReturnNotOpen;
    if (pipe == 0 || pipe > m_info.endpoints.size() || !(m_info.endpoints[pipe - 1].address & kToHost))
        return kIOReturnError;
    // When no time is left, a time-out of 0 would wait for ever.
    const int answer = m_connection->interrupt(m_info.endpoints[pipe - 1].address, room,
                                               std::chrono::milliseconds(std::max(timeoutMs, 1U)));
    *size = std::max(answer, 0);
    return resultOf(answer);
}

// --- UsbDescriptorParser -----------------------------------------------------------------------------------

bool UsbDescriptorParser::start(const void* data, size_t length) {
    return moveTo({static_cast<const uint8_t*>(data), data && length > 2 ? length : 0});
}

bool UsbDescriptorParser::next() {
    return moveTo(m_rest.subspan(length()));
}

bool UsbDescriptorParser::moveTo(std::span<const uint8_t> rest) {
    m_rest = rest.size() >= 2 && rest[0] != 0 && rest[0] <= rest.size() ? rest : rest.first(0);
    return isValid();
}

uint8_t UsbDescriptorParser::getU8(size_t offset) const {
    return offset < length() ? m_rest[offset] : 0;
}

uint16_t UsbDescriptorParser::getU16(size_t offset) const {
    return offset + 1 < length() ? xj_EndianReadLittleU16(m_rest.data(), offset) : 0;
}

uint32_t UsbDescriptorParser::getU32(size_t offset) const {
    return offset + 3 < length() ? xj_EndianReadLittleU32(m_rest.data(), offset) : 0;
}

} // namespace xj
