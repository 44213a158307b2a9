#pragma once

#include "Platform/Usb.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace xj {

/// The results of USB access. Log lines show them by number.
enum IOReturn : uint32_t {
    kIOReturnSuccess = 0,
    kIOReturnError = 0xE00002BC,
    kIOReturnNotOpen = 0xE00002CD,
    kIOReturnTimeout = 0xE00002D6,
    kIOReturnNotAttached = 0xE00002D9,
    kIOReturnUnderrun = 0xE00002E7,
    kIOReturnOverrun = 0xE00002E8,
    kIOReturnNotFound = 0xE00002F0,
    kIOUSBPipeStalled = 0xE000404F,
};

/// Names a device. It is invalid at first.
class UsbIdentifier {
public:
    UsbIdentifier() = default;
    UsbIdentifier(uint16_t vendorId, uint16_t productId, uint32_t locationId)
        : m_vendorId(vendorId), m_productId(productId), m_locationId(locationId) {}

    void init(uint16_t vendorId, uint16_t productId, uint32_t locationId) {
        *this = {vendorId, productId, locationId};
    }
    void invalidate() { *this = {}; }
    bool isInvalid() const { return *this == UsbIdentifier(); }
    bool operator==(const UsbIdentifier&) const = default;

    uint16_t vendorId() const { return m_vendorId; }
    uint16_t productId() const { return m_productId; }
    uint32_t locationId() const { return m_locationId; }

private:
    uint16_t m_vendorId = 0xFFFF;
    uint16_t m_productId = 0xFFFF;
    uint32_t m_locationId = 0xFFFFFFFF;
};

/// One device: unbound, bound or open. Binding opens nothing; a bound device is opened by its first request.
/// Every bind and open first closes, and leaves the handle unbound when it fails: kIOReturnNotFound without
/// such a device. On an unbound handle requests give kIOReturnNotAttached. Only one thread may use it at a
/// time.
class UsbDevice {
public:
    UsbDevice() = default;
    UsbDevice(const UsbDevice&) = delete;
    UsbDevice& operator=(const UsbDevice&) = delete;

    IOReturn bind(const UsbIdentifier& id) { return bind(id.vendorId(), id.productId(), id.locationId()); }
    IOReturn bind(uint16_t vendor, uint16_t product, uint32_t location) {
        return bind2(vendor, product, location);
    }
    IOReturn bindLocation(uint32_t location) { return bind2(-1, -1, location); }
    /// A negative vendor or product matches any; the location always counts.
    IOReturn bind2(int vendor, int product, uint32_t location);
    IOReturn bindService(Platform::UsbDeviceInfo service);
    void unbind() { close(); }

    IOReturn open(const UsbIdentifier& id) { return open(id.vendorId(), id.productId(), id.locationId()); }
    IOReturn open(uint16_t vendor, uint16_t product, uint32_t location) {
        return open2(vendor, product, location);
    }
    IOReturn openLocation(uint32_t location) { return open2(-1, -1, location); }
    IOReturn open2(int vendor, int product, uint32_t location);
    /// Opens the bound device, unless it is open.
    IOReturn USBDeviceOpen();
    /// Close the device's interfaces before calling this.
    void close();

    bool isBound() const { return m_service.has_value(); }
    bool isOpen() const { return m_connection != nullptr; }
    /// Returns the ids, class, strings and descriptors. Call it only while the device is bound.
    const Platform::UsbDeviceInfo& service() const { return m_service.value(); }

    bool isConfigured() const { return m_service && m_service->configurationValue != 0; }
    IOReturn SetConfiguration(uint8_t value);
    /// A control transfer; `done` gets the number of bytes moved.
    IOReturn DeviceRequestTO(const Platform::UsbSetup& setup, std::span<uint8_t> data, uint32_t timeoutMs,
                             size_t* done = nullptr);
    /// Resets the device. Close the handle afterwards, and search again by location.
    IOReturn USBDeviceReEnumerate();

    IOReturn getDescriptor(void* buffer, size_t length, uint8_t type, uint8_t index);
    /// Returns the device's first language, or 0x0409 when it has none. Returns 0 while the object is
    /// unbound.
    uint16_t chooseStringDescriptorLanguageId();
    /// Characters outside ASCII are written as escapes such as "\u00e9". A text that cannot be converted is
    /// empty.
    IOReturn getStringDescriptor(std::string& text, uint8_t index, uint16_t languageId);

    /// Returns the product's name, and the kernel's drivers that hold its interfaces.
    IOReturn getDriverInfo(std::string& name, std::vector<std::string>& drivers) const;
    static IOReturn getDriverInfo(std::string& name, std::vector<std::string>& drivers, uint16_t vendor,
                                  uint16_t product, uint32_t location);

    /// These return "Unknown Vendor", "Unknown Class" and "Unknown Speed" for a value that is not listed.
    static std::string lookupVendorName(uint32_t vendorId);
    static const char* lookupClassName(uint32_t deviceClass);
    static const char* lookupSpeedName(uint32_t speed);

private:
    friend class UsbInterface;

    IOReturn readString(uint8_t index, uint16_t languageId, std::vector<uint8_t>& descriptor);

    std::optional<Platform::UsbDeviceInfo> m_service;
    std::shared_ptr<Platform::UsbConnection> m_connection;
};

/// One interface of an open device. While it is open, it is taken away from the kernel's driver.
class UsbInterface {
public:
    static constexpr uint16_t kAny = 0xFFFF;

    UsbInterface() = default;
    ~UsbInterface() { close(); }
    UsbInterface(const UsbInterface&) = delete;
    UsbInterface& operator=(const UsbInterface&) = delete;

    /// Takes the first interface that matches; a negative number matches any. Returns kIOReturnNotOpen when
    /// the device is not open, and kIOReturnNotFound without a match.
    IOReturn open(UsbDevice& device, int interfaceNumber, uint16_t interfaceClass, uint16_t subClass,
                  uint16_t protocol);
    void close();
    bool isOpen() const { return m_connection != nullptr; }

    /// Returns its number and endpoints, while it is open. Pipe 1 is the first endpoint.
    const Platform::UsbInterfaceInfo& info() const { return m_info; }
    /// Reads one transfer from an interrupt pipe. `size` is the room in `buffer`, and then the bytes read.
    IOReturn ReadPipe(uint8_t pipe, void* buffer, uint32_t* size, uint32_t timeoutMs);

private:
    std::shared_ptr<Platform::UsbConnection> m_connection;
    Platform::UsbInterfaceInfo m_info;
};

/// Walks over a run of descriptors, which it does not own. One of length 0, or one that reaches beyond the
/// run, ends the walk. What lies outside the current descriptor reads as 0.
class UsbDescriptorParser {
public:
    bool start(const void* data, size_t length);
    bool next();
    bool isValid() const { return !m_rest.empty(); }

    uint8_t length() const { return isValid() ? m_rest[0] : 0; }
    uint8_t type() const { return isValid() ? m_rest[1] : 0; }
    uint8_t getU8(size_t offset) const;
    uint16_t getU16(size_t offset) const;
    uint32_t getU32(size_t offset) const;

private:
    bool moveTo(std::span<const uint8_t> rest);

    std::span<const uint8_t> m_rest;
};

} // namespace xj
