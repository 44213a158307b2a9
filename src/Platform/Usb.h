#pragma once

#include "Portico/Clock.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// USB below the HID level: what is plugged in, what comes and goes, and transfers. Without USB or udev the
/// lists are empty. Nothing here keeps state that the whole process must share, so a module may link a copy
/// of its own.
namespace Platform {

struct UsbEndpointInfo {
    static constexpr uint8_t kInterrupt = 3;

    uint8_t address = 0; ///< bit 7 is set for the direction to the host
    uint8_t transferType = 0;
    uint16_t maxPacketSize = 0;
    uint8_t interval = 0;
};

/// One alternate setting of an interface.
struct UsbInterfaceInfo {
    uint8_t number = 0;
    uint8_t alternateSetting = 0;
    uint8_t interfaceClass = 0;
    uint8_t subClass = 0;
    uint8_t protocol = 0;
    std::vector<UsbEndpointInfo> endpoints;
};

struct UsbConfigurationInfo {
    uint8_t value = 0;
    /// The configuration descriptor and all that belongs to it, as the device sent it.
    std::vector<uint8_t> descriptors;
    /// In the order of the descriptors, up to the first broken one.
    std::vector<UsbInterfaceInfo> interfaces;
};

/// What the kernel publishes of a device; nothing was opened for it. A device that has left and come back has
/// the same location and another address.
struct UsbDeviceInfo {
    std::string systemPath;
    uint32_t locationId = 0;
    uint8_t bus = 0;
    uint8_t address = 0;

    uint16_t vendorId = 0;
    uint16_t productId = 0;
    uint16_t release = 0;
    uint8_t deviceClass = 0;
    uint8_t subClass = 0;
    uint8_t protocol = 0;
    uint8_t manufacturerIndex = 0;
    uint8_t productIndex = 0;
    uint8_t serialNumberIndex = 0;
    /// Each of the three texts is empty when the device does not report it.
    std::string manufacturer;
    std::string product;
    std::string serialNumber;

    uint8_t configurationValue = 0; ///< 0 while the device is not configured
    std::vector<UsbConfigurationInfo> configurations;

    /// Takes ids, indexes and configurations from a device descriptor and the configurations behind it.
    /// Returns false when the device descriptor is cut short.
    bool readDescriptors(std::span<const uint8_t> descriptors);
    /// Returns null while the device is not configured.
    const UsbConfigurationInfo* activeConfiguration() const;
};

/// All devices, hubs too, as they are right now.
std::vector<UsbDeviceInfo> usbDevices();
std::optional<UsbDeviceInfo> usbDeviceAt(uint32_t locationId);
/// The names of the kernel's drivers that hold interfaces of the device.
std::vector<std::string> usbDriversOf(const UsbDeviceInfo& device);
/// Returns the vendor's name from `list`, a file in the format of "usb.ids", by default the system's. The
/// name is empty when the id or the list is missing.
std::string usbVendorName(uint32_t vendorId, const std::filesystem::path& list = {});

/// What operations on a device return when they fail. The numbers are libusb's; others below 0 may come too.
namespace UsbError {
constexpr int kIo = -1;
constexpr int kInvalidParameter = -2;
constexpr int kAccess = -3;
constexpr int kNoDevice = -4;
constexpr int kNotFound = -5;
constexpr int kBusy = -6;
constexpr int kTimeout = -7;
constexpr int kOverflow = -8;
constexpr int kStall = -9;
} // namespace UsbError

/// The head of a control transfer, without its length.
struct UsbSetup {
    uint8_t requestType = 0; ///< bit 7 is set for the direction to the host
    uint8_t request = 0;
    uint16_t value = 0;
    uint16_t index = 0;
};

/// An open device, for one thread at a time. Operations block, and return a UsbError when they fail.
/// Destroying it releases the interfaces that are still claimed.
class UsbConnection {
public:
    virtual ~UsbConnection() = default;

    /// The device as it was when it was opened.
    virtual const UsbDeviceInfo& info() const = 0;

    /// Sends or fills `data`, 65,535 bytes at most, and returns the number of bytes moved. A time-out of 0
    /// means no limit. The kernel refuses a request to an interface that one of its drivers holds: claim it
    /// first.
    virtual int control(const UsbSetup& setup, std::span<uint8_t> data, Duration timeout) = 0;
    /// Works like `control`, on an interrupt endpoint of a claimed interface; the address tells the
    /// direction.
    virtual int interrupt(uint8_t endpoint, std::span<uint8_t> data, Duration timeout) = 0;

    /// Takes the interface from the kernel's driver, so that its HID, sound or Bluetooth device leaves.
    virtual int claim(uint8_t interface) = 0;
    /// Gives the interface back to the kernel's driver.
    virtual int release(uint8_t interface) = 0;
    virtual int setConfiguration(uint8_t value) = 0;
    /// Resets the port. A device that has other descriptors afterwards leaves and arrives anew, which is a
    /// success too. So end the connection, and search again by location.
    virtual int reset() = 0;

    /// Reads a string descriptor in the device's first language, with "?" for what is not ASCII, and returns
    /// its length. It needs no claim. A string that the device does not have gives kStall; index 0 gives
    /// kInvalidParameter.
    int readString(uint8_t index, std::string& text);
};

/// Returns null when the device has left or may not be opened; `error` then gets the UsbError.
std::unique_ptr<UsbConnection> openUsbDevice(const UsbDeviceInfo& device, int* error = nullptr);
/// Opens a connection on a node under /dev/bus/usb that the caller has opened. The caller keeps `file`, and
/// closes it after the connection has ended.
std::unique_ptr<UsbConnection> openUsbDevice(int file, int* error = nullptr);

/// Tells of the devices that come and go, until it is destroyed. The destructor waits for a running callback,
/// so never destroy it from one.
class UsbWatch {
public:
    enum class Event { Present, Arrived, Removed };
    /// A removal comes with the record that the device arrived with.
    using Callback = std::function<void(Event, const UsbDeviceInfo&)>;

    /// Reports the devices that are Present on the calling thread before it returns, and all later events in
    /// their order on a thread of the watch's own. Returns null, and logs a warning, when udev is missing.
    static std::unique_ptr<UsbWatch> start(const std::string& threadName, Callback callback);

    virtual ~UsbWatch() = default;
};

} // namespace Platform
