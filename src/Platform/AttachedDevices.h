#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

/// What is plugged in right now, as the kernel lists it, in a fixed order; nothing is opened. `root` is the
/// folder that holds /sys.
namespace Platform {

struct AttachedDevice {
    /// Each of the three texts is empty when the device does not report it.
    std::string product;
    std::string manufacturer;
    std::string serialNumber;
    uint16_t vendorId = 0;
    uint16_t productId = 0;
    uint16_t version = 0; ///< binary coded decimal; 0 on Bluetooth
};

/// All USB devices, hubs too.
std::vector<AttachedDevice> attachedUsbDevices(const std::filesystem::path& root = "/");
/// Lists a device once for each of its HID interfaces.
std::vector<AttachedDevice> attachedHidDevices(const std::filesystem::path& root = "/");

} // namespace Platform
